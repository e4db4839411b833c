#pragma once

// What a market-data server knows, and the making of its records, packages and datagrams.
//
//     Record quote = market_record("MarketData", {{"ExchangeID", '1'}, {"SecurityID", "600000"}, {"Volume", 300LL}});
//     front.push("RtnMarketData", slices(quote, {"MarketDataBase", "MarketDataLastMatch"}));
//     group.send(datagram("MarketData", quote.bytes()));

#include "front/dialect.h"

namespace front {

/// Returns are notices: they travel on the dialog flow. An inquiry's answer names its row as its record.
/// The layouts have all their members, but for those that nobody reads; a member of more than 8 bytes is a text.
const Dialect& market_data();

/// What can be subscribed. Its messages are "ReqSub", "RspSub", "ReqUnSub", "RspUnSub" and "Rtn" with its name.
struct MarketKind {
    View name;
    int base;  ///< The id of the first of those five.
    bool by_market;
    View record;
    int datagram;  ///< The type; 0 when no group carries it.
};

const std::vector<MarketKind>& market_kinds();

/// The records that together hold each member of "MarketData" or "RapidMarketData" once, the base first.
const std::vector<View>& slices_of(View whole);

inline Record market_record(View name, Values values = {}) { return Record(market_data().layout(name)).set(values); }

/// The leaves of the named slices, cut out of a whole record.
inline Bytes slices(const Record& whole, const std::vector<View>& names) {
    Bytes leaves;
    for (const View name : names) leaves += market_record(name).fill_from(whole).leaf();
    return leaves;
}

/// The record may have any length.
inline Bytes datagram(int type, View record) { return bytes_of(static_cast<std::uint16_t>(type)).append(record); }

inline Bytes datagram(View kind, View record) {
    for (const MarketKind& each : market_kinds()) {
        if (each.name == kind && each.datagram != 0) return datagram(each.datagram, record);
    }
    throw std::out_of_range("no group carries " + std::string(kind));
}

}  // namespace front
