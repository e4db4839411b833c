#pragma once

#include <cstddef>
#include <deque>

#include "base/clock.h"

namespace KeloBase {

/// Lets at most `limit` requests pass in any one second. It holds a stamp for each, so its memory follows the traffic
/// and not the limit.
class CCommFlux {
public:
    /// A limit of 0 or less is no limit.
    explicit CCommFlux(int limit = 0) : limit_(limit > 0 ? static_cast<std::size_t>(limit) : 0) {}

    /// True, and counted, when a request may go at the monotonic time `now`.
    bool check_comm_flux(Micros now) {
        if (limit_ == 0) return true;
        // Two out for one in empties the window soon enough, and no call pays for a whole burst before it.
        for (int i = 0; i < 2 && !stamps_.empty() && stamps_.front() < now - SECOND; ++i) stamps_.pop_front();
        if (stamps_.size() >= limit_) return false;
        stamps_.push_back(now);
        return true;
    }

private:
    std::size_t limit_;
    std::deque<Micros> stamps_;
};

}  // namespace KeloBase
