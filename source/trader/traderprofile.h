#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "network/reactor/networkprofile.h"
#include "protocol/vazunode.h"
#include "records/shared/layouts.h"

namespace KeloBase {

class Trader;
struct TradeLeg;

/// What the request methods return.
enum RequestResult : int { REQUEST_STORED = 0, REQUEST_NOT_READY = -1, REQUEST_OVER_LIMIT = -2 };

/// A trade session has this many rate windows; a library numbers them as it likes.
constexpr std::size_t WINDOWS = 6;
constexpr std::size_t NO_WINDOW = WINDOWS;

/// Requests a second.
struct FluxLimits {
    std::array<int, WINDOWS> trade{};
    int query = 0;
};

/// How one kind of request is admitted and sent.
struct RequestRule {
    enum Way {
        PLAIN,         ///< by UDP while that channel is open
        ORDER_INSERT,  ///< the same, and its latency is measured
        SECRET,        ///< carries a password: always by TCP, since the UDP channel is a multicast in the clear
        BEFORE_LOGIN,  ///< always by TCP; while the customer knows of no connection it waits for the next
    };

    Way way = PLAIN;
    std::size_t first_window = NO_WINDOW;  ///< keeps the request counted even when the second refuses it
    std::size_t second_window = NO_WINDOW;
};

/// What the core needs of a successful login answer.
struct LoginInfo {
    std::string trading_day;
    int private_count = 0;
    int public_count = 0;
    FluxLimits limits;
    VazuQryUserLoginField identity{};
};

/// What to do with the packages of one transaction, on the callback thread. `routes.h` makes them from callbacks.
struct Route {
    std::uint16_t transaction_id;
    void (*handle)(Trader& trader, TradeLeg& leg, VazuNode::Header* root);
};

/// The same for the answers to one query; `row` is null in the last.
struct QueryRoute {
    std::uint16_t row_id;
    void (*handle)(Trader& trader, VazuNode::Header* row, const VazuRspInfoField& info, int request_id);
};

/// All that the trade core must know of a library: each has one constant of this type.
struct TraderProfile {
    /// A message of one record that the core writes itself.
    struct Message {
        std::uint16_t transaction_id;
        std::uint16_t field_id;
    };

    /// Marks the position files as this library's.
    const char* name;

    NetworkProfile network;
    Message query_login;
    Message latency_report;
    std::uint16_t logout_answer;

    /// `OrderStatus` of an order whose fate is unknown, and the one that is no latency point. Others mean accepted.
    char status_unknown;
    char status_unmeasured;

    /// Whether a limit of 0 or less lifts a rate window or leaves it as it is.
    bool zero_limit_lifts_window;

    /// Whether the search for the MAC address tells of unusable interfaces on the console.
    bool prints_interfaces;

    /// Whether requests and filters carry their `InvestorID` in `BusinessUnitID` too, in place of the customer's.
    bool business_unit_from_investor;

    std::span<const Route> answer_routes;
    std::span<const Route> notice_routes;
    std::span<const Route> private_routes;
    std::span<const Route> public_routes;
    std::span<const QueryRoute> query_routes;
};

}  // namespace KeloBase
