#include "trader/crtt.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>

namespace {

using namespace KeloBase;
using Row = std::tuple<std::string, int, int, int>;
using Rows = std::vector<Row>;

Rows report(CRtt& rtt) {
    Rows rows;
    for (const VazuApiIndexField& row : rtt.reset().report()) {
        rows.emplace_back(row.OrderSysID, row.Index1, row.Index2, row.Index3);
    }
    return rows;
}

TEST(CRtt, KeepsSoManyOrdersAndPairsRightAfterMore) {
    // Order n is sent at the time n and answered at 3n.
    constexpr int KEPT = 99'999, SENT = KEPT + 10, ANSWERED = KEPT + 5;
    CRtt rtt;
    for (int n = 1; n <= SENT; ++n) rtt.set_req_point(n);
    for (int n = 1; n <= ANSWERED; ++n) rtt.set_rsp_point('1', std::to_string(n), 3 * n);
    const Rows rows = report(rtt);
    ASSERT_EQ(rows.size(), std::size_t{KEPT});
    EXPECT_EQ(rows.back(), Row("99999", 2 * KEPT, 0, 0));

    rtt.set_req_point(SENT + 1);
    for (int n = ANSWERED + 1; n <= SENT + 1; ++n) rtt.set_rsp_point('1', std::to_string(n), 3 * n);
    EXPECT_EQ(report(rtt), (Rows{{std::to_string(SENT + 1), 2 * (SENT + 1), 0, 0}}));
}

TEST(CRtt, AnAnswerWithoutARequestShiftsNothing) {
    CRtt rtt;
    rtt.set_rsp_point('1', "stray", 5);
    rtt.set_req_point(10);
    rtt.set_rsp_point('1', "A", 17);
    EXPECT_EQ(report(rtt), (Rows{{"A", 7, 0, 0}}));
}

TEST(CRtt, FiguresAreRightWhereTheTimeOutgrows32Bits) {
    constexpr Micros EDGE = Micros{3} << 32;
    CRtt rtt;
    rtt.set_req_point(EDGE - 5);
    rtt.set_rsp_point('1', "A", EDGE + 1);
    rtt.set_unknow_point("A", EDGE + 2);
    rtt.set_accept_point("A", EDGE + 3);
    EXPECT_EQ(report(rtt), (Rows{{"A", 6, 7, 8}}));
}

}  // namespace
