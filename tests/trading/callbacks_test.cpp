// What comes in on the trade connection, and which callback hears of it.

#include "surface.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace library;
using namespace front;

bool has_info(const Message& message) {
    return message.kind == Message::ANSWER || message.kind == Message::ERROR_RETURN;
}

bool is_public(const Message& message) {
    return message.kind == Message::PUBLIC_RETURN || message.kind == Message::SHARED_RETURN;
}

bool is_private(const Message& message) {
    return message.kind == Message::RETURN || message.kind == Message::ERROR_RETURN ||
           message.kind == Message::SHARED_RETURN || message.kind == Message::COMBINED_RETURN;
}

class Callbacks : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(customer.log_in(front));
        customer.forget();
    }

    /// Until all that was published on any flow is dealt with. It costs one callback a flow, returned by name.
    Names drain() {
        front.push("RtnTradingNotice");
        front.push("RtnMarketStatus");
        EXPECT_TRUE(settle(front, customer) && customer.wait("OnRtnTradingNotice") &&
                    customer.wait("OnRtnMarketStatus"));
        Names names = customer.names();
        std::ranges::sort(names);
        return names;
    }
    const Names NOTHING_ELSE{"OnRspError", "OnRtnMarketStatus", "OnRtnTradingNotice"};

    Front front;
    Customer customer;
};

TEST_F(Callbacks, EachMessageReachesItsOwn) {
    int error_id = 0;
#define NAME(slot, Name, Record) #Name,
    for (const View name : {EACH_CALLBACK(NAME, NAME)}) {
        SCOPED_TRACE(name);
        ++error_id;
        const Message& message = dialect().message(name);
        const Shape shape = shape_of(message.record);
        const Bytes whole = shape.dirty_records()[0];
        for (const Bytes& record : {whole, whole + "from a newer server", whole.substr(0, whole.size() / 2), Bytes()}) {
            customer.forget();
            front.push(name, record, {error_id, std::string(81, 'x')});
            ASSERT_TRUE(customer.wait("")) << "Has the library's profile.cpp a route for it?";
            const Call call = customer.last();
            const Record expected(dialect().layout(message.record), record.substr(0, whole.size()));
            EXPECT_EQ(call.name, "On" + std::string(name));
            EXPECT_EQ(call.record, shape.terminated(expected.bytes())) << record.size() << " bytes";
            if (!has_info(message)) continue;
            EXPECT_EQ(call.request_id, expected.get("RequestID"));
            EXPECT_EQ(call.error_id, error_id);
            EXPECT_EQ(call.error_text, std::string(80, 'x'));
        }
    }
}

TEST_F(Callbacks, AnErrorWithoutAnAnswer) {
    front.push("RspError", {{"ErrorID", 3}, {"ErrorMsg", std::string(81, 'x')}, {"RequestID", 7}});
    ASSERT_TRUE(customer.wait("OnRspError"));
    const Call call = customer.last();
    EXPECT_EQ(std::tuple(call.error_id, call.error_text, call.request_id, call.is_last),
              std::tuple(3, std::string(80, 'x'), 7, true));
}

TEST_F(Callbacks, NoneForAPackageThatLacksALeaf) {
    for (const Message& message : dialect().messages) {
        for (const int flow : {DIALOG, PRIVATE, PUBLIC}) {
            front.tcp().publish(flow, root(message.id));
            if (has_info(message)) front.tcp().publish(flow, root(message.id, front.record(message.name).leaf()));
        }
    }
    EXPECT_EQ(drain(), NOTHING_ELSE);
    EXPECT_EQ(customer.send_order(1), 0) << "half a logout answer is none";
}

TEST_F(Callbacks, NoneForANoticeOrAMessageOnTheWrongFlow) {
    for (const Message& message : dialect().messages) {
        const Bytes body = front.body(message.name, front.record(message.name).bytes());
        if (message.kind != Message::ANSWER && message.name != "RspError") front.tcp().publish(DIALOG, body);
        if (!is_private(message)) front.tcp().publish(PRIVATE, body);
        if (!is_public(message)) front.tcp().publish(PUBLIC, body);
    }
    EXPECT_EQ(drain(), NOTHING_ELSE);
}

TEST_F(Callbacks, AMarketStatusOnThePrivateFlowCountsWhereItMayComeThere) {
    front.tcp().publish(PRIVATE, front.body("RtnMarketStatus", "12"));
    front.push("RtnTradingNotice");
    ASSERT_TRUE(customer.wait("OnRtnTradingNotice"));
    EXPECT_EQ(customer.count("OnRtnMarketStatus"), is_private(dialect().message("RtnMarketStatus")) ? 1u : 0u);
}

TEST_F(Callbacks, ABusyFlowGivesTheOthersATurnAfterAHundred) {
    FIELD(QryOrder) filter{};
    front.on("ReqOrderInsert", [](const Package&) {});
    ASSERT_EQ(customer.send_order(1), 0);
    ASSERT_TRUE(front.wait_requests("ReqOrderInsert"));

    // Held in the last step of a pass, so that the next one begins with everything waiting.
    Gate gate(customer, "OnRspQryOrder");
    ASSERT_EQ(customer->ReqQryOrder(&filter, 1), 0);
    ASSERT_TRUE(gate.wait_reached());
    push_orders(front, 1, 10);
    front.push("RtnMarketStatus");
    for (int i = 0; i < 250; ++i) front.push("RspOrderAction");
    ASSERT_TRUE(wait_stored(front.tcp()));
    customer.forget();
    gate.open();

    Names expected(250, "OnRspOrderAction");
    expected.insert(expected.begin() + 100, 10, "OnRtnOrder");
    expected.insert(expected.begin() + 100, "OnRtnMarketStatus");
    ASSERT_TRUE(customer.wait("", expected.size()));
    EXPECT_EQ(customer.names(), expected);
}

}  // namespace
