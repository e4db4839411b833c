#include <gtest/gtest.h>

#include <optional>

#include "support/ownnetwork.h"
#include "xmdapi/customer.h"

namespace {

using namespace front;

// Each burst is as long as the socket can hold, so none needs a thread that is quick enough.
TEST(Bursts, ArriveWholeAndInOrderAlsoBehindACallbackThatSleeps) {
    enter_own_network();
    Record quote = record_for("MarketData", "1:600000");
    const std::size_t room = Group::room_for(datagram("MarketData", quote.bytes()));

    for (const bool sleeps : {false, true}) {
        Group group;
        Customer customer(Customer::MULTICAST);
        ASSERT_TRUE(customer.log_in(group));
        ASSERT_EQ(customer.subscribe("MarketData"), 0);
        group.heartbeats(false);
        std::optional<Gate> gate;
        if (sleeps) gate.emplace(customer, "OnRtnMarketData");

        long long sent = 0;
        while (sent < 30'000) {
            ASSERT_TRUE(eventually([&] { return group.is_read(); }));
            std::vector<Bytes> burst(room);
            for (Bytes& each : burst) each = datagram("MarketData", quote.set("Volume", ++sent).bytes());
            group.send_burst(burst);
        }
        gate.reset();

        ASSERT_TRUE(customer.wait("OnRtnMarketData", static_cast<std::size_t>(sent)));
        long long number = 0;
        for (const Call& call : customer.calls("OnRtnMarketData")) {
            ASSERT_EQ(call.record, quote.set("Volume", ++number).bytes()) << number;
        }
        EXPECT_EQ(number, sent);
    }
}

}  // namespace
