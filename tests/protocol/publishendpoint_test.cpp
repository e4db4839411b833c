#include "protocol/publishendpoint.h"

#include <gtest/gtest.h>

#include <vector>

#include "protocol/vazuflowwriter.h"

namespace KeloBase {
namespace {

using Numbers = std::vector<std::uint32_t>;

class Publisher : public testing::Test {
protected:
    void write(int packages) {
        VazuFlowWriter writer(&flow);
        while (packages-- > 0) {
            writer.alloc_node(7);
            writer.commit_node();
        }
    }

    /// The sequence numbers that one pass sends into a socket with so much room.
    Numbers pass(std::size_t room = 100) {
        Numbers sent;
        end_point.serve(now, [&](std::span<const char> package) {
            if (sent.size() == room) return false;
            sent.push_back(reinterpret_cast<const VazuPackage::Header*>(package.data())->sequence);
            return true;
        });
        return sent;
    }

    void ask(std::uint32_t subscriber, std::uint32_t count) { end_point.on_subscribe_req(subscriber, count, now); }
    void ack(std::uint32_t subscriber, std::uint32_t count) { end_point.on_ack(subscriber, count, now); }

    Micros now = 0;
    VazuFlow flow{1, 65536, 65536, nullptr, 0, false};
    PublishEndPoint end_point{&flow, nullptr, nullptr};
};

TEST_F(Publisher, SendsTwoPackagesAPassFromWhereItIsAsked) {
    write(5);
    ack(1, 0);
    EXPECT_FALSE(end_point.is_available());
    ask(1, 2);
    EXPECT_EQ(pass(), (Numbers{3, 4}));
    EXPECT_EQ(pass(), (Numbers{5}));
    EXPECT_FALSE(end_point.is_available());
    write(1);
    EXPECT_TRUE(end_point.is_available());
    ask(1, 0);
    EXPECT_EQ(pass(), (Numbers{1, 2}));
}

TEST_F(Publisher, WhatTheSocketRefusesIsOfferedAgain) {
    write(3);
    ask(1, 0);
    EXPECT_EQ(pass(0), Numbers{});
    EXPECT_EQ(pass(1), (Numbers{1}));
    EXPECT_EQ(pass(), (Numbers{2, 3}));
}

TEST_F(Publisher, ALateRequestDoesNotGoBehindTheLastAcknowledgement) {
    write(9);
    ask(1, 0);
    ack(1, 6);
    ask(1, 2);
    EXPECT_EQ(pass(), (Numbers{7, 8}));
    ack(1, 1);
    ask(1, 1);
    EXPECT_EQ(pass(), (Numbers{2, 3}));
}

TEST_F(Publisher, CountsBeyondTheFlowAreIgnored) {
    write(4);
    for (std::uint32_t count : {5u, 0x7FFFFFFFu, 0x80000000u, UINT32_MAX}) {
        ask(1, 0);
        ack(1, count);
        ask(1, 1);
        ask(1, count);
        ask(2, count);
        EXPECT_EQ(pass(), (Numbers{2, 3})) << count;
    }
}

TEST_F(Publisher, ARequestForWhatTheFlowNoLongerHoldsSendsNothing) {
    flow.clear(100);
    write(2);
    ask(1, 99);
    EXPECT_EQ(pass(), Numbers{});
    now += 2 * PublishEndPoint::SUBSCRIBER_TIMEOUT;
    EXPECT_EQ(pass(), Numbers{});
    ask(1, 101);
    EXPECT_EQ(pass(), (Numbers{102}));
}

TEST_F(Publisher, OnlySubscribersNearEachOtherShareAPort) {
    write(7000);
    ask(1, 6000);
    ask(2, 3001);
    ask(3, 1);
    EXPECT_EQ(pass(), (Numbers{3002, 3003, 2, 3}));
    ask(3, 3003);  // has caught up, and leaves its port
    EXPECT_EQ(pass(), (Numbers{3004, 3005}));
}

TEST_F(Publisher, AnEleventhPositionJoinsTheNearestPortBehindOrPullsOneBack) {
    write(110'000);
    for (std::uint32_t each = 1; each <= 10; ++each) ask(each, each * 10'000);
    now += 3 * SECOND;
    ask(11, 56'000);
    ask(12, 5);
    EXPECT_EQ(end_point.get_port_count(), 10u);

    now += 3 * SECOND;  // only those two are left
    EXPECT_EQ(pass(), (Numbers{6, 7, 50'001, 50'002}));
}

TEST_F(Publisher, ASubscriberIsDroppedAfterFiveSecondsWithoutAWord) {
    write(20);
    ask(1, 0);
    now += 4 * SECOND;
    ack(1, 0);
    now += 5 * SECOND;
    EXPECT_EQ(pass(), (Numbers{1, 2}));
    now += 1;
    EXPECT_EQ(pass(), Numbers{});
    EXPECT_FALSE(end_point.is_available());
    ask(1, 2);
    EXPECT_EQ(pass(), (Numbers{3, 4}));
}

TEST_F(Publisher, AnAcknowledgementConfirmsEvenFromWhomWasDropped) {
    write(9);
    ack(1, 3);
    EXPECT_EQ(end_point.get_confirmed(), -1) << "nobody has asked";
    ask(1, 1);
    now += 2 * PublishEndPoint::SUBSCRIBER_TIMEOUT;
    EXPECT_EQ(pass(), Numbers{});
    ack(1, 5);
    ack(2, 4);
    EXPECT_EQ(end_point.get_confirmed(), 5);
    EXPECT_EQ(pass(), Numbers{});
}

TEST_F(Publisher, OneThatServesOnceSendsNothingAgainThatIsConfirmed) {
    end_point.serve_once();
    write(4);
    EXPECT_TRUE(end_point.on_subscribe_req(1, 0, now) && end_point.on_subscribe_req(1, 0, now));
    EXPECT_EQ(pass(), (Numbers{1, 2}));
    EXPECT_TRUE(end_point.on_subscribe_req(1, 1, now)) << "the second was lost";
    EXPECT_FALSE(end_point.on_subscribe_req(1, 0, now) || end_point.on_subscribe_req(2, 0, now));
    EXPECT_EQ(pass(), (Numbers{2, 3}));
    ack(1, 3);
    EXPECT_FALSE(end_point.on_subscribe_req(2, 2, now));
    EXPECT_EQ(pass(), (Numbers{4}));
    ack(1, 1);  // as for another flow in the same group
    EXPECT_FALSE(end_point.on_subscribe_req(1, 1, now));
    EXPECT_EQ(pass(), Numbers{});
}

TEST_F(Publisher, OneThatServesOnceStillRepeatsWhatOnlyAnotherHasConfirmed) {
    end_point.serve_once();
    ask(1, 0);
    ask(2, 0);
    write(2);
    EXPECT_EQ(pass(), (Numbers{1, 2}));
    ack(2, 2);
    ask(1, 1);
    EXPECT_EQ(pass(), (Numbers{2}));
}

TEST_F(Publisher, GoesOnWhereTheNumbersWrap) {
    for (const std::uint32_t last : {0x7FFFFFFFu, UINT32_MAX}) {
        end_point.drop_subscribers();
        flow.clear(static_cast<int>(last - 2));
        write(6);
        ask(1, last + 2);
        EXPECT_EQ(pass(), (Numbers{last + 3, last + 4}));
        ask(2, last - 1);
        EXPECT_EQ(end_point.get_port_count(), 1u);
        end_point.set_abandon_seq_num(last + 1);
        EXPECT_EQ(pass(), (Numbers{last, last + 2}));
        ack(2, last + 2);
        ask(2, last - 2);
        ask(1, last + 5);
        EXPECT_EQ(pass(), (Numbers{last + 3, last + 4}));
    }
}

TEST_F(Publisher, PackagesThatLeftByAnotherWayArePassedOverOnce) {
    ask(1, 0);
    end_point.set_abandon_seq_num(2);
    end_point.set_abandon_seq_num(3);
    write(2);
    EXPECT_EQ(pass(), (Numbers{1}));
    write(2);
    EXPECT_EQ(pass(), (Numbers{4}));
    ask(1, 1);
    EXPECT_EQ(pass(), (Numbers{2, 3}));
}

}  // namespace
}  // namespace KeloBase
