#pragma once

#include <gtest/gtest.h>

#include "support/calllog.h"

/// The front closes three connections, each during the callback that tells of it. At the end of that the customer asks
/// about the connection and logs in twice.
template <class Front, class Customer>
void test_late_logins() {
    struct Case {
        const char* name;
        KeloBase::Micros age;  ///< Of the connections.
        bool in_time;          ///< The customer also logs in at once.
        std::size_t late;      ///< Requests that reach the fourth connection from the third callback.
    };
    for (const Case& test : {
             Case{"closed at once, as by a front that starts", 0, false, 0},
             Case{"closed for want of a login", 6 * KeloBase::SECOND, false, 2},
             Case{"closed for another reason", 6 * KeloBase::SECOND, true, 0},
         }) {
        SCOPED_TRACE(test.name);
        Front front;
        Customer customer;
        customer.logs_in(false);
        customer.on_call([&](const Call& call) {
            const int connection = static_cast<int>(customer.count("OnFrontConnected"));
            if (call.name != "OnFrontConnected" || connection > 3) return;
            if (test.in_time) customer.send_login();
            EXPECT_TRUE(front.tcp().wait_subscribed(front::DIALOG));
            KeloBase::Clock::advance(test.age);
            front.tcp().cut();
            const auto is_replaced = [&] { return front.tcp().accepted() > connection; };
            EXPECT_TRUE(test.age > 0 ? hurry(is_replaced) : eventually(is_replaced));
            customer->ReqGetConnectionInfo(1);
            customer.send_login();
            customer.send_login();
        });
        customer.start(front.address());
        ASSERT_TRUE(customer.wait("OnFrontConnected", 4));
        customer->ReqGetConnectionInfo(2);
        ASSERT_TRUE(eventually([&] {
            const std::vector<Call> answers = customer.calls("OnRspGetConnectionInfo");
            return !answers.empty() && answers.back().request_id == 2;
        }));
        EXPECT_EQ(front.tcp().data(4).size(), test.late + 1);
    }
}
