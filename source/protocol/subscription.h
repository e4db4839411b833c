#pragma once

#include <cstdint>

#include "base/clock.h"
#include "base/flownumber.h"

namespace KeloBase {

/// When to ask for one flow on a TCP connection, and what to make of the sequence numbers that come.
///
/// A flow that was asked for once must come in order. Once it is asked for again on the same connection, packages sent
/// for the earlier request are still on their way, so known ones and those beyond a gap are dropped.
class Subscription {
public:
    enum class Verdict { store, drop, out_of_sequence };

    /// The flow was bound anew, perhaps with another count.
    void renew() {
        repeated_ = asked_;
        due_ = true;
    }

    void on_disconnected() { *this = {}; }

    /// True when a subscribe request must go out now; it then counts as sent.
    bool take_request(Micros now) {
        if (!due_ && !(gap_ && now - asked_at_ >= SECOND)) return false;
        due_ = gap_ = false;
        asked_ = true;
        asked_at_ = now;
        return true;
    }

    /// For a package that arrives while the flow holds `count`.
    Verdict judge(std::uint32_t sequence, int count) {
        const int number = static_cast<int>(sequence - 1);
        if (number == count) {
            gap_ = false;
            return Verdict::store;
        }
        if (!repeated_) return Verdict::out_of_sequence;
        if (is_before(count, number)) gap_ = true;
        return Verdict::drop;
    }

private:
    bool due_ = true;
    bool asked_ = false;
    bool repeated_ = false;
    bool gap_ = false;
    Micros asked_at_ = 0;
};

}  // namespace KeloBase
