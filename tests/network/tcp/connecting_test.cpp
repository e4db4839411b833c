#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "network/tcp/client.h"

namespace tcptest {
namespace {

// ---- Failed connects

TEST(Connecting, EveryFailureButTheFirstIsToldOnceASecondUntilTheServerIsThere) {
    QuietServer server;
    server.door(Door::REFUSE);
    Client client;
    const Micros start = Clock::monotonic();
    client.open(server.port());
    for (std::size_t failures = 1; failures <= 3; ++failures) {
        client.pass(SECOND);
        ASSERT_EQ(client.events(failures).at(failures - 1), "wrong");
        EXPECT_GE(client.time_of_event(failures - 1) - start, static_cast<Micros>(failures) * SECOND);
    }

    server.door(Door::OPEN);
    client.reconnect(server, 1);
    const Events events = client.events();
    EXPECT_EQ(events.back(), "up");
    for (int i = 0; i < 3; ++i) client.pass(SECOND);
    EXPECT_EQ(client.events(), events);
    EXPECT_EQ(server.accepted(), 1);
}

TEST(Connecting, WhatIsNoAddressFailsAndReachesNobody) {
    QuietServer server;
    const std::string long_host(200, '1');
    const std::pair<const char*, int> addresses[] = {{LOOPBACK, server.port() + 65536},
                                                     {LOOPBACK, server.port() - 65536},
                                                     {LOOPBACK, 0},
                                                     {"", server.port()},
                                                     {nullptr, server.port()},
                                                     {"localhost", server.port()},
                                                     {long_host.c_str(), server.port()}};
    for (const auto& [host, port] : addresses) {
        Client client;
        client.open(port, host);
        client.pass(SECOND);
        EXPECT_EQ(client.events().at(0), "wrong") << (host ? host : "null") << ":" << port;
    }
    EXPECT_EQ(server.accepted(), 0);
}

TEST(Connecting, WithoutAFreeDescriptorItFailsAndLaterSucceeds) {
    QuietServer server;
    Client client;
    client.pass(0);
    client.reactor.call([&] {
        client.session->open("", 0);  // a sanitizer needs descriptors when it first meets a type
        client.session->close(0);
        rlimit before;
        getrlimit(RLIMIT_NOFILE, &before);
        const rlimit none{0, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        client.session->open(LOOPBACK, server.port());
        setrlimit(RLIMIT_NOFILE, &before);
        EXPECT_FALSE(client.session->get_channel()->is_valid());
    });
    client.reconnect(server, 1);
    EXPECT_EQ(client.events(), Events{"up"});
}

TEST(Connecting, AnUnansweredConnectHoldsNobodyUpAndEndsAfterHalfASecond) {
    QuietServer server, dead;
    dead.door(Door::STALL);
    Client client;
    client.connect(server);
    KeloBase::TcpVazuClientSession other(&client.reactor, &client);
    const auto is_connecting = [&] {
        bool connecting = false;
        client.reactor.call([&] { connecting = other.get_channel()->is_valid(); });
        return connecting;
    };

    const Micros start = Clock::monotonic();
    client.reactor.call([&] {
        other.open(LOOPBACK, dead.port());
        EXPECT_TRUE(other.get_channel()->is_valid() && !other.get_channel()->is_connected());
    });
    client.send(body(1));
    ASSERT_TRUE(server.wait_data(1));
    client.pass(400 * MILLISECOND);
    EXPECT_TRUE(is_connecting() || Clock::monotonic() - start >= 500 * MILLISECOND);
    client.pass(100 * MILLISECOND);
    EXPECT_TRUE(!is_connecting() || Clock::monotonic() - start >= SECOND);

    client.pass(500 * MILLISECOND);
    client.pass(500 * MILLISECOND);
    ASSERT_GE(client.events().size(), 2u);
    EXPECT_EQ(client.events()[1], "wrong");
    EXPECT_GE(client.time_of_event(1) - start, 1500 * MILLISECOND);
}

TEST(Connecting, WorksWithAClosedStandardInput) {
    const int input = dup(STDIN_FILENO);
    {
        QuietServer server;
        Client client;
        close(STDIN_FILENO);  // only now, so that it is the socket that gets the 0
        client.reactor.call([&] {
            client.open(server.port());
            EXPECT_GT(client.session->get_channel()->get_fd(), 0);
        });
        client.send(body(1));
        EXPECT_TRUE(server.wait_data(1));
        server.publish(DIALOG, body(2));
        EXPECT_EQ(Client::read(client.answer_reader, 1).size(), 1u);
        client.close();
        EXPECT_TRUE(server.wait_closed());
    }
    dup2(input, STDIN_FILENO);
    close(input);
}

// ---- Reconnecting

TEST(Reconnecting, TheDialogStartsAnewAndOtherFlowsGoOnWhereverTheConnectionBreaks) {
    QuietServer server;
    Client client;
    client.connect(server);
    const std::size_t size = package(DIALOG, 1, body(0)).size();
    std::uint32_t returns = 0;

    for (std::size_t cut = 0; cut <= 3 * size; ++cut) {
        SCOPED_TRACE(cut);
        const int connection = server.accepted(), mark = static_cast<int>(cut);
        client.send(body(mark));
        ASSERT_TRUE(server.wait_data(cut + 1));
        ASSERT_TRUE(are_in_order(server.data(connection), {body(mark)}));

        server.together([&] {
            server.cut_after(cut);
            for (const int flow : {PRIVATE, DIALOG, PRIVATE}) server.publish(flow, body(mark));
        });
        ASSERT_EQ(client.events(2 * cut + 2).at(2 * cut + 1), "down -15");
        client.reconnect(server, connection + 1);

        EXPECT_EQ(server.subscription(DIALOG), 0u);
        EXPECT_EQ(server.subscription(PRIVATE), returns + (cut >= size) + (cut >= 3 * size));
        ASSERT_EQ(Client::read(client.return_reader, 2),
                  (Packages{package(PRIVATE, returns + 1, body(mark)), package(PRIVATE, returns + 2, body(mark))}));
        returns += 2;
        if (cut >= 2 * size) {
            ASSERT_EQ(Client::read(client.answer_reader, 1), Packages{package(DIALOG, 1, body(mark))});
        }
        ASSERT_EQ(client.answer_reader.backlog() + client.return_reader.backlog(), 0u);
    }
}

TEST(Reconnecting, UnsentRequestsAreDroppedButThoseFromTheNewsOnAreKept) {
    QuietServer server;
    server.ask_on_accept(false);
    Client client;
    client.connect(server);
    client.send(body(1));
    client.on_next("down", [&] {
        client.send(body(2));
        client.on_next("up", [&] { client.send(body(3)); });
    });
    server.ask_on_accept(true);
    server.cut();
    ASSERT_EQ(client.events(2).at(1), "down -15");
    client.reconnect(server, 2);
    ASSERT_TRUE(server.wait_data(2));
    EXPECT_TRUE(are_in_order(server.data(), {body(2), body(3)}));
}

TEST(Reconnecting, AServerThatClosesAtOnceIsTriedOnceASecond) {
    QuietServer server;
    server.door(Door::ACCEPT_AND_CLOSE);
    Client client;
    const Micros start = Clock::monotonic();
    client.open(server.port());
    for (std::size_t round = 1; round <= 3; ++round) {
        const Events events = client.events(2 * round);
        EXPECT_EQ(events.at(2 * round - 2), "up");
        EXPECT_EQ(events.at(2 * round - 1), "down -15");
        client.pass(SECOND);
    }
    const int accepted = server.accepted();
    EXPECT_LE(accepted, 1 + (Clock::monotonic() - start) / SECOND);
}

TEST(Reconnecting, AThreadThatSendsAllTheWhileGetsNothingDoubledMisnumberedOrTorn) {
    QuietServer server;
    Client client;
    client.connect(server);
    std::atomic<int> allowed{0};
    std::jthread writer([&](std::stop_token stop) {
        for (int count = 0; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(10))) {
            while (count < allowed) client.send(root(1, leaf(1, bytes_of(++count) + zeros(200))));
        }
    });
    // Each package that arrives allows another, so the writer is busy but never far ahead.
    server.on_package([&](const Package& each) {
        allowed += each.is_subscribe_request() ? 200 : 1;
        if (each.is_data() && each.number == 100 + 7u * static_cast<unsigned>(each.connection)) server.reset();
    });
    allowed += 200;
    for (int connection = 1; connection <= 40; ++connection) {
        ASSERT_GE(client.events(2u * static_cast<unsigned>(connection)).size(), 2u * static_cast<unsigned>(connection));
        client.pass(SECOND);
    }
    server.on_package(nullptr);

    int last = 0;
    Package before;
    for (const Package& each : server.data()) {
        const bool goes_on = each.connection == before.connection;
        ASSERT_EQ(each.number, goes_on ? before.number + 1 : 1);
        const int count = get<int>(each.leaf());
        ASSERT_TRUE(goes_on ? count == last + 1 : count > last) << count << " after " << last;
        ASSERT_EQ(each.body, root(1, leaf(1, bytes_of(count) + zeros(200))));
        last = count;
        before = each;
    }
    EXPECT_GE(before.connection, 40);
}

// ---- Time

TEST(Silence, ClosesAfterTenToTwentySecondsUnlessSomethingComes) {
    QuietServer server;
    Client client;
    client.connect(server);
    Micros last_sign = 0;
    for (int i = 0; i < 12; ++i) {
        client.pass(3 * SECOND);
        last_sign = Clock::monotonic();
        server.send_heartbeat();
        ASSERT_TRUE(eventually([&] {
            Micros heard = 0;
            client.reactor.call([&] { heard = client.session->get_channel()->get_last_recv_time(); });
            return heard >= last_sign;
        }));
    }
    EXPECT_EQ(client.events(), Events{"up"});

    for (int i = 0; i < 21 && client.events().size() < 2; ++i) client.pass(SECOND);
    ASSERT_GE(client.events().size(), 2u);
    EXPECT_EQ(client.events()[1], "down -12");
    EXPECT_GT(client.time_of_event(1) - last_sign, 10 * SECOND);

    // The next connection has its own ten seconds.
    client.reconnect(server, 2);
    for (int i = 0; i < 21 && client.events().size() < 4; ++i) client.pass(SECOND);
    ASSERT_GE(client.events().size(), 4u);
    EXPECT_EQ(client.events()[3], "down -12");
    EXPECT_GE(client.time_of_event(3) - client.time_of_event(2), 10 * SECOND - MILLISECOND);
}

TEST(Silence, IsBorneForEverWhereTheProfileSaysSo) {
    QuietServer server;
    Client client({.profile = {.receive_timeout = false}});
    client.connect(server);
    for (int i = 0; i < 10; ++i) client.pass(600 * SECOND);
    client.send(body(1));
    EXPECT_TRUE(server.wait_data(1));
    EXPECT_EQ(client.events(), Events{"up"});
    EXPECT_TRUE(std::ranges::any_of(server.received(), &Package::is_heartbeat));
}

TEST(Silence, IsNotWhatAReactorFindsAfterItWasHeldUpItself) {
    QuietServer server, other_server;
    Client client;
    client.connect(server);
    KeloBase::TcpVazuClientSession other(&client.reactor, &client);
    client.reactor.call([&] { other.open(LOOPBACK, other_server.port()); });
    ASSERT_EQ(client.events(2), (Events{"up", "up"}));
    ASSERT_TRUE(other_server.wait_accepted());

    client.on_next("down", [&] {
        other.close(0);
        server.publish(DIALOG, body(1));
        EXPECT_EQ(client.session->get_channel()->get_socket()->recv_avaliable(20000), 1);
        Clock::advance(30 * SECOND);
    });
    other_server.cut();
    ASSERT_GE(client.events(3).size(), 3u);
    client.settle();
    EXPECT_EQ(client.events(), (Events{"up", "up", "down -15"}));
    EXPECT_EQ(client.answer_reader.backlog(), 1u);
}

TEST(WallClock, NeitherCutsAConnectionNorStallsItsTimers) {
    for (const Micros jump : {3600 * SECOND, -3600 * SECOND}) {
        SCOPED_TRACE(jump);
        QuietServer server;
        Client client;
        client.connect(server);
        Clock::shift_wall(jump);
        client.pass(2 * SECOND);
        EXPECT_EQ(client.events(), Events{"up"});
        EXPECT_TRUE(eventually([&] { return std::ranges::any_of(server.received(), &Package::is_heartbeat); }));

        client.pass(10 * SECOND);
        EXPECT_EQ(client.events().at(1), "down -12");
        client.reconnect(server, 2);
        Clock::shift_wall(-jump);
    }
}

}  // namespace
}  // namespace tcptest
