// The return that tells an order and its last trade in one package.

#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace KELOSPAPI;
using namespace front;

constexpr View MEMBERS =
    "9 c 31 iii 21 11 13 cc 5 5 dicciic 11 cci 9 9 9 9 13 121 i 16 16 17 11 21 c 16 21 c 21 9 di 33 9 i 256 c 33 ii 21 "
    "16 id";

// The members of the combined record that make up its halves. The trade's two flags are first characters.
constexpr View ORDER_MEMBERS =
    "0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 34 35 36 37 38 44 45 "
    "46 "
    "39 47 48 49 51 52 53 54 55";
constexpr View TRADE_MEMBERS = "28 2 31 1 40 10 6 19 20 11:1 12:1 42 43 0 41 7 8 0 33 35 36 5 34";

class OrderTrade : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(customer.log_in(front)); }

    Bytes half(const Bytes& record, View members) const {
        Record cleaned(options().layout("OrderTrade"), shape.cleaned(record));
        return shape.picked(cleaned.set("BusinessUnitID", "").bytes(), members);
    }

    void push_filled(int order_ref) { front.push("RtnOrderTrade", {{"OrderRef", order_ref}, {"LastTradeID", "T"}}); }
    Bytes stored_position() const { return read_file(customer.flow_path() + "/private.flow"); }

    const Shape shape{MEMBERS};
    Front front;
    Customer customer;
};

TEST_F(OrderTrade, IsHeardAsAnOrderAndThenATradeWhateverTheCustomerDoesToTheOrder) {
    struct Scribbler : CKELOVazuSPTraderSpi {
        void OnRtnOrder(CKELOVazuSPOrderField* order) override {
            next->OnRtnOrder(order);
            std::memset(order, 0, sizeof *order);
        }
        void OnRtnTrade(CKELOVazuSPTradeField* trade) override { next->OnRtnTrade(trade); }
        CKELOVazuSPTraderSpi* next = nullptr;
    };
    static Scribbler scribbler;
    scribbler.next = customer.spi();
    customer->RegisterSpi(&scribbler);

    for (const Bytes& record : shape.dirty_records()) {
        const Bytes filled = Record(options().layout("OrderTrade"), record).set("LastTradeID", "T1").bytes();
        customer.forget();
        front.push("RtnOrderTrade", filled);
        ASSERT_TRUE(customer.wait("OnRtnTrade"));
        EXPECT_EQ(customer.names(), (Names{"OnRtnOrder", "OnRtnTrade"}));
        EXPECT_EQ(customer.last("OnRtnOrder").record, half(filled, ORDER_MEMBERS));
        EXPECT_EQ(customer.last("OnRtnTrade").record, half(filled, TRADE_MEMBERS));
    }
}

TEST_F(OrderTrade, HasATradeOnlyWithATradeId) {
    customer.forget();
    front.push("RtnOrderTrade", {{"OrderRef", 1}, {"LastTradeVolume", 5}, {"LastTradePrice", 1.5}});
    front.tcp().publish(PRIVATE, root(options().message("RtnOrderTrade").id));
    front.push("RtnOrderTrade", front.record("RtnOrderTrade").set("OrderRef", 2).bytes().substr(0, 56));
    push_filled(3);
    ASSERT_TRUE(customer.wait("OnRtnTrade"));
    EXPECT_EQ(customer.names(), (Names{"OnRtnOrder", "OnRtnOrder", "OnRtnOrder", "OnRtnTrade"}));
    EXPECT_EQ(order_refs(customer), from_to(1, 3));
}

TEST_F(OrderTrade, CountsOnlyWhenBothCallbacksHaveReturned) {
    push_orders(front, 1, 1);
    Gate gate(customer, "OnRtnTrade");
    push_filled(2);
    ASSERT_TRUE(gate.wait_reached());
    EXPECT_EQ(stored_position(), position("20250102", 1));
    gate.open();
    EXPECT_TRUE(eventually([&] { return stored_position() == position("20250102", 2); }));
}

TEST_F(OrderTrade, TheTradeGoesToTheCallbackObjectOfTheMoment) {
    customer.on_call([api = customer.api()](const Call& call) {
        if (call.name == "OnRtnOrder") api->RegisterSpi(nullptr);
    });
    push_filled(1);
    ASSERT_TRUE(eventually([&] { return stored_position() == position("20250102", 1); }));
    EXPECT_EQ(customer.count("OnRtnOrder"), 1u);
    EXPECT_EQ(customer.count("OnRtnTrade"), 0u);
}

}  // namespace
