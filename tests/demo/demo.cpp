// Runs the example program against a scripted front that loses the connection in the middle of an order's life.

#include <stdio.h>
#include <stdlib.h>

#include <filesystem>
#include <string>
#include <vector>

#include "front/tradingfront.h"
#include "support/temporaryfolder.h"

using namespace front;

namespace {

constexpr int ORDER_QUERY = 0x1035, TRADE_QUERY = 0x103b, POSITION_QUERY = 0x1043;
constexpr int VOLUME = 1000, TRADED = 300;
constexpr double PRICE = 10.5;

const Layout TRADE_ROW{"TradeRow",
                       TRADE_QUERY + 1,
                       232,
                       {{"SecurityID", 55, 31}, {"TradeID", 86, 21}, {"Price", 160, 8}, {"Volume", 168, 4}}};
const Layout POSITION_ROW{
    "PositionRow", POSITION_QUERY + 1, 424, {{"SecurityID", 54, 31}, {"Cost", 208, 8}, {"Position", 224, 4}}};

void play_exchange(TradingFront& front, Record& order) {
    front.on("ReqOrderInsert", [&](const Package& request) {
        front.answer(request);
        order.fill_from(front.record(request)).set("OrderSysID", "1");
        front.push("RtnOrder", order.bytes());
    });

    front.on("ReqOrderAction", [&](const Package& request) {
        puts("  front | cancels the rest");
        order.set({{"OrderStatus", stock().cancelled}, {"VolumeCanceled", VOLUME - TRADED}});
        front.query().set_rows(ORDER_QUERY, {order.bytes()});
        front.push("RtnOrder", order.bytes());
        front.answer(request);
    });
}

void trade_and_break(TradingFront& front, Record& order) {
    front.tcp().together([&] {
        puts("  front | 300 are traded, but the connection breaks in the middle of that news");
        Record trade = front.record("RtnTrade").fill_from(order);
        trade.set({{"TradeID", "T1"}, {"Price", PRICE}, {"Volume", TRADED}});
        front.tcp().cut_after(100);
        front.push("RtnOrder", order.set("VolumeTraded", TRADED).bytes());
        front.push("RtnTrade", trade.bytes());

        Record position = Record(POSITION_ROW).fill_from(trade).set({{"Position", TRADED}, {"Cost", TRADED * PRICE}});
        front.query().set_rows(TRADE_QUERY, {Record(TRADE_ROW).fill_from(trade).bytes()});
        front.query().set_rows(POSITION_QUERY, {position.bytes()});
    });
}

}  // namespace

int main() {
    setvbuf(stdout, nullptr, _IOLBF, 0);
    const TemporaryFolder folder;
    std::filesystem::current_path(folder.path());
    setenv("KELO_PASSWORD", "demo", 1);
    setenv("EXAMPLE", EXAMPLE, 1);

    Record order = Record(stock().layout("Order")).set("OrderStatus", stock().accepted);
    TradingFront front;
    play_exchange(front, order);

    // This front takes any codes.
    const std::string arguments = front.address() + " 00012345 A123456789 600000 10.5 1000 xxxxxxx";
    printf("$ one_order %s\n", arguments.c_str());
    FILE* example = popen(("exec \"$EXAMPLE\" " + arguments).c_str(), "r");
    if (!example) return 1;

    const std::vector<std::string> told = {"order 1: 0 traded, 0 cancelled\n", "order 1: 300 traded, 0 cancelled\n",
                                           "trade T1: 300 at 10.50\n", "order 1: 300 traded, 700 cancelled\n"};
    std::vector<std::string> heard;
    for (char buffer[256]; fgets(buffer, sizeof buffer, example);) {
        const std::string line = buffer;
        printf("program | %s", buffer);
        if (!line.starts_with("order 1") && !line.starts_with("trade ")) continue;
        heard.push_back(line);
        if (heard.size() == 1) trade_and_break(front, order);
    }

    const bool whole = pclose(example) == 0 && heard == told && front.tcp().accepted() == 2;
    puts(whole ? "\nEvery return was heard once, and in order." : "\nThe program did not hear what the front told.");
    return whole ? 0 : 1;
}
