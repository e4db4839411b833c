// The examples against scripted fronts, one act a library. Each step waits for the one before, so every run is the
// same.

#include <cstdio>
#include <stdexcept>

#include "demo/program.h"
#include "front/tradingfront.h"

using namespace front;

namespace {

void tell(const char* what) { std::printf("    front | %s\n", what); }

Record await_request(const TradingFront& front, View request) {
    if (!front.wait_requests(request)) throw std::runtime_error("the front got no " + std::string(request));
    return front.record(front.requests(request).front());
}

/// The first return of the order that the program sends; the front has answered it by then.
Record await_order(const TradingFront& front, View message) {
    Record order = front.record(message).fill_from(await_request(front, "ReqOrderInsert"));
    return order.set({{"FrontID", 1}, {"SessionID", 100}, {"OrderSysID", "1"}});
}

void stocks() {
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

}  // namespace

int main() {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    try {
        for (const auto act : {stocks}) {
            std::puts("");
            act();
        }
    } catch (const std::exception& failure) {
        std::printf("\nThat did not go as told: %s.\n", failure.what());
        return 1;
    }
    std::puts("\nAll went as told. To copy: examples/one_order.cpp.");
}
