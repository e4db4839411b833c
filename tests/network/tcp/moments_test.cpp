// Closing, switching and deleting a session at every moment of its life.

#include "network/tcp/client.h"

namespace tcptest {
namespace {

enum class Action { CLOSE, SWITCH, DELETE };

struct Scene {
    QuietServer server, next_server;
    Client client;
    std::function<void()> act;  // for the reactor's thread

    void act_now() { client.reactor.call(act); }
    void open() { client.open(server.port()); }
    void connect() { client.connect(server); }
};

struct Moment {
    const char* name;
    bool connected;
    void (*play)(Scene&);  // leads up to the moment and has `act` called there
};

const Moment MOMENTS[] = {
    {"before_open", false, [](Scene& s) { s.act_now(); }},
    {"right_after_open", false,
     [](Scene& s) {
         s.client.reactor.call([&] {
             s.open();
             s.act();
         });
     }},
    {"during_a_connect", false,
     [](Scene& s) {
         s.server.door(Door::STALL);
         s.open();
         s.client.settle();
         s.act_now();
     }},
    {"between_two_connects", false,
     [](Scene& s) {
         s.server.door(Door::REFUSE);
         s.open();
         s.client.settle();
         s.act_now();
     }},
    {"told_of_a_refusal", false,
     [](Scene& s) {
         s.server.door(Door::REFUSE);
         s.client.on_next("wrong", s.act);
         s.open();
         s.client.pass(SECOND);
     }},
    {"told_of_a_bad_address", false,
     [](Scene& s) {
         s.client.on_next("wrong", s.act);
         s.client.open(0);
         s.client.pass(SECOND);
     }},
    {"told_of_an_unanswered_connect", false,
     [](Scene& s) {
         s.server.door(Door::STALL);
         s.client.on_next("wrong", s.act);
         s.open();
         for (int i = 0; i < 3; ++i) s.client.pass(500 * MILLISECOND);
     }},
    {"told_of_the_connection", true,
     [](Scene& s) {
         s.client.on_next("up", s.act);
         s.open();
     }},
    {"with_an_answer_half_received", true,
     [](Scene& s) {
         s.connect();
         s.server.send(package(PRIVATE, 1, body(9)).substr(0, 17));
         s.client.settle();
         s.act_now();
     }},
    {"with_an_answer_unread_and_a_request_unsent", true,
     [](Scene& s) {
         s.connect();
         s.client.reactor.call([&] {
             s.server.publish(DIALOG, body(9));
             s.client.send(body(9));
             s.act();
         });
     }},
    {"with_a_full_socket", true,
     [](Scene& s) {
         s.connect();
         s.server.deafen(true);
         s.client.fill_socket();
         s.act_now();
         s.server.deafen(false);
     }},
    {"told_of_the_end", false,
     [](Scene& s) {
         s.connect();
         s.client.on_next("down -15", s.act);
         s.server.cut();
     }},
    {"told_of_an_offence", false,
     [](Scene& s) {
         s.connect();
         s.client.on_next("down -8", s.act);
         s.server.send(header(0, 0, 1) + package(DIALOG, 1, body(9)));
     }},
    {"told_of_a_failed_send", false,
     [](Scene& s) {
         s.connect();
         s.client.on_next("down", s.act);
         s.client.reactor.call([&] {
             s.server.reset();
             s.client.send(body(9));
         });
     }},
    {"told_of_silence", false,
     [](Scene& s) {
         s.connect();
         s.client.on_next("down -12", s.act);
         s.client.pass(11 * SECOND);
     }},
    {"told_of_its_own_close", false,
     [](Scene& s) {
         s.connect();
         s.client.on_next("down 0", s.act);
         s.client.close();
     }},
};

class Moments : public testing::TestWithParam<Moment> {};

TEST_P(Moments, AreAllGoodForClosingSwitchingAndDeleting) {
    for (const Action action : {Action::CLOSE, Action::SWITCH, Action::DELETE}) {
        SCOPED_TRACE(static_cast<int>(action));
        std::atomic<bool> acted{false};
        Events expected;
        Scene scene;
        Client& client = scene.client;
        scene.act = [&] {
            expected = client.events();
            if (action == Action::DELETE) client.session.reset();
            if (action != Action::DELETE) client.close();
            if (action == Action::SWITCH) client.open(scene.next_server.port());
            acted = true;
        };
        GetParam().play(scene);
        ASSERT_TRUE(eventually([&] { return acted.load(); }));
        if (GetParam().connected) expected.push_back("down 0");

        // Whatever is left of the old connection would now find a server, and a timer its time.
        scene.server.door(Door::OPEN);
        for (int i = 0; i < 3; ++i) client.pass(action == Action::SWITCH ? SECOND : 11 * SECOND);
        EXPECT_TRUE(scene.server.wait_closed());

        if (action == Action::SWITCH) {
            expected.push_back("up");
            Server& server = scene.next_server;
            client.send(body(1));
            ASSERT_TRUE(server.wait_data(1));
            EXPECT_TRUE(are_in_order(server.data(), {body(1)}));
            server.publish(DIALOG, body(2));
            server.publish(PRIVATE, body(3));
            EXPECT_EQ(Client::read(client.answer_reader, 1), Packages{package(DIALOG, 1, body(2))});
            EXPECT_EQ(Client::read(client.return_reader, 1), Packages{package(PRIVATE, 1, body(3))});
        }
        EXPECT_EQ(client.events(), expected);
    }
}

INSTANTIATE_TEST_SUITE_P(, Moments, testing::ValuesIn(MOMENTS), [](const auto& row) { return row.param.name; });

TEST(Deleting, FromAnotherThreadAtAnyTimeEndsEveryConnectionThatWasTold) {
    QuietServer server;
    server.record(false);
    server.on_package([&](const Package& each) {
        if (!each.is_data()) return;
        server.publish(DIALOG, each.body);
        if (each.connection % 3 == 0) server.cut_after(11);
    });
    Client client;
    for (int round = 0; round < 400; ++round) {
        client.open(server.port());
        client.send(body(round));
        const Micros until = Clock::monotonic() + round;
        while (Clock::monotonic() < until) continue;
        client.session.reset();
        client.make_session();
    }
    EXPECT_TRUE(server.wait_closed());

    const Events events = client.events();
    ASSERT_TRUE(!events.empty() && events.size() % 2 == 0);
    for (std::size_t i = 0; i < events.size(); ++i) ASSERT_TRUE(events[i].starts_with(i % 2 ? "down" : "up")) << i;
}

TEST(Deleting, WhileTheReactorEndsOrAfterIt) {
    QuietServer server;
    for (int round = 0; round < 60; ++round) {
        Client client;
        if (round % 3 == 0) client.connect(server);
        if (round % 3 != 0) client.open(server.port());
        client.reactor.stop();
        if (round % 2) client.reactor.join();
        client.session.reset();

        const Events events = client.events();
        EXPECT_TRUE((events.empty() && round % 3 != 0) || events == (Events{"up", "down 0"}));
        ASSERT_TRUE(server.wait_accepted(round + 1) && server.wait_closed());
    }
}

TEST(Deleting, ANeighbourWhoseEndWaitsInTheSamePass) {
    QuietServer servers[2];
    Client client;
    std::unique_ptr<KeloBase::TcpVazuClientSession> sessions[2];
    for (int i = 0; i < 2; ++i) {
        sessions[i] = std::make_unique<KeloBase::TcpVazuClientSession>(&client.reactor, &client);
        client.reactor.call([&] { sessions[i]->open(LOOPBACK, servers[i].port()); });
        ASSERT_TRUE(servers[i].wait_accepted());
    }
    ASSERT_EQ(client.events(2), (Events{"up", "up"}));

    client.on_next("down", [&] {
        for (auto& session : sessions) session.reset();
    });
    client.reactor.call([&] {
        for (Server& server : servers) server.cut();
    });
    EXPECT_EQ(client.events(4), (Events{"up", "up", "down -15", "down 0"}));
}

}  // namespace
}  // namespace tcptest
