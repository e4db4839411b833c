#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>

#include "front/group.h"
#include "multicast_n/umulticastrecvhandler.h"
#include "support/eventually.h"
#include "support/ownnetwork.h"
#include "support/wholepass.h"

namespace KeloBase {
namespace {

using front::LOOPBACK;
using News = std::vector<std::string>;

// No test waits that long, so only `pass` makes a group silent.
constexpr Micros ALIVE_TIMEOUT = 3600 * SECOND;

class Receiving : public testing::Test, public UMULTICAST::MulticastCallBack {
protected:
    Receiving() {
        Clock::advance(0);
        reactor.create();
        group.heartbeats(false);
    }

    void on_join_mcast_goup() override { hear("join"); }
    void on_exit_mcast_group(const int& reason) override { hear("exit " + std::to_string(reason)); }
    void on_mcast_message(int length, char* data) override { hear({data, static_cast<std::size_t>(length)}); }

    void hear(const std::string& what) {
        heard.push_back(what);
        if (what == stop_at) handler.stop();
    }

    /// Returns when the timers have run. `first` runs while the reactor is held up.
    void pass(
        Micros time, const std::function<void()>& first = [] {}) {
        reactor.call([&] {
            first();
            Clock::advance(time);
        });
        whole_pass(reactor);
    }

    void start(const char* source = nullptr) {
        handler.register_address(group.host().c_str(), group.port(), source, LOOPBACK);
        handler.start();
        pass(SECOND);
    }

    /// All that was heard since the last call, once it is so much.
    News news(std::size_t count) {
        News taken;
        EXPECT_TRUE(eventually([&] {
            reactor.call([&] {
                if (heard.size() >= count) taken = std::exchange(heard, {});
            });
            return taken.size() >= count;
        }));
        return taken;
    }

    [[maybe_unused]] const bool alone = enter_own_network();
    front::Group group;
    News heard;
    std::string stop_at;
    ChannelReactor reactor{nullptr, 150};
    UMulticastRecvHandler handler{&reactor, this, ALIVE_TIMEOUT};
};

TEST_F(Receiving, DeliversEveryDatagramWholeButThoseOfTwoBytes) {
    start();
    group.send("hb");
    EXPECT_EQ(news(1), News{"join"});

    const std::string longest = front::junk(65507);
    for (const std::string& each : News{"1", "", "22", "333", longest, "last"}) group.send(each);
    EXPECT_EQ(news(4), (News{"1", "333", longest, "last"}));
}

TEST_F(Receiving, WhatWaitsComesInOrderHoweverMuchItIs) {
    start(LOOPBACK);
    group.send_heartbeat();
    news(1);
    for (std::size_t count = 1; count <= 70; ++count) {
        News expected;
        reactor.call([&] {
            for (std::size_t i = 0; i < count; ++i) {
                if (i % 7 == 3) {
                    group.send_from("127.0.0.2", 0, "noise");
                } else {
                    group.send(expected.emplace_back(front::junk(i == 1 || i == 2 ? 30'000 : 3 + i, unsigned(i))));
                }
            }
        });
        ASSERT_EQ(news(expected.size()), expected) << count;
    }
}

TEST_F(Receiving, ABurstFindsAsMuchRoomAsTheSystemGrants) {
    const std::string snapshot = front::junk(498);
    const News burst(front::Group::room_for(snapshot), snapshot);
    start();
    group.send_heartbeat();
    news(1);
    reactor.call([&] { group.send_burst(burst); });
    EXPECT_EQ(news(burst.size()).size(), burst.size());
}

TEST_F(Receiving, LeavesASilentGroupOnceAndJoinsAgain) {
    start();
    group.send("one");
    EXPECT_EQ(news(2), (News{"join", "one"}));

    pass(ALIVE_TIMEOUT - 100 * SECOND);
    EXPECT_EQ(news(0), News{});
    pass(100 * SECOND);
    EXPECT_EQ(news(1), News{"exit -1"});

    for (const Micros time : {SECOND, ALIVE_TIMEOUT, SECOND}) pass(time);  // joined, left unheard, joined
    group.send("two");
    EXPECT_EQ(news(2), (News{"join", "two"}));
}

TEST_F(Receiving, StrangersAreNeitherHeardNorASignOfLife) {
    start(LOOPBACK);
    const auto strangers = [&] {
        group.send_from("127.0.0.2", group.port(), "address");
        group.send_from(LOOPBACK, 0, "port");
    };
    strangers();
    group.send("ours");
    EXPECT_EQ(news(2), (News{"join", "ours"}));

    pass(ALIVE_TIMEOUT, strangers);
    EXPECT_EQ(news(1), News{"exit -1"});
}

TEST_F(Receiving, AThreadThatWasHeldUpReadsWhatWaitsBeforeItJudges) {
    start(LOOPBACK);
    group.send_heartbeat();
    EXPECT_EQ(news(1), News{"join"});

    const front::Socket witness = group.listen();
    pass(ALIVE_TIMEOUT, [&] {
        for (int count = 0; count < 150; ++count) group.send_from("127.0.0.2", 0, "noise");
        group.send_heartbeat();
        char buffer[8];
        while (recv(witness.fd(), buffer, sizeof buffer, 0) > MULTICAST_HEARTBEAT_LENGTH) continue;
    });
    group.send("alive");
    EXPECT_EQ(news(1), News{"alive"});
}

TEST_F(Receiving, TheWallClockMakesNoSilence) {
    start();
    group.send_heartbeat();
    for (const Micros jump : {-2 * ALIVE_TIMEOUT, 4 * ALIVE_TIMEOUT, -2 * ALIVE_TIMEOUT}) {
        Clock::shift_wall(jump);
        pass(SECOND);
    }
    EXPECT_EQ(news(1), News{"join"});
}

TEST_F(Receiving, AnAddressThatMakesNoSenseFailsEverySecondUntilThereIsABetterOne) {
    handler.start();
    for (const char* host : {"", "nowhere", "127.0.0.1"}) {
        handler.register_address(host, group.port(), "", LOOPBACK);
        pass(SECOND);
    }
    start("nobody");
    start();
    group.send("one");
    EXPECT_EQ(news(2), (News{"join", "one"}));
}

TEST_F(Receiving, NothingIsHeardAfterAStopInsideACallback) {
    for (const News& expected : {News{"join"}, News{"join", "one"}, News{"join", "one", "two"}}) {
        reactor.call([&] { stop_at = expected.back(); });
        start();
        reactor.call([&] {
            for (const char* each : {"one", "two", "three"}) group.send(each);
        });
        EXPECT_EQ(news(expected.size()), expected);
        pass(ALIVE_TIMEOUT);
        group.send("four");
        pass(SECOND);
        EXPECT_EQ(news(0), News{});
    }
}

}  // namespace
}  // namespace KeloBase
