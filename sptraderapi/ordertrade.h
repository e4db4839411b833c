#pragma once

// The two halves of the return that tells an order's state and its last trade at once. Neither has a business unit.

#include <cstring>

#include "base/text.h"
#include "client/copybyname.h"
#include "records/options/traits.h"

namespace KELOSPAPI {

inline void take_order(CKELOVazuSPOrderField& order, const VazuOrderTradeField& record) {
    KeloBase::copy_by_name(order, record);
    KeloBase::set_text(order.BusinessUnitID, "");
}

/// Not by name: the record's `Price` is the order's.
inline void take_trade(CKELOVazuSPTradeField& trade, const VazuOrderTradeField& record) {
    const auto copy_text = [](auto& to, const auto& from) { KeloBase::set_text(to, KeloBase::text_of(from)); };
    std::memset(&trade, 0, sizeof trade);

    copy_text(trade.TradeID, record.LastTradeID);
    trade.Price = record.LastTradePrice;
    trade.Volume = record.LastTradeVolume;
    copy_text(trade.TradeDate, record.TradingDay);
    copy_text(trade.TradeTime, record.LastTradeTime);
    trade.OffsetFlag = record.CombOffsetFlag[0];
    trade.HedgeFlag = record.CombHedgeFlag[0];

    copy_text(trade.InvestorID, record.InvestorID);
    copy_text(trade.SecurityID, record.SecurityID);
    copy_text(trade.InsertUserID, record.InsertUserID);
    trade.ExchangeID = record.ExchangeID;
    trade.Direction = record.Direction;
    copy_text(trade.OrderSysID, record.OrderSysID);
    trade.MarketID = record.MarketID;
    copy_text(trade.ShareholderID, record.ShareholderID);
    copy_text(trade.PbuID, record.PbuID);
    copy_text(trade.OrderLocalID, record.OrderLocalID);
    copy_text(trade.TradingDay, record.TradingDay);
    copy_text(trade.AccountID, record.AccountID);
    trade.CurrencyID = record.CurrencyID;
    trade.OrderRef = record.OrderRef;
    copy_text(trade.DepartmentID, record.DepartmentID);
}

}  // namespace KELOSPAPI
