#include "protocol/subscription.h"

#include <gtest/gtest.h>

using namespace KeloBase;
using enum Subscription::Verdict;

namespace {

Subscription asked_twice_at(Micros now) {
    Subscription subscription;
    subscription.take_request(now);
    subscription.renew();
    EXPECT_TRUE(subscription.take_request(now));
    return subscription;
}

}  // namespace

TEST(Subscription, AFlowThatWasAskedForOnceMustComeInOrder) {
    Subscription subscription;
    subscription.renew();
    subscription.renew();
    EXPECT_TRUE(subscription.take_request(0));
    EXPECT_EQ(subscription.judge(4, 3), store);
    for (std::uint32_t sequence : {0u, 3u, 5u, UINT32_MAX}) EXPECT_EQ(subscription.judge(sequence, 3), out_of_sequence);
    EXPECT_FALSE(subscription.take_request(100 * SECOND));
}

TEST(Subscription, AfterASecondRequestKnownPackagesAreDroppedQuietly) {
    Subscription subscription = asked_twice_at(0);
    EXPECT_EQ(subscription.judge(3, 3), drop);
    EXPECT_FALSE(subscription.take_request(100 * SECOND));
}

TEST(Subscription, AGapAsksAgainOnceASecondUnlessItCloses) {
    Subscription subscription = asked_twice_at(SECOND);
    EXPECT_EQ(subscription.judge(9, 3), drop);
    EXPECT_FALSE(subscription.take_request(2 * SECOND - 1));
    EXPECT_TRUE(subscription.take_request(2 * SECOND));
    EXPECT_FALSE(subscription.take_request(5 * SECOND));

    EXPECT_EQ(subscription.judge(10, 3), drop);
    EXPECT_EQ(subscription.judge(4, 3), store);
    EXPECT_FALSE(subscription.take_request(9 * SECOND));
}

TEST(Subscription, ANewConnectionAsksAgainAndIsStrict) {
    Subscription subscription = asked_twice_at(0);
    subscription.on_disconnected();
    EXPECT_TRUE(subscription.take_request(0));
    EXPECT_EQ(subscription.judge(3, 3), out_of_sequence);
}

TEST(Subscription, TellsAGapFromAKnownPackageAcrossTheWrap) {
    Subscription subscription = asked_twice_at(0);
    EXPECT_EQ(subscription.judge(0, -1), store);
    EXPECT_EQ(subscription.judge(UINT32_MAX, 1), drop);
    EXPECT_FALSE(subscription.take_request(2 * SECOND));
    EXPECT_EQ(subscription.judge(1, -3), drop);
    EXPECT_TRUE(subscription.take_request(2 * SECOND));
}
