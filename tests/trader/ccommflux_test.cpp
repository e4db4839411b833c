#include "trader/ccommflux.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using namespace KeloBase;

TEST(CCommFlux, AStampCountsForOneSecondInclusive) {
    CCommFlux window(1);
    EXPECT_TRUE(window.check_comm_flux(0));
    EXPECT_FALSE(window.check_comm_flux(SECOND));
    EXPECT_TRUE(window.check_comm_flux(SECOND + 1));
}

// It forgets old stamps only a few at a time, which must never show.
TEST(CCommFlux, DecidesAsIfItCountedTheLastSecond) {
    std::mt19937 random(1);
    const Micros pauses[] = {0, 0, 0, 0, 0, 1, 1, MILLISECOND, 10 * MILLISECOND, 100 * MILLISECOND};
    for (const int limit : {1, 2, 7, 50}) {
        CCommFlux window(limit);
        std::vector<Micros> passed;
        Micros now = 0;
        for (int step = 0; step < 20'000; ++step) {
            now += random() % 200 == 0 ? SECOND : pauses[random() % std::size(pauses)];
            const bool room = passed.end() - std::ranges::lower_bound(passed, now - SECOND) < limit;
            ASSERT_EQ(window.check_comm_flux(now), room) << "limit " << limit << ", step " << step;
            if (room) passed.push_back(now);
        }
    }
}

}  // namespace
