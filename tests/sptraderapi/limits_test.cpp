// The six rate windows.

#include <climits>

#include "trading/requests.h"

namespace {

using namespace KELOSPAPI;
using namespace front;
using KeloBase::Clock;
using KeloBase::SECOND;

constexpr View LIMITS[] = {"OrderInsertCommFlux", "SSEOrderInsertCommFlux", "SZSEOrderInsertCommFlux",
                           "OrderActionCommFlux", "SSEOrderActionCommFlux", "SZSEOrderActionCommFlux"};

int insert(Customer& customer, char exchange) {
    CKELOVazuSPInputOrderField order{};
    order.ExchangeID = exchange;
    return customer->ReqOrderInsert(&order, 1);
}

int cancel(Customer& customer, char exchange) {
    CKELOVazuSPInputOrderActionField action{};
    action.ExchangeID = exchange;
    return customer->ReqOrderAction(&action, 1);
}

/// How many of ten pass: inserts for the exchanges '1', '2' and '3', then cancels for the same.
Numbers passing(Customer& customer) {
    Numbers counts;
    for (const auto send : {insert, cancel}) {
        for (const char exchange : {'1', '2', '3'}) {
            counts.push_back(0);
            for (int i = 0; i < 10; ++i) counts.back() += send(customer, exchange) == 0;
        }
    }
    return counts;
}

TEST(Limits, EachHoldsItsOwnKindWhetherItComesWithTheLoginOrByNotice) {
    const Numbers expected[] = {{2, 0, 0, 10, 10, 10}, {2, 10, 10, 10, 10, 10}, {10, 2, 10, 10, 10, 10},
                                {10, 10, 10, 2, 0, 0}, {10, 10, 10, 2, 10, 10}, {10, 10, 10, 10, 2, 10}};
    for (std::size_t i = 0; i < std::size(LIMITS); ++i) {
        for (const bool by_notice : {false, true}) {
            const Numbers counts = within_a_second([&] {
                Front front;
                if (!by_notice) front.set_login({{LIMITS[i], 2}});
                Customer customer;
                EXPECT_TRUE(customer.log_in(front));
                if (by_notice) front.push("NtfCommFluxChanged", {{LIMITS[i], 2}});
                EXPECT_TRUE(settle(front, customer));
                return passing(customer);
            });
            EXPECT_EQ(counts, expected[i]) << LIMITS[i] << (by_notice ? " by notice" : " with the login");
        }
    }
}

TEST_F(Requests, TheTotalKeepsWhatTheExchangeRefusesButNotTheOtherWayRound) {
    for (int attempt = 0; attempt < 10; ++attempt) {
        set_limits({{"OrderInsertCommFlux", 2}, {"SSEOrderInsertCommFlux", 1}, {"SZSEOrderInsertCommFlux", 1}});
        const KeloBase::Micros start = Clock::monotonic();
        Numbers results{insert(customer, '1'), insert(customer, '1')};
        Clock::advance(SECOND * 6 / 10);
        results.push_back(insert(customer, '2'));
        Clock::advance(SECOND * 6 / 10);
        results.push_back(insert(customer, '2'));
        if (Clock::monotonic() - start > SECOND * 15 / 10) continue;  // the machine has stalled
        EXPECT_EQ(results, (Numbers{0, -2, -2, 0}));
        return;
    }
    FAIL() << "never quick enough";
}

TEST_F(Requests, ALimitOfZeroOrLessChangesNothingNotEvenAtALaterLogin) {
    front.set_error("ReqUserLogout", {});
    for (const int none : {0, -1, INT_MIN}) {
        front.set_login({{"OrderInsertCommFlux", none}});
        const Numbers results = within_a_second([&] {
            set_limits({{"OrderInsertCommFlux", 2}});
            Numbers sent = send_orders(1);
            set_limits({{"OrderInsertCommFlux", none}});
            customer.forget();
            EXPECT_TRUE(customer.send_logout() == 0 && customer.wait("OnRspUserLogout"));
            EXPECT_TRUE(customer.send_login() == 0 && customer.wait("OnRspUserLogin"));
            for (const int result : send_orders(2)) sent.push_back(result);
            return sent;
        });
        EXPECT_EQ(results, (Numbers{0, 0, -2})) << none;
    }
}

TEST_F(Requests, NothingElseIsLimited) {
    for (const View limit : LIMITS) set_limits({{limit, 1}});
    CKELOVazuSPQryOrderField filter{};
    ASSERT_TRUE(eventually([&] { return customer->ReqQryOrder(&filter, 1) != -1; }));
    for (int round = 0; round < 3; ++round) {
        for (const Request& kind : REQUESTS) {
            if (kind.name == "ReqOrderInsert" || kind.name == "ReqOrderAction") continue;
            EXPECT_EQ(request(customer, kind.slot, Bytes(kind.size, '1'), 1), 0) << kind.name;
        }
        EXPECT_EQ(customer->ReqGetConnectionInfo(1), 0);
        EXPECT_EQ(customer.send_login(), 0);
        EXPECT_EQ(customer->ReqQryOrder(&filter, 1), 0);
    }
}

}  // namespace
