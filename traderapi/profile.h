#pragma once

#include "trader/traderprofile.h"

namespace KELOSTOCKAPI {

constexpr char VERSION[] = "4.1.6_20251211.10:50:00";

enum Window : std::size_t { ORDER_INSERT_WINDOW, ORDER_ACTION_WINDOW, ORDER_WINDOW, TRADE_WINDOW };

namespace rule {

using KeloBase::RequestRule;

constexpr RequestRule INSERT{RequestRule::ORDER_INSERT, ORDER_INSERT_WINDOW, ORDER_WINDOW};
constexpr RequestRule ACTION{RequestRule::PLAIN, ORDER_ACTION_WINDOW, ORDER_WINDOW};
constexpr RequestRule TRADE{RequestRule::PLAIN, TRADE_WINDOW};
constexpr RequestRule SECRET{RequestRule::SECRET, TRADE_WINDOW};
constexpr RequestRule BEFORE_LOGIN{RequestRule::BEFORE_LOGIN, TRADE_WINDOW};

}  // namespace rule

extern const KeloBase::TraderProfile PROFILE;

}  // namespace KELOSTOCKAPI
