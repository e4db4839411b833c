// The latency report. Time is put in by hand, so that no two points can be taken for each other.

#include "trading/requests.h"

namespace {

using namespace library;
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

bool is_insert(const Request& kind) { return dialect().message(kind.name).kind == Message::INSERT; }

class Latency : public testing::Test {
protected:
    void SetUp() override {
        for (const Request& kind : REQUESTS) {
            if (is_insert(kind)) front.on(kind.name, [](const Package&) {});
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

    Span status(View order_sys_id, char code, View message = dialect().order_return().name) {
        return timed([&] {
            const std::size_t before = customer.count("OnRtnOrder");
            front.push(message, {{"OrderSysID", order_sys_id}, {"OrderStatus", code}});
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
            EXPECT_EQ(all[reported_].body, front.body("SetApiIndex", rows.back().bytes()));
        }
        return rows;
    }

    Front front;
    Customer customer;

private:
    std::size_t reported_ = 0;
};

TEST_F(Latency, ARowHasTheFirstPointOfEachKindAndZeroForNone) {
    const Span first = order(), second = order();
    status("A", STATUS_WITHOUT_POINT);
    if (dialect().order_return().name != "RtnOrder") {
        for (const char code : {STATUS_UNKNOWN, '2'}) status("A", code, "RtnOrder");
    }
    const Span unknown = status("A", STATUS_UNKNOWN);
    const Span first_answer = answer("A"), second_answer = answer("");
    status("A", STATUS_UNKNOWN);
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

TEST_F(Latency, EveryOrderInsertPairsWithItsAnswerAndNothingElseDoes) {
    front.set_error("ReqUserLogout", {1, "stay"});
    for (const Request& kind : REQUESTS) {
        ASSERT_TRUE(is_insert(kind) || (kind.send(customer, 1) == 0 && customer.wait(kind.callback))) << kind.name;
    }
    std::vector<Span> requests, answers;
    for (const Request& kind : REQUESTS) {
        if (is_insert(kind)) requests.push_back(timed([&] { EXPECT_EQ(kind.send(customer, 1), 0); }));
    }
    for (const Request& kind : REQUESTS) {
        if (is_insert(kind)) answers.push_back(answer(std::to_string(kind.slot), kind.callback.substr(2)));
    }
    const std::vector<Record> rows = collect();
    ASSERT_EQ(rows.size(), requests.size());
    for (std::size_t i = 0; i < rows.size(); ++i) expect_between(rows[i].get("Index1"), requests[i], answers[i]);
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
    Record limits = front.record("NtfCommFluxChanged");
    for (const Member& limit : limits.layout().members) limits.set(limit.name, 1);
    front.push("NtfCommFluxChanged", limits.bytes());
    EXPECT_EQ(collect().size(), 3u);
}

}  // namespace
