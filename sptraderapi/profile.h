#pragma once

#include <cstddef>

#include "trader/traderprofile.h"

namespace KELOSPAPI {

constexpr char VERSION[] = "1.3.4_20230908.10:00:00";

/// The rate windows of one kind of request: one for all of them, and one for each of the two exchanges.
struct Windows {
    std::size_t all, sse, szse;

    constexpr KeloBase::RequestRule rule(KeloBase::RequestRule::Way way, char exchange_id) const {
        return {way, all, exchange_id == '1' ? sse : exchange_id == '2' ? szse : KeloBase::NO_WINDOW};
    }
};

constexpr Windows INSERT_WINDOWS{0, 1, 2};
constexpr Windows ACTION_WINDOWS{3, 4, 5};

extern const KeloBase::TraderProfile PROFILE;

}  // namespace KELOSPAPI
