#pragma once

#include <cstdint>

#include "base/clock.h"
#include "protocol/controldatagram.h"

namespace KeloBase {

/// When to acknowledge and to ask for one flow that comes by UDP, and what to make of the sequence numbers that come.
/// A new one does both at once. A quiet flow is asked for again and again, which also recovers a lost last package.
class UdpSubscription {
public:
    enum class Verdict { store, ask_again, drop };

    /// True when one must go out now; it then counts as sent.
    bool take_ack(Micros now) { return take(acknowledged_at_, SECOND, now); }
    bool take_request(Micros now) { return take(quiet_since_, 450 * MILLISECOND, now); }

    /// For a package that arrives while the flow holds `count`. With `ask_again` the request counts as sent.
    Verdict judge(std::uint32_t sequence, std::uint32_t count, Micros now) {
        const std::uint32_t missing = sequence - count - 1;
        if (missing > UDP_WINDOW) return Verdict::drop;
        quiet_since_ = now;
        return missing == 0 ? Verdict::store : Verdict::ask_again;
    }

private:
    static bool take(Micros& last, Micros pause, Micros now) {
        if (now - last <= pause) return false;
        last = now;
        return true;
    }

    Micros acknowledged_at_ = LONG_AGO;
    Micros quiet_since_ = LONG_AGO;  // the last package in order, or the last request
};

}  // namespace KeloBase
