// The five rate windows.

#include <climits>
#include <set>

#include "trading/requests.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;
using KeloBase::Clock;
using KeloBase::SECOND;

TEST_F(Requests, EachCountsInItsOwnWindows) {
    const std::set<View> inserts{"ReqOrderInsert", "ReqPublicOfferedFundOrderInsert", "ReqOrderInsertEx"};
    const std::set<View> actions{"ReqOrderAction", "ReqOrderActionEx"};
    std::set<View> orders, others{"ReqGetConnectionInfo", "ReqUserLogin"};
    for (const Request& kind : REQUESTS) {
        (inserts.contains(kind.name) || actions.contains(kind.name) ? orders : others).insert(kind.name);
    }
    const std::pair<View, std::set<View>> windows[] = {
        {"OrderInsertCommFlux", inserts},
        {"OrderActionCommFlux", actions},
        {"OrderCommFlux", orders},
        {"TradeCommFlux", others},
        {"QueryCommFlux", {}},
    };

    for (const auto& window : windows) {
        // Twice each: the only place goes to the first that counts, and then all of its kind are refused.
        const std::set<View> refused = within_a_second([&] {
            set_limits({{window.first, 1}});
            std::set<View> names;
            for (int round = 0; round < 2; ++round) {
                for (const Request& kind : REQUESTS) {
                    if (kind.send(customer, 1) == -2) names.insert(kind.name);
                }
                if (customer->ReqGetConnectionInfo(1) == -2) names.insert("ReqGetConnectionInfo");
                if (customer.send_login() == -2) names.insert("ReqUserLogin");
            }
            return names;
        });
        EXPECT_EQ(refused, window.second) << window.first;
    }
}

TEST_F(Requests, SomeLimitsAreNone) {
    for (const int none : {0, -1, INT_MIN, INT_MAX}) {
        set_limits({{"OrderInsertCommFlux", 1}, {"OrderCommFlux", 1}});
        set_limits({{"OrderInsertCommFlux", none}, {"OrderCommFlux", none}});
        EXPECT_EQ(send_orders(200), Numbers(200, 0)) << none;
    }
}

TEST_F(Requests, TheFirstWindowKeepsWhatTheSecondRefuses) {
    CKELOVazuInputOrderActionField cancel{};
    for (int attempt = 0; attempt < 10; ++attempt) {
        set_limits({{"OrderInsertCommFlux", 1}, {"OrderCommFlux", 1}});
        const KeloBase::Micros start = Clock::monotonic();
        ASSERT_EQ(customer->ReqOrderAction(&cancel, 1), 0);
        Clock::advance(SECOND * 6 / 10);
        const int refused_by_the_second = customer.send_order(2);
        Clock::advance(SECOND * 6 / 10);
        const int refused_by_the_first = customer.send_order(3);
        if (Clock::monotonic() - start > SECOND * 15 / 10) continue;  // the machine has stalled
        EXPECT_EQ((Numbers{refused_by_the_second, refused_by_the_first}), (Numbers{-2, -2}));
        EXPECT_EQ(customer->ReqOrderAction(&cancel, 4), 0);
        return;
    }
    FAIL() << "never quick enough";
}

TEST(Limits, ComeWithTheLogin) {
    const auto passed = [](int limit, auto send) {
        int count = 0;
        while (count <= limit && send() == 0) ++count;
        return count;
    };
    const Numbers counts = within_a_second([&] {
        TradingFront front;
        front.set_login({{"OrderInsertCommFlux", 2},
                         {"OrderActionCommFlux", 9},
                         {"OrderCommFlux", 5},
                         {"TradeCommFlux", 4},
                         {"QueryCommFlux", 6}});
        Customer customer;
        EXPECT_TRUE(customer.log_in(front));
        CKELOVazuInputOrderActionField cancel{};
        CKELOVazuQryOrderField filter{};
        return Numbers{passed(20, [&] { return customer.send_order(1); }),
                       passed(20, [&] { return customer->ReqOrderAction(&cancel, 1); }),
                       passed(20, [&] { return customer->ReqGetConnectionInfo(1); }),
                       passed(20, [&] { return customer->ReqQryOrder(&filter, 1); })};
    });
    EXPECT_EQ(counts, (Numbers{2, 3, 4, 6}));
}

TEST_F(Requests, QueriesHaveOneWindowForAllKinds) {
    ASSERT_TRUE(front.query().wait_logins());
    const auto ask_orders = [&](int request_id) {
        CKELOVazuQryOrderField filter{};
        return customer->ReqQryOrder(&filter, request_id);
    };
    const Numbers results = within_a_second([&] {
        set_limits({{"QueryCommFlux", 2}});
        return Numbers{ask_orders(1), request(customer, slot_of(&Customer::Api::ReqQryExchange), "1", 2),
                       request(customer, slot_of(&Customer::Api::ReqQrySecurity), zeros(33), 3)};
    });
    EXPECT_EQ(results, (Numbers{0, 0, -2}));

    Clock::advance(SECOND + 1);
    EXPECT_EQ(ask_orders(4), 0);
    set_limits({{"QueryCommFlux", -1}});
    for (int id = 5; id <= 9; ++id) EXPECT_EQ(ask_orders(id), 0);
    ASSERT_TRUE(eventually([&] { return std::ranges::count(request_ids(customer, "OnRspQryOrder"), 9) == 1; }));
    EXPECT_EQ(customer.count("OnRspQrySecurity"), 0u);
}

}  // namespace
