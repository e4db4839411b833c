// The interface object from its creation to its release: addresses, connections and name servers.

#include <gtest/gtest.h>

#include "traderapi/customer.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;
using Names = std::vector<std::string_view>;

TEST(Life, AnOrderIsFilledAndTheConnectionComesBack) {
    TradingFront front;
    front.orders(TradingFront::Orders::FILL);
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    ASSERT_EQ(customer.send_order(7), 0);
    ASSERT_TRUE(customer.wait("OnRtnOrder", 2) && customer.wait("OnRspOrderInsert"));
    EXPECT_EQ(customer.last("OnRspOrderInsert").request_id, 7);
    EXPECT_EQ(customer.last("OnRtnTrade").as<CKELOVazuTradeField>().Volume, 100);

    customer.forget();
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));
    EXPECT_EQ(customer.names(), (Names{"OnFrontDisconnected", "OnFrontConnected", "OnRspUserLogin"}));
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -15);
}

}  // namespace
