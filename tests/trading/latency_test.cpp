// The latency report. Time is put in by hand, so that no two points can be taken for each other.

#include "trading/scene.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;
using KeloBase::Clock;
using KeloBase::Micros;

/// The library's time before and after a step: its point lies in between.
struct Span {
    Micros from, to;
};

template <class Step>
Span timed(Step step) {
    Clock::advance(KeloBase::SECOND / 2);
    const Micros from = Clock::monotonic();
    step();
    return {from, Clock::monotonic()};
}

void expect_between(int figure, Span request, Span point) {
    EXPECT_GE(figure, point.from - request.to);
    EXPECT_LE(figure, point.to - request.from);
}

class Latency : public testing::Test {
protected:
    void SetUp() override {
        for (const View insert : {"ReqOrderInsert", "ReqOrderInsertEx", "ReqPublicOfferedFundOrderInsert"}) {
            front.on(insert, [](const Package&) {});
        }
        ASSERT_TRUE(customer.log_in(front));
    }

    Span order() {
        return timed([&] { EXPECT_EQ(customer.send_order(1), 0); });
    }

    Span answer(View order_sys_id, View message = "RspOrderInsert") {
        return timed([&] {
            front.push(message, {{"ExchangeID", '2'}, {"OrderSysID", order_sys_id}});
            EXPECT_TRUE(settle(front, customer));
        });
    }

    Span status(View order_sys_id, char code) {
        return timed([&] {
            const std::size_t before = customer.count("OnRtnOrder");
            front.push("RtnOrder", {{"OrderSysID", order_sys_id}, {"OrderStatus", code}});
            EXPECT_TRUE(customer.wait("OnRtnOrder", before + 1) && settle(front, customer));
        });
    }

    /// The rows of one report.
    std::vector<Record> collect() {
        front.push("NtfCollectApiIndex");
        const std::size_t marks = front.requests("ReqGetConnectionInfo").size();
        EXPECT_TRUE(settle(front, customer) && customer->ReqGetConnectionInfo(1) == 0 &&
                    front.wait_requests("ReqGetConnectionInfo", marks + 1));
        const std::vector<Package> all = front.requests("SetApiIndex");
        std::vector<Record> rows;
        for (; reported_ < all.size(); ++reported_) {
            rows.push_back(front.record(all[reported_]));
            EXPECT_EQ(all[reported_].body, root(0x1037, rows.back().leaf()));
        }
        return rows;
    }

    TradingFront front;
    Customer customer;

private:
    std::size_t reported_ = 0;
};

TEST_F(Latency, ARowHasTheFirstPointOfEachKindAndZeroForNone) {
    const Span first = order(), second = order();
    status("A", '0');
    const Span unknown = status("A", '1');
    const Span first_answer = answer("A"), second_answer = answer("");
    status("A", '1');
    const Span accepted = status("A", '2');
    status("A", '4');
    status("", '2');

    const std::vector<Record> rows = collect();
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_EQ(rows[0].get<char>("ExchangeID"), '2');
    EXPECT_EQ(rows[0].text("OrderSysID"), "A");
    expect_between(rows[0].get("Index1"), first, first_answer);
    expect_between(rows[0].get("Index2"), first, unknown);
    expect_between(rows[0].get("Index3"), first, accepted);
    expect_between(rows[1].get("Index1"), second, second_answer);
    EXPECT_EQ((Numbers{rows[1].get("Index2"), rows[1].get("Index3")}), (Numbers{0, 0}));
    EXPECT_TRUE(collect().empty());
}

TEST_F(Latency, AllThreeInsertsPairWithTheirAnswersAndNothingElseDoes) {
    CKELOVazuInputOrderExField routed{};
    CKELOVazuInputOrderField fund{};
    CKELOVazuInputOrderActionField cancel{};
    CKELOVazuInputCondOrderField conditional{};
    ASSERT_EQ(customer->ReqOrderAction(&cancel, 1), 0);
    ASSERT_EQ(customer->ReqCondOrderInsert(&conditional, 1), 0);
    const Span requests[] = {timed([&] { customer->ReqOrderInsertEx(&routed, 1); }),
                             timed([&] { customer->ReqPublicOfferedFundOrderInsert(&fund, 1); }), order()};
    const Span answers[] = {answer("A", "RspOrderInsertEx"), answer("B", "RspPublicOfferedFundOrderInsert"),
                            answer("C")};
    const std::vector<Record> rows = collect();
    ASSERT_EQ(rows.size(), 3u);
    for (std::size_t i = 0; i < 3; ++i) expect_between(rows[i].get("Index1"), requests[i], answers[i]);
}

TEST_F(Latency, ARequestWaitsForItsAnswerBeyondAReport) {
    const Span request = order();
    EXPECT_TRUE(collect().empty());
    order();
    const Span answered = answer("A");
    const std::vector<Record> rows = collect();
    ASSERT_EQ(rows.size(), 1u);
    expect_between(rows[0].get("Index1"), request, answered);
}

TEST_F(Latency, ARequestLostWithItsConnectionHasNoRow) {
    order();
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2));
    const Span request = order(), answered = answer("A");
    const std::vector<Record> rows = collect();
    ASSERT_EQ(rows.size(), 1u);
    expect_between(rows[0].get("Index1"), request, answered);
}

TEST_F(Latency, TheReportPassesNoWindow) {
    for (const View id : {"A", "B", "C"}) {
        order();
        answer(id);
    }
    front.push("NtfCommFluxChanged", {{"TradeCommFlux", 1}, {"OrderCommFlux", 1}});
    EXPECT_EQ(collect().size(), 3u);
}

}  // namespace
