// A program of its own, since it replaces operator new.

#include "support/heap.h"
#include "xmdapi/customer.h"

namespace {

using namespace front;
using Subscribe = int (Customer::Api::*)(char**, int, char);

/// Meets a want of memory at each allocation in turn, every time for another exchange, until the subscription is
/// accepted. Returns the securities of that one.
Codes insist(Customer& customer, Subscribe subscribe) {
    Codes codes = numbered(40);
    std::vector<char*> pointers;
    for (std::string& code : codes) pointers.push_back(code.data());
    for (int allowed = 0; allowed < 80; ++allowed) {
        const auto exchange_id = static_cast<char>('[' + allowed);
        heap::allocations_left = allowed;
        const int result = (customer.api()->*subscribe)(pointers.data(), 40, exchange_id);
        heap::allocations_left = -1;
        if (result == 0) return numbered(40, {exchange_id, ':'});
        EXPECT_EQ(result, -1);
    }
    ADD_FAILURE() << "never accepted";
    return {};
}

TEST(WithoutMemory, NoPartOfASubscriptionReachesAServer) {
    MarketFront front, server;
    Customer customer;
    customer.derive_from(server.address());
    ASSERT_TRUE(customer.log_in(front) && server.wait_requests("ReqUserLogin"));
    heap::out_of_arrays = true;
    for (View kind : {"MarketData", "RapidMarketData"}) EXPECT_EQ(customer.subscribe(kind, '1', numbered(10'000)), -1);
    heap::out_of_arrays = false;

    const Codes plain = insist(customer, &Customer::Api::SubscribeMarketData);
    const Codes rapid = insist(customer, &Customer::Api::SubscribeRapidMarketData);
    ASSERT_TRUE(front.wait_requests("ReqSubMarketData") && server.wait_requests("ReqSubRapidMarketData", 2));
    EXPECT_EQ(front.codes("ReqSubMarketData"), plain);
    EXPECT_EQ(server.codes("ReqSubRapidMarketData"), rapid);

    // Nor is a part remembered.
    server.tcp().cut();
    ASSERT_TRUE(hurry([&] { return server.tcp().data(2).size() >= 3; }));
    take_calls(server, customer, true);
    EXPECT_EQ(server.codes("ReqSubRapidMarketData").size(), 2 * rapid.size());
}

TEST(WithoutMemory, AGroupsFilterStaysAsItWas) {
    Group group;
    Customer customer(Customer::MULTICAST);
    ASSERT_TRUE(customer.log_in(group));
    ASSERT_EQ(customer.subscribe("MarketData"), 0);
    const std::string accepted = insist(customer, &Customer::Api::SubscribeMarketData).at(0);
    const std::string refused = static_cast<char>(accepted[0] - 1) + accepted.substr(1);
    EXPECT_EQ(passing(group, customer, "MarketData", {"1:600000", refused, accepted}), (Codes{"1:600000", accepted}));
}

}  // namespace
