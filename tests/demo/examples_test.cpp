// What the examples promise beyond the demo's acts: customers copy them, faults and all.

#include <gtest/gtest.h>

#include <memory>

#include "demo/program.h"
#include "front/marketfront.h"
#include "front/tradingfront.h"

using namespace front;

namespace {

struct Example {
    const char* name;
    const Dialect& (*dialect)();
    Program (*start)(const std::string& front, int volume);
    int volume;
    const char* price_of_two;
};

void PrintTo(const Example& example, std::ostream* out) { *out << example.name; }

class OrderExample : public testing::TestWithParam<Example> {
protected:
    /// Starts the program at a front that leaves its order unanswered.
    void start() {
        front.on("ReqOrderInsert", [](const Package&) {});
        program.reset(new Program(GetParam().start(front.address(), volume)));
        program->says("logged in");
        ASSERT_TRUE(front.wait_requests("ReqOrderInsert"));
        request = front.requests("ReqOrderInsert").front();
    }

    Record news(View message, View order_id) {
        return front.record(message).fill_from(front.record(request)).set("OrderSysID", order_id);
    }

    void push_order(View order_id, int session) {
        Record order = news("RtnOrder", order_id).set({{"FrontID", 1}, {"SessionID", session}});
        front.push("RtnOrder", order.set("VolumeTraded", volume).bytes());
    }

    void push_fill(View order_id, View trade_id, char exchange = '1') {
        Record fill = news("RtnTrade", order_id).set({{"TradeID", trade_id}, {"ExchangeID", exchange}});
        front.push("RtnTrade", fill.set({{"Price", 2.0}, {"Volume", volume}}).bytes());
    }

    void expect_filled(const std::string& order_id, const std::string& trade_id) {
        const std::string all = std::to_string(volume);
        program->says("order " + order_id + ": " + all + " of " + all + " traded, 0 cancelled");
        program->says("fill " + trade_id + ": " + all + " at " + GetParam().price_of_two);
        program->ends();
        EXPECT_EQ(front.requests("ReqOrderInsert").size(), 1u);
    }

    const int volume = GetParam().volume;
    TradingFront front{GetParam().dialect()};
    std::unique_ptr<Program> program;
    Package request;
};

TEST_P(OrderExample, KnowsItsOrderAmongOthersWithTheSameOrderRef) {
    start();
    push_order("7", 99);
    push_fill("7", "other-session");
    front.push("ErrRtnOrderInsert", news("ErrRtnOrderInsert", "6").bytes(), {12, "no money"});
    push_fill("8", "other-exchange", '2');
    push_fill("8", "own");
    push_order("8", 100);
    expect_filled("8", "own");
}

TEST_P(OrderExample, FindsItsOrderInTheNextSessionWhenTheAnswerWasLost) {
    start();
    front.set_login({{"SessionID", 101}});
    front.tcp().together([&] {
        front.tcp().cut();
        push_order("7", 101);
        push_order("8", 100);
        push_fill("8", "own");
    });
    program->says("connection lost: closed by the front");
    program->says("logged in");
    expect_filled("8", "own");
}

TEST_P(OrderExample, FailsWhenTheOrderIsRefused) {
    start();
    front.set_error("ReqOrderInsert", {12, "no money"});
    front.answer(request);
    program->says("order refused: error 12, no money");
    program->ends(1);
}

TEST_P(OrderExample, FailsWhenALateRefusalOvertakesTheAnswer) {
    start();
    front.push("ErrRtnOrderInsert", news("ErrRtnOrderInsert", "1").bytes(), {12, "no money"});
    front.answer(request);
    program->says("order refused: error 12, no money");
    program->ends(1);
}

TEST_P(OrderExample, TellsOfLateRefusalsThatCanBeItsOwn) {
    front.push("ErrRtnOrderInsert", {{"ExchangeID", '1'}}, {12, "before its time"});
    start();
    for (const int order_ref : {99, 1}) {
        Record refused = news("ErrRtnOrderInsert", "").set("OrderRef", order_ref);
        front.push("ErrRtnOrderInsert", refused.bytes(), {order_ref, "no money"});
    }
    program->says("an order with our OrderRef refused: error 1, no money");
    for (const int session : {99, 100}) {
        Record cancel = news("ErrRtnOrderAction", "").set({{"FrontID", 1}, {"SessionID", session}});
        front.push("ErrRtnOrderAction", cancel.bytes(), {session, "too late"});
    }
    program->says("cancel refused: error 100, too late");
    push_fill("8", "own");
    push_order("8", 100);
    expect_filled("8", "own");
}

TEST_P(OrderExample, TakesNoOrderForNothing) {
    for (const int nothing : {0, -1}) GetParam().start(front.address(), nothing).ends(2);
}

TEST_P(OrderExample, SendsNothingWhenTheLoginIsRefused) {
    front.set_error("ReqUserLogin", {3, "wrong password"});
    Program refused = GetParam().start(front.address(), volume);
    refused.says("login refused: error 3, wrong password");
    refused.ends(1);
    EXPECT_TRUE(front.requests("ReqOrderInsert").empty());
}

INSTANTIATE_TEST_SUITE_P(, OrderExample,
                         testing::Values(Example{"Stocks", stock, one_order, 1000, "2.00"},
                                         Example{"Options", options, option_order, 5, "2.0000"}),
                         testing::PrintToStringParamName());

TEST(StockExample, CancelsAgainWhenTheCancelWasLostWithItsConnection) {
    TradingFront front;
    front.orders(TradingFront::Orders::ACCEPT);
    front.on("ReqOrderAction", [&](const Package&) {
        front.on("ReqOrderAction", {});
        front.tcp().cut();
    });
    Program program = one_order(front.address());
    program.says("logged in");
    program.says("order 1: 0 of 1000 traded, 0 cancelled");
    front.push("RtnTrade", {{"ExchangeID", '1'}, {"OrderSysID", "1"}, {"TradeID", "T"}, {"Volume", 1}});
    program.says("connection lost: closed by the front");
    program.says("logged in");
    program.says("order 1: 0 of 1000 traded, 1000 cancelled");
    program.says("fill T: 1 at 0.00");
    program.ends();
}

TEST(StockExample, TakesAnOrderRefOfItsOwnInASecondRun) {
    TradingFront front;
    front.orders(TradingFront::Orders::FILL);
    for (const std::string id : {"1", "2"}) {
        Program program = one_order(front.address());
        program.says("logged in");
        program.says("order " + id + ": 0 of 1000 traded, 0 cancelled");
        EXPECT_EQ(front.record(front.requests("ReqOrderInsert").back()).get("OrderRef"), std::stoi(id));
    }
}

TEST(QuotesExample, SubscribesAgainAfterALoss) {
    MarketFront front;
    Program program = quotes_from_front(front.address(), 1);
    program.says("subscribed to 600000");
    front.tcp().cut();
    program.says("connection lost: closed by the front");
    program.says("subscribed to 600000");
    EXPECT_EQ(front.codes("ReqSubMarketData"), (std::vector<std::string>{"1:600000", "1:600000"}));
    front.push("RtnMarketData", {{"ExchangeID", '1'}, {"SecurityID", "600000"}, {"Volume", 5LL}});
    program.says("600000: bid 0.00, ask 0.00, last 0.00, volume 5");
    program.ends();
}

TEST(QuotesExample, FailsWhenTheSubscriptionIsRefused) {
    MarketFront front;
    front.set_error("ReqSubMarketData", {12, "no right"});
    Program program = quotes_from_front(front.address(), 1);
    program.says("subscription refused: error 12, no right");
    program.ends(1);
}

}  // namespace
