#include "protocol/udpsubscription.h"

#include <gtest/gtest.h>

namespace KeloBase {
namespace {

using Verdict = UdpSubscription::Verdict;

TEST(UdpSubscription, JudgesBySequenceNumber) {
    const std::pair<std::uint32_t, Verdict> cases[] = {
        {0, Verdict::drop},         {100, Verdict::drop},  {101, Verdict::store},       {102, Verdict::ask_again},
        {3100, Verdict::ask_again}, {3101, Verdict::drop}, {0x80000065, Verdict::drop}, {UINT32_MAX, Verdict::drop},
    };
    for (const auto& [sequence, verdict] : cases)
        EXPECT_EQ(UdpSubscription().judge(sequence, 100, 0), verdict) << sequence;
}

TEST(UdpSubscription, AsksAtOnceAndThenWheneverTheFlowWasQuiet) {
    UdpSubscription subscription;
    EXPECT_TRUE(subscription.take_request(0));
    EXPECT_FALSE(subscription.take_request(450 * MILLISECOND));
    EXPECT_TRUE(subscription.take_request(500 * MILLISECOND));

    subscription.judge(1, 0, 900 * MILLISECOND);
    EXPECT_FALSE(subscription.take_request(1000 * MILLISECOND));
    subscription.judge(5, 1, 1300 * MILLISECOND);  // asked for there and then
    EXPECT_FALSE(subscription.take_request(1500 * MILLISECOND));
    subscription.judge(1, 1, 1900 * MILLISECOND);  // duplicates are no progress
    EXPECT_TRUE(subscription.take_request(2000 * MILLISECOND));
}

TEST(UdpSubscription, AcknowledgesAtOnceAndThenEverySecondWhateverComes) {
    UdpSubscription subscription;
    EXPECT_TRUE(subscription.take_ack(0));
    subscription.judge(1, 0, SECOND);
    EXPECT_FALSE(subscription.take_ack(SECOND));
    EXPECT_TRUE(subscription.take_ack(SECOND + 1));
}

}  // namespace
}  // namespace KeloBase
