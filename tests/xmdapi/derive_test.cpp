// Derived data from derive servers.

#include <set>

#include "xmdapi/customer.h"

namespace {

using namespace front;
using namespace std::string_literals;
using Door = Server::Door;

constexpr View RAPID = "RapidMarketData";

std::vector<std::size_t> leaf_counts(const std::vector<Package>& packages) {
    std::vector<std::size_t> counts;
    for (const Package& package : packages) counts.push_back(package.leaves().size());
    return counts;
}

struct Derive : testing::Test {
    Derive() { customer.derive_from(server.address()); }

    [[nodiscard]] bool connect() { return customer.log_in(front) && server.wait_requests("ReqUserLogin"); }

    /// What a connection has brought up to now, behind its login.
    std::vector<Package> requests(int connection) {
        EXPECT_TRUE(hurry([&] { return !server.tcp().data(connection).empty(); }));
        EXPECT_EQ(customer.unsubscribe(RAPID, 'Z'), 0);
        EXPECT_TRUE(eventually([&] { return server.tcp().data(connection).back().leaf().starts_with('Z'); }));
        std::vector<Package> all = server.tcp().data(connection);
        EXPECT_EQ(all.at(0).body, root(0x1002, leaf(0x1002, zeros(736))));
        return {all.begin() + 1, all.end() - 1};
    }

    std::multiset<std::string> subscribed(int connection) {
        std::multiset<std::string> codes;
        for (const Package& package : requests(connection)) {
            EXPECT_EQ(package.id(), 0xa000);
            for (const Leaf& each : package.leaves())
                codes.insert(std::string{each.record[0], ':'} + get_text(each.record, 1, 31));
        }
        return codes;
    }

    MarketFront front, server;
    Customer customer;
};

TEST_F(Derive, CodesTravel30ToAPackageAndAgainOnEveryConnection) {
    ASSERT_TRUE(connect());
    ASSERT_EQ(customer.subscribe(RAPID, '1', numbered(66)), 0);
    ASSERT_EQ(customer.subscribe(RAPID, '1', {}), 0);
    ASSERT_EQ(customer.subscribe(RAPID, '1', {"7"}), 0);
    ASSERT_EQ(customer.unsubscribe(RAPID, '1', {"65", "never"}), 0);
    EXPECT_EQ(leaf_counts(requests(1)), (std::vector<std::size_t>{30, 30, 6, 1, 2}));
    EXPECT_EQ(server.codes("ReqUnSubRapidMarketData"), (Codes{"1:65", "1:never", "Z:600000"}));

    server.tcp().cut();
    const Codes expected = numbered(65, "1:");
    EXPECT_EQ(subscribed(2), std::multiset(expected.begin(), expected.end()));
    const std::vector<Package> again = server.tcp().data(2);
    EXPECT_EQ(leaf_counts(again), (std::vector<std::size_t>{1, 30, 30, 5, 1}));

    // One answer for each call; of the server's answers and of the loss, nothing.
    const std::vector<Call> calls = take_calls(server, customer, true);
    ASSERT_EQ(calls.size(), 6u);
    for (std::size_t i = 0; i < calls.size(); ++i) {
        EXPECT_EQ(calls[i].name, i < 3 ? "OnRspSubRapidMarketData" : "OnRspUnSubRapidMarketData");
        EXPECT_EQ(calls[i].record, zeros(32));
        EXPECT_EQ(calls[i].error_id, 0);
        EXPECT_EQ(calls[i].error_text, SUCCESS);
    }
}

TEST_F(Derive, CodesWaitForTheConnectionEachUnderItsOwnKey) {
    server.tcp().door(Door::REFUSE);
    ASSERT_TRUE(customer.log_in(front));
    const std::string thirty(30, '7');
    ASSERT_EQ(customer.subscribe(RAPID, '\0', {"a", "b", "c"}), 0);
    ASSERT_EQ(customer.subscribe(RAPID, '1', {"a", "", "00000000", thirty + "x", thirty + "y"}), 0);
    ASSERT_EQ(customer.unsubscribe(RAPID, '\0', {"b"}), 0);
    ASSERT_TRUE(customer.wait("", 3));
    server.tcp().door(Door::OPEN);
    EXPECT_EQ(subscribed(1), (std::multiset{"\0:a"s, "\0:c"s, "1:a"s, "1:"s, "1:00000000"s, "1:" + thirty}));
}

TEST_F(Derive, ANullCodeEndsTheListAndANullListIsRefused) {
    ASSERT_TRUE(connect());
    char a[] = "a", b[] = "b";
    char* codes[] = {a, b, nullptr, a};
    EXPECT_EQ(customer->SubscribeRapidMarketData(nullptr, 0, '1'), -1);
    EXPECT_EQ(customer->UnSubscribeRapidMarketData(nullptr, 1, '\0'), -1);
    EXPECT_EQ(customer->SubscribeRapidMarketData(codes, -1, '1'), 0);
    EXPECT_EQ(customer->SubscribeRapidMarketData(codes, 4, '1'), -3);
    EXPECT_EQ(take_calls(server, customer, true).size(), 2u);
    EXPECT_EQ(subscribed(1), (std::multiset{"1:a"s, "1:b"s}));
    server.tcp().cut();
    EXPECT_EQ(subscribed(2), (std::multiset{"1:a"s, "1:b"s}));
}

TEST_F(Derive, ARefusalIsAFurtherAnswerAndNothingElseIsHeard) {
    server.set_error("ReqUserLogin", {1, "no login"});
    server.set_error("ReqSubRapidMarketData", {2, "no right"});
    server.set_error("ReqUnSubRapidMarketData", {3, "not subscribed"});
    ASSERT_TRUE(connect());
    for (const bool on : {true, false}) {
        const std::string verb = on ? "Sub" : "UnSub";
        ASSERT_EQ(on ? customer.subscribe(RAPID) : customer.unsubscribe(RAPID), 0);
        ASSERT_TRUE(server.wait_requests("Req" + verb + "RapidMarketData"));
        server.push("RtnMarketData", Values{});
        server.push("RspSubMarketData", market_record("SpecificSecurity").leaf() + dirty("RspInfo").leaf());
        const std::vector<Call> calls = take_calls(server, customer, true);
        ASSERT_EQ(calls.size(), 2u);
        EXPECT_EQ(calls[0].error_id, 0);
        EXPECT_EQ(calls[1].name, "OnRsp" + verb + "RapidMarketData");
        EXPECT_EQ(calls[1].record, "1600000" + zeros(25));
        EXPECT_EQ(calls[1].error_id, on ? 2 : 3);
    }
}

TEST_F(Derive, TheLocalAnswerComesBeforeTheDataAlsoInTheMiddleOfATurn) {
    ASSERT_TRUE(connect());
    Gate first(customer, "OnRtnMarketStatus");
    front.push("RtnMarketStatus", Values{});
    ASSERT_TRUE(first.wait_reached());
    server.push("RtnRapidMarketData", record_for(RAPID, "1:old").leaf());
    ASSERT_TRUE(wait_stored(server.tcp()));
    Gate second(customer, "OnRtnRapidMarketData");
    first.open();
    ASSERT_TRUE(second.wait_reached());

    ASSERT_EQ(customer.subscribe(RAPID), 0);
    ASSERT_TRUE(server.wait_requests("ReqSubRapidMarketData"));
    server.push("RtnRapidMarketData", record_for(RAPID, "1:600000").leaf());
    ASSERT_TRUE(wait_stored(server.tcp()));
    second.open();
    ASSERT_TRUE(customer.wait("", 4));
    EXPECT_EQ(customer.names(),
              (Names{"OnRtnMarketStatus", "OnRtnRapidMarketData", "OnRspSubRapidMarketData", "OnRtnRapidMarketData"}));
}

TEST_F(Derive, ABusyFrontAndABusyDeriveServerTakeTurnsOfAHundred) {
    ASSERT_TRUE(connect());
    Gate gate(customer, "OnRspSubRapidMarketData");
    ASSERT_EQ(customer.subscribe(RAPID), 0);
    ASSERT_TRUE(gate.wait_reached() && server.wait_requests("ReqSubRapidMarketData"));
    for (int i = 0; i < 250; ++i) {
        front.push("RtnMarketStatus", Values{});
        server.push("RtnRapidMarketData", Values{});
    }
    ASSERT_TRUE(wait_stored(front.tcp()) && wait_stored(server.tcp()));
    gate.open();
    ASSERT_TRUE(customer.wait("OnRtnMarketStatus", 250) && customer.wait("OnRtnRapidMarketData", 250));

    const Names names = customer.names();
    const auto first = std::ranges::find(names, "OnRtnMarketStatus");
    EXPECT_LE(first - names.begin(), 101);
    EXPECT_EQ(std::find(first, names.end(), "OnRtnRapidMarketData") - first, 100);
}

TEST_F(Derive, TheFrontsLossEndsItAfterAllWasHeardAndForgetsTheCodes) {
    ASSERT_TRUE(connect());
    Gate gate(customer, "OnRtnMarketStatus");
    front.push("RtnMarketStatus", Values{});
    ASSERT_TRUE(gate.wait_reached());
    ASSERT_EQ(customer.subscribe(RAPID), 0);
    ASSERT_TRUE(server.wait_requests("ReqSubRapidMarketData"));
    for (int i = 0; i < 350; ++i) server.push("RtnRapidMarketData", Values{});
    ASSERT_TRUE(wait_stored(server.tcp()));

    front.tcp().door(Door::REFUSE);
    front.tcp().cut();
    ASSERT_TRUE(eventually([&] { return customer.subscribe("IOPV") == -1; }));
    EXPECT_EQ(customer.subscribe(RAPID), -1) << "the callback thread has not heard of the loss yet";
    gate.open();
    ASSERT_TRUE(customer.wait("OnFrontDisconnected") && server.tcp().wait_closed());
    EXPECT_EQ(customer.count("OnRtnRapidMarketData"), 350u);
    EXPECT_EQ(customer.last().name, "OnFrontDisconnected");

    front.tcp().door(Door::OPEN);
    ASSERT_TRUE(customer.wait_login());
    EXPECT_TRUE(requests(2).empty());
}

TEST_F(Derive, StartsNeitherWithARefusedLoginNorWithOneWhoseConnectionIsGone) {
    front.set_error("ReqUserLogin", {3});
    Gate gate(customer, "OnRspUserLogin");
    customer.start(front.address());
    ASSERT_TRUE(gate.wait_reached());
    front.tcp().together([&] {
        front.push("RspUserLogin", Values{});
        front.tcp().cut();
    });
    ASSERT_TRUE(reconnecting(front, [&] { return front.tcp().accepted() == 2; }));
    std::atomic<int> taken = 0;
    customer.on_call([&](const Call&) { taken += customer.subscribe("MarketData") == 0; });
    gate.open();
    ASSERT_TRUE(customer.wait("OnRspUserLogin", 3));
    customer.release();
    EXPECT_EQ(customer.calls("OnRspUserLogin").at(1).error_id, 0);
    EXPECT_EQ(taken, 0);
    EXPECT_EQ(server.tcp().accepted(), 0);
}

TEST_F(Derive, ServersTakeTurnsFromTheFirstAndARestartReturnsToIt) {
    MarketFront second, third;
    customer.derive_from("nonsense," + second.address() + "," + third.address());
    server.tcp().door(Door::REFUSE);
    ASSERT_TRUE(customer.log_in(front));
    ASSERT_TRUE(hurry([&] { return second.tcp().data_count() > 0; }, std::chrono::seconds(5)));

    server.tcp().door(Door::OPEN);
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_login());
    EXPECT_TRUE(server.wait_requests("ReqUserLogin"));
    EXPECT_EQ(second.tcp().accepted(), 1);
    EXPECT_EQ(third.tcp().accepted(), 0);
}

TEST(DeriveSource, ThatWasNotRegisteredHasItsOwnCode) {
    MarketFront front, server;
    Group group;
    for (const char derive_mode : {Customer::TCP, Customer::MULTICAST}) {
        // Each gets only what the other mode would need.
        Customer customer(Customer::TCP, derive_mode);
        derive_mode == Customer::TCP ? customer.derive_from(group) : customer.derive_from(server.address());
        ASSERT_TRUE(customer.log_in(front));
        EXPECT_EQ(customer.subscribe(RAPID), derive_mode == Customer::TCP ? -2 : -3);
        EXPECT_EQ(customer.unsubscribe(RAPID), derive_mode == Customer::TCP ? -2 : -3);
    }
    Customer customer(Customer::MULTICAST, Customer::TCP);
    customer.derive_from(server.address());
    ASSERT_TRUE(customer.log_in(group));
    EXPECT_EQ(customer.subscribe(RAPID), -2) << "multicast mode uses no derive server";
}

}  // namespace
