#include <algorithm>
#include <atomic>
#include <thread>

#include "network/tcp/client.h"
#include "support/asleep.h"
#include "support/ownnetwork.h"

namespace tcptest {
namespace {

Packages send_some(Client& client, int count) {
    Packages sent;
    for (int i = 0; i < count; ++i) client.send(sent.emplace_back(body(i, static_cast<std::size_t>(i))));
    return sent;
}

TEST(Sending, WaitsForTheServersRequestAndBeginsWhereItAsks) {
    QuietServer server;
    server.ask_on_accept(false);
    Client client;
    const Packages sent = send_some(client, 5);
    client.connect(server);

    for (const std::uint32_t beyond : {6u, 0x80000000u, UINT32_MAX}) server.ask(DIALOG, beyond);
    server.ask(PUBLIC, 0);
    server.publish(DIALOG, body(1));
    ASSERT_EQ(Client::read(client.answer_reader, 1).size(), 1u);
    client.settle();

    server.ask(DIALOG, 3);
    ASSERT_TRUE(server.wait_data(2));
    EXPECT_TRUE(are_in_order(server.data(), {sent[3], sent[4]}, 4));
}

TEST(Sending, ARequestForWhatWasGivenUpIsIgnored) {
    QuietServer server;
    Client client;
    client.connect(server);
    Packages sent;
    for (int i = 0; i < 100; ++i) client.send(sent.emplace_back(body(i, 4000)));
    ASSERT_TRUE(server.wait_data(sent.size()));

    server.ask(DIALOG, 0);
    server.publish(DIALOG, body(1));
    ASSERT_EQ(Client::read(client.answer_reader, 1).size(), 1u);
    client.send(sent.emplace_back(body(100)));
    ASSERT_TRUE(server.wait_data(sent.size()));
    EXPECT_TRUE(are_in_order(server.data(), sent));
}

// Pauses around the length of the spin window let writer and reactor meet at every point of its falling asleep.
TEST(Sending, TheWriterSendsWhileTheReactorSleepsAndTheyNeverGetInEachOthersWay) {
    struct Counter final : KeloBase::FlowReadCallback {
        void on_read(int, std::span<const char>) override { ++(std::this_thread::get_id() == writer ? own : others); }
        const std::thread::id writer = std::this_thread::get_id();
        std::atomic<int> own{0}, others{0};
    } taken;
    QuietServer server;
    Client client({.on_sent = &taken});
    client.connect(server);

    Packages sent;
    ASSERT_TRUE(eventually([&] {
        for (int pause = 0; pause < 300; ++pause) {
            for (const Micros end = Clock::monotonic() + pause; Clock::monotonic() < end;) continue;
            if (pause % 7 == 0) server.publish(PRIVATE, body(pause));
            client.send(sent.emplace_back(body(static_cast<int>(sent.size()))));
        }
        return taken.own >= 100 && taken.others >= 100;
    }));
    ASSERT_TRUE(server.wait_data(sent.size()));
    EXPECT_TRUE(are_in_order(server.data(), sent));
}

TEST(Sending, HeartbeatsOnlyWhenThereWasNothingElse) {
    QuietServer server;
    Client client;
    client.connect(server);
    const auto heartbeats = [&] { return std::ranges::count_if(server.received(), &Package::is_heartbeat); };

    const Micros start = Clock::monotonic();
    for (std::size_t i = 1; i <= 30; ++i) {
        client.send(body(1));
        ASSERT_TRUE(server.wait_data(i));
        client.pass(100 * MILLISECOND);
    }
    const Micros real_time = Clock::monotonic() - start - 3 * SECOND;
    const auto before = heartbeats();
    EXPECT_LE(before, real_time / (900 * MILLISECOND));

    for (int i = 0; i < 3; ++i) client.pass(SECOND);
    client.close();
    ASSERT_TRUE(server.wait_closed());
    EXPECT_GE(heartbeats(), before + 3);
}

TEST(Scrambling, CoversEveryPackageAndLeavesTheFlowInTheClear) {
    QuietServer server;
    Client client;
    KeloBase::VazuFlowReader stored(&client.requests);
    client.session->get_channel()->set_encrypt(true);
    client.connect(server);
    client.pass(SECOND);
    const Packages sent = send_some(client, 9);

    ASSERT_TRUE(server.wait_data(sent.size()));
    EXPECT_TRUE(are_in_order(server.data(), sent));
    const std::vector<Package> all = server.received();
    EXPECT_TRUE(std::ranges::any_of(all, &Package::is_heartbeat));
    EXPECT_TRUE(std::ranges::all_of(all, &Package::scrambled));
    EXPECT_EQ(Client::read(stored, 9).back(), package(DIALOG, 9, sent.back()));
}

/// The client's socket is full, and has taken a part of a package.
class FullSocket : public testing::TestWithParam<bool> {
protected:
    void SetUp() override {
        client.session->get_channel()->set_encrypt(GetParam());
        client.connect(server);
        server.deafen(true);
        sent = client.fill_socket();
    }

    /// Returns when the client has read all that the server has sent.
    void round_trip() {
        server.publish(DIALOG, body(1));
        ASSERT_EQ(Client::read(client.answer_reader, 1).size(), 1u);
        client.settle();
    }

    void drain() {
        server.deafen(false);
        ASSERT_TRUE(eventually([&] { return !client.has_unsent() && client.unacknowledged() == 0; }));
        client.close();
        ASSERT_TRUE(server.wait_closed());
        EXPECT_EQ(client.events(), (Events{"up", "down 0"}));
    }

    QuietServer server;
    KeloBase::VazuFlow other{PUBLIC};
    Client client{{.recycle_requests = false}};
    Packages sent;
};

TEST_P(FullSocket, HoldsNothingUpAndLosesNothing) {
    round_trip();
    client.session->subscribe(&other);  // must not get into the middle of a package
    client.pass(SECOND);
    drain();
    EXPECT_TRUE(are_in_order(server.data(), sent));
    EXPECT_TRUE(std::ranges::any_of(server.received(), [](const Package& each) { return each.flow == PUBLIC; }));
}

// A reactor with real-time priority would otherwise keep the writers from its processor.
TEST_P(FullSocket, LetsTheReactorSleepUntilThereIsRoom) {
    for (int i = 0; i < 2000; ++i) client.send(sent.emplace_back(body(i, 4001)));  // whatever room the system finds
    pid_t thread = 0;
    client.reactor.call([&] { thread = gettid(); });
    int naps = 0;
    EXPECT_TRUE(eventually([&] { return (naps = is_asleep(thread) ? naps + 1 : 0) == 20; }));
    server.deafen(false);
    EXPECT_TRUE(server.wait_data(sent.size()));
}

TEST_P(FullSocket, ScramblingByThePeerBeginsWithAWholePackage) {
    server.scramble(true);
    round_trip();
    client.send(sent.emplace_back(body(1)));  // the system may have found room for all the others meanwhile
    drain();
    const std::vector<Package> data = server.data();
    ASSERT_TRUE(are_in_order(data, sent));
    EXPECT_EQ(data.front().scrambled, GetParam());
    EXPECT_TRUE(data.back().scrambled);
    EXPECT_TRUE(std::ranges::is_sorted(data, {}, &Package::scrambled));
}

TEST_P(FullSocket, ASecondRequestFinishesThePackageAndGoesBack) {
    server.ask(DIALOG, 2);
    round_trip();
    drain();

    const std::vector<Package> data = server.data();
    const std::ptrdiff_t before = std::ssize(data) - (std::ssize(sent) - 2);
    ASSERT_GT(before, 2);
    ASSERT_LE(before, std::ssize(sent));
    EXPECT_TRUE(are_in_order({data.begin(), data.begin() + before}, {sent.begin(), sent.begin() + before}));
    EXPECT_TRUE(are_in_order({data.begin() + before, data.end()}, {sent.begin() + 2, sent.end()}, 3));
}

TEST_P(FullSocket, NothingOfItReachesTheNextConnection) {
    client.session->subscribe(&other);
    client.settle();
    server.reset();
    ASSERT_EQ(client.events(2).at(1).substr(0, 6), "down -");
    server.deafen(false);
    client.send(body(1));
    client.reconnect(server, 2);
    ASSERT_TRUE(server.wait_data(1));

    EXPECT_TRUE(are_in_order(server.data(), {body(1)}));
    EXPECT_EQ(std::ranges::count_if(server.received(2), &Package::is_subscribe_request), 3);
}

TEST_P(FullSocket, WhatTheServersSystemHasNotTakenIsDroppedAtAClose) {
    client.close();
    server.deafen(false);
    ASSERT_TRUE(server.wait_closed());
    EXPECT_LT(server.data().size(), sent.size());
}

INSTANTIATE_TEST_SUITE_P(, FullSocket, testing::Bool(),
                         [](const auto& row) { return row.param ? "scrambled" : "clear"; });

// The kernel ends a killed program's connections as was said beforehand.
TEST(Outage, WhatTheServersSystemHasNotTakenDiesWithTheProgram) {
    if (!enter_own_network()) GTEST_SKIP() << "the system allows no network of its own";
    QuietServer server;
    Client client;
    client.connect(server);
    const auto ends_by_reset = [&] {
        linger end{};
        socklen_t size = sizeof end;
        client.pass(SECOND / 2);
        return client.session->get_channel()->get_socket()->get_option(SOL_SOCKET, SO_LINGER, &end, &size) &&
               end.l_onoff;
    };
    for (const bool outage : {false, true, false}) {
        switch_interface("lo", !outage);
        client.send(body(1));
        if (outage) {
            for (int i = 0; i < 10; ++i) EXPECT_TRUE(ends_by_reset());
        } else {
            EXPECT_TRUE(eventually([&] { return !ends_by_reset(); })) << "a slow server can still read it all";
        }
    }
    EXPECT_TRUE(server.wait_data(3));
}

}  // namespace
}  // namespace tcptest
