#include <pthread.h>

#include <thread>

#include "trading/scene.h"

namespace {

/// The result of `request` on a thread that has been cancelled; none when the thread has ended inside it.
std::optional<int> while_cancelled(const std::function<int()>& request) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));  // the library falls asleep, and has to be woken
    std::optional<int> result;
    std::thread([&] {
        pthread_cancel(pthread_self());
        result = request();
        int state;
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);
        EXPECT_EQ(state, PTHREAD_CANCEL_ENABLE);
    }).join();
    return result;
}

TEST(Cancellation, NoRequestIsAPointOfIt) {
    Front front;
    Customer customer({.logs_in = false});
    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnFrontConnected"));

    FIELD(QryOrder) filter{};
    const std::pair<const char*, std::function<int()>> requests[] = {
        {"OnRspGetConnectionInfo", [&] { return customer->ReqGetConnectionInfo(1); }},
        {"OnRspUserLogin", [&] { return customer.send_login(); }},
        {"OnRspOrderInsert", [&] { return customer.send_order(2); }},
        {"OnRspQryOrder", [&] { return customer->ReqQryOrder(&filter, 3); }},
        {"OnRspUserLogout", [&] { return customer.send_logout(); }},
    };
    for (const auto& [answer, request] : requests) {
        EXPECT_EQ(while_cancelled(request), 0) << answer;
        ASSERT_TRUE(customer.wait(answer)) << answer;
    }
}

}  // namespace
