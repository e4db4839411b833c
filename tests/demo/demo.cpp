// The examples against scripted fronts, one act a library. Each step waits for the one before, so every run is the
// same.

#include <cstdio>
#include <stdexcept>

#include "demo/program.h"
#include "front/group.h"
#include "front/marketfront.h"
#include "front/tradingfront.h"

using namespace front;

namespace {

void tell(const char* what, const char* who = "front") { std::printf("%9s | %s\n", who, what); }

Record await_request(const TradingFront& front, View request) {
    if (!front.wait_requests(request)) throw std::runtime_error("the front got no " + std::string(request));
    return front.record(front.requests(request).front());
}

/// The first return of the order that the program sends; the front has answered it by then.
Record await_order(const TradingFront& front, View message) {
    Record order = front.record(message).fill_from(await_request(front, "ReqOrderInsert"));
    return order.set({{"FrontID", 1}, {"SessionID", 100}, {"OrderSysID", "1"}});
}

void stock_order() {
    constexpr int POSITION_QUERY = 0x1043;
    const Layout position{"PositionRow", POSITION_QUERY + 1, 424, {{"SecurityID", 54, 31}, {"Position", 224, 4}}};

    std::puts("1. Stocks: an order for 1000 shares is partly filled just as the connection breaks. Nothing gets lost.");
    TradingFront front;
    front.query().set_rows(POSITION_QUERY,
                           {Record(position).set({{"SecurityID", "600000"}, {"Position", 300}}).bytes()});
    Program program = one_order(front.address());
    program.says("logged in");

    Record order = await_order(front, "RtnOrder");
    tell("takes the order");
    front.push("RtnOrder", order.bytes());
    program.says("order 1: 0 of 1000 traded, 0 cancelled");

    tell("fills 300, but the connection breaks in the middle of that news");
    front.set_login({{"SessionID", 101}});
    front.tcp().together([&] {
        Record fill = front.record("RtnTrade").fill_from(order);
        front.tcp().cut_after(100);
        front.push("RtnOrder", order.set("VolumeTraded", 300).bytes());
        front.push("RtnTrade", fill.set({{"TradeID", "T1"}, {"Price", 10.49}, {"Volume", 300}}).bytes());
    });
    program.says("connection lost: closed by the front");
    program.says("logged in");
    program.says("order 1: 300 of 1000 traded, 0 cancelled");

    const Record cancel = await_request(front, "ReqOrderAction");
    for (const View member : {"FrontID", "SessionID", "OrderRef"}) {
        if (cancel.get(member) != order.get(member)) throw std::runtime_error("the cancel names another order");
    }
    tell("is asked to cancel the rest, and does");
    front.push("RtnOrder", order.set("VolumeCanceled", 700).bytes());
    program.says("order 1: 300 of 1000 traded, 700 cancelled");
    program.says("fill T1: 300 at 10.49");
    program.says("position in 600000: 300");
    program.ends();
    if (front.requests("ReqOrderInsert").size() != 1) throw std::runtime_error("the order was sent twice");
}

void option_order_with_combined_return() {
    std::puts("2. Options: an order for 5 contracts is filled. One combined return is heard as order and as fill.");
    TradingFront front(options());
    Program program = option_order(front.address());
    program.says("logged in");

    Record order = await_order(front, "RtnOrderTrade");
    tell("takes the order");
    front.push("RtnOrderTrade", order.bytes());
    program.says("order 1: 0 of 5 traded, 0 cancelled");

    tell("fills it, and sends the order's new state and the fill as one message");
    order.set({{"VolumeTraded", 5}, {"LastTradeID", "T2"}, {"LastTradePrice", 0.1245}, {"LastTradeVolume", 5}});
    front.push("RtnOrderTrade", order.bytes());
    program.says("order 1: 5 of 5 traded, 0 cancelled");
    program.says("fill T2: 5 at 0.1245");
    program.ends();
}

void quotes_from_front_and_group() {
    std::puts("3. Market data: quotes grow from the slices that a front sends, and come whole from a multicast group.");
    Record quote = market_record("MarketData", {{"ExchangeID", '1'}, {"SecurityID", "600000"}});

    MarketFront front;
    Program program = quotes_from_front(front.address(), 2);
    program.says("subscribed to 600000");

    tell("sends bid and ask");
    quote.set({{"BidPrice1", 10.48}, {"AskPrice1", 10.49}});
    front.push("RtnMarketData", slices(quote, {"MarketDataBase", "MarketDataBestPrice"}));
    program.says("600000: bid 10.48, ask 10.49, last 0.00, volume 0");

    tell("sends only the last trade");
    quote.set({{"LastPrice", 10.49}, {"Volume", 300LL}});
    front.push("RtnMarketData", slices(quote, {"MarketDataBase", "MarketDataLastMatch"}));
    program.says("600000: bid 10.48, ask 10.49, last 10.49, volume 300");
    program.ends();

    const Group group;
    tell("is on the loopback interface; the program starts again, and joins it", "group");
    Program listener = quotes_from_group(group.address(), 2);
    listener.says("subscribed to 600000");

    tell("sends 600000, 600036 and 600000 again", "group");
    group.send(datagram("MarketData", quote.set("AskPrice1", 10.50).bytes()));
    group.send(datagram("MarketData", Record(quote).set("SecurityID", "600036").bytes()));
    group.send(datagram("MarketData", quote.set({{"LastPrice", 10.50}, {"Volume", 800LL}}).bytes()));
    listener.says("600000: bid 10.48, ask 10.50, last 10.49, volume 300");
    listener.says("600000: bid 10.48, ask 10.50, last 10.50, volume 800");
    listener.ends();
}

}  // namespace

int main() {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    try {
        for (const auto act : {stock_order, option_order_with_combined_return, quotes_from_front_and_group}) {
            std::puts("");
            act();
        }
    } catch (const std::exception& failure) {
        std::printf("\nThat did not go as told: %s\n", failure.what());
        return 1;
    }
    std::puts(
        "\nAll went as told. The programs, to read and copy: examples/one_order.cpp, option_order.cpp and quotes.cpp.");
}
