#pragma once

// Makes a library's routes from its callbacks. A callback's signature tells the record, the pattern and where the
// request id stands:
//
//     constexpr Route DIALOG[] = {
//         {VAZU_TID_RspOrderInsert, answer<&Spi::OnRspOrderInsert, stamp_answer>},
//         {VAZU_TID_RspOrderAction, answer<&Spi::OnRspOrderAction>},
//     };
//
// Leaves are taken by position, and a package that lacks one is ignored. Without a callback object only the callback is
// left out.

#include <array>
#include <bit>

#include "client/callbacks.h"
#include "client/copybyname.h"
#include "client/requestid.h"
#include "protocol/received.h"
#include "trader/trader.h"

namespace KeloBase::routes {

// ---- What may follow a callback. Prepared before it, since the customer may write into the record.

inline constexpr auto nothing = [](TradeLeg&, const auto&) { return [] {}; };

inline constexpr auto stamp_answer = [](TradeLeg& leg, const auto& order) {
    return [&leg, exchange_id = order.ExchangeID, id = std::to_array(order.OrderSysID)] {
        leg.session.set_rsp_point(exchange_id, id.data());
    };
};

inline constexpr auto stamp_status = [](TradeLeg& leg, const auto& order) {
    return [&leg, status = order.OrderStatus, id = std::to_array(order.OrderSysID)] {
        leg.session.set_status_point(status, id.data());
    };
};

// ---- Routes

/// Calls `handle(record)` with the package's first leaf.
template <class Record, class Handle>
void with_record(VazuNode::Header* root, Handle handle) {
    if (VazuNode::Header* leaf = VazuNode::Iterator(root).next()) handle(*Received<Record>(leaf));
}

/// Calls `handle(record, info)` with the two leaves of an answer to `Callback`.
template <auto Callback, class Handle>
void with_answer(VazuNode::Header* root, Handle handle) {
    VazuNode::Iterator leaves(root);
    VazuNode::Header* first = leaves.next();
    if (VazuNode::Header* second = leaves.next()) {
        handle(*Received<RecordOf<Callback>>(first), *Received<InfoOf<Callback>>(second));
    }
}

/// `OnRtn...(record)`.
template <auto Callback, auto After = nothing>
void report(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_record<RecordOf<Callback>>(root, [&](auto& record) {
        const auto after = After(leg, record);
        call<Callback>(trader, &record);
        after();
    });
}

/// `OnRsp...` and `OnErrRtn...(record, info, request id)`.
template <auto Callback, auto After = nothing>
void answer(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_answer<Callback>(root, [&](auto& record, auto& info) {
        const auto after = After(leg, record);
        call<Callback>(trader, &record, &info, get_request_id(record));
        after();
    });
}

/// `ReadLimits` takes the limits out of the library's record. The customer hears nothing of the ext leg's login.
template <auto Callback, auto ReadLimits>
void login_answer(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_answer<Callback>(root, [&](auto& record, auto& info) {
        if (info.ErrorID == 0) {
            LoginInfo login{record.TradingDay, record.PrivateFlowCount, record.PublicFlowCount, ReadLimits(record)};
            copy_by_name(login.identity, record);
            trader.on_login(leg, login);
        }
        if (trader.is_main(leg)) call<Callback>(trader, &record, &info, get_request_id(record));
    });
}

template <auto Callback>
void logout_answer(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_answer<Callback>(root, [&](auto& record, auto& info) {
        if (info.ErrorID == 0) trader.on_logout(leg);
        call<Callback>(trader, &record, &info, get_request_id(record));
    });
}

/// `OnRspError(info, request id, is last)`.
template <auto Callback>
void error_answer(Trader& trader, TradeLeg&, VazuNode::Header* root) {
    with_record<VazuGwRspInfoField>(root, [&](const VazuGwRspInfoField& error) {
        RecordOf<Callback> info;
        copy_by_name(info, error);
        call<Callback>(trader, &info, get_request_id(error), true);
    });
}

template <class Notice, auto ReadLimits>
void limits_notice(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_record<Notice>(root, [&](const Notice& notice) { trader.on_limits(leg, ReadLimits(notice)); });
}

inline void collect_notice(Trader&, TradeLeg& leg, VazuNode::Header* root) {
    if (VazuNode::Iterator(root).next()) leg.session.collect_index();
}

inline void udp_notice(Trader& trader, TradeLeg& leg, VazuNode::Header* root) {
    with_record<VazuNtfUDPChannelField>(root, [&](const VazuNtfUDPChannelField& offer) {
        trader.on_udp_offer(leg, {offer.IPAddress, offer.Port});
    });
}

/// `OnRspQry...(result, info, request id, is last)`, the result filled from a `Row` by member name.
template <auto Callback, class Row>
constexpr QueryRoute query() {
    return {RecordTraits<Row>::id,
            [](Trader& trader, VazuNode::Header* row, const VazuRspInfoField& outcome, int request_id) {
                RecordOf<Callback> result;
                if (row) copy_by_name(result, *Received<Row>(row));
                auto info = std::bit_cast<InfoOf<Callback>>(outcome);
                call<Callback>(trader, row ? &result : nullptr, &info, request_id, row == nullptr);
            }};
}

}  // namespace KeloBase::routes
