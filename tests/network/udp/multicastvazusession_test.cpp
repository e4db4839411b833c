#include "network/udp/multicastvazusession.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <thread>

#include "front/udppeer.h"
#include "protocol/vazuflowreader.h"
#include "protocol/vazuflowwriter.h"
#include "support/eventually.h"
#include "support/wholepass.h"

namespace KeloBase {
namespace {

using front::Bytes;
using front::DIALOG;
using front::LOOPBACK;
using front::PRIVATE;
using front::UdpControl;
using Ids = std::vector<int>;
using News = std::vector<std::string>;

constexpr std::uint32_t SUBSCRIBER = 0x01020304;

Ids from_one_to(int last) {
    Ids ids;
    for (int id = 1; id <= last; ++id) ids.push_back(id);
    return ids;
}

// The fixture is the upper session. Packages are told apart by their transaction ids.
class UdpSession : public testing::Test, public VazuClientSession {
protected:
    UdpSession() : VazuClientSession(nullptr) {
        Clock::advance(0);
        reactor.create();
        make_session();
    }
    ~UdpSession() override { session.reset(); }

    void on_connected() override { heard.push_back("connected"); }
    void on_wrong_connect() override { heard.push_back("wrong connect"); }
    void on_disconnected(int reason) override {
        heard.push_back(std::to_string(reason));
        if (!session) return;
        EXPECT_FALSE(session->get_channel()->is_valid() || session->get_publish_channel()->is_valid());
        if (deletes_when_told) session.reset();
    }
    VazuChannel* get_channel() override { return nullptr; }

    void make_session() {
        reactor.call([&] {
            session = std::make_unique<MulticastVazuSession>(SUBSCRIBER, &reactor, this);
            session->publish(&requests);
            session->subscribe(&answers);
            heard.clear();
        });
    }

    /// `then` runs before the reactor has seen the channels.
    void open(const std::function<void()>& then = [] {}) {
        reactor.call([&] {
            EXPECT_TRUE(session->open(peer.group().c_str(), peer.port(), peer.port() + 1, "", LOOPBACK));
            then();
        });
    }

    /// Whatever is sent after this is a direct reaction: the peer is passive, and the session's timer is an hour off.
    void open_without_timers(const std::function<void()>& then = [] {}) {
        peer.automatic(false);
        peer.serve_flows(false);
        open([&] {
            Clock::advance(-3600 * SECOND);
            then();
        });
    }

    /// Puts one end of a local pair in place of the sending socket: loopback itself is never full and never fails.
    front::Socket divert_sender() {
        int ends[2];
        front::checked(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK, 0, ends), "socketpair");
        MulticastSocket* socket = session->get_publish_channel()->get_socket();
        socket->open(ends[0]);
        socket->set_option(SOL_SOCKET, SO_SNDBUF, 1);
        return front::Socket(ends[1]);
    }

    void write(int id) {
        writer.alloc_node(static_cast<std::uint16_t>(id));
        writer.commit_node();
    }

    /// All answers so far, once there are `count`.
    Ids read(std::size_t count) {
        EXPECT_TRUE(eventually([&] {
            while (const VazuNode::Header* root = reader.read()) taken.push_back(root->id);
            return taken.size() >= count;
        }));
        return taken;
    }

    Ids sent(std::size_t count) {
        EXPECT_TRUE(peer.wait_data(count));
        Ids ids;
        for (const front::Package& package : peer.data()) ids.push_back(package.id());
        return ids;
    }

    /// How often the peer has got this from the session.
    long times(UdpControl::Kind kind, std::uint32_t count) {
        return std::ranges::count(peer.controls(), UdpControl{kind, DIALOG, count, SUBSCRIBER});
    }

    News news() {
        News copy;
        reactor.call([&] { copy = heard; });
        return copy;
    }

    /// Lets time pass; the timer has seen it when this returns.
    void advance(Micros time) {
        Clock::advance(time);
        whole_pass(reactor);
    }

    front::UdpPeer peer;
    ChannelReactor reactor{nullptr, 0};
    VazuFlow requests{DIALOG, 65536, 65536, nullptr, 0, false};
    VazuFlow answers{DIALOG};
    VazuFlowWriter writer{&requests};
    VazuFlowReader reader{&answers};
    Ids taken;
    News heard;
    bool deletes_when_told = false;
    std::unique_ptr<MulticastVazuSession> session;
};

TEST_F(UdpSession, RequestsAndAnswersArriveOnceAndInOrderThroughLosses) {
    peer.on_package([&](const front::Package& request) {
        if (request.number % 97 == 0) peer.lose(2);
        peer.publish(DIALOG, request.body);
    });
    write(1);
    open();
    for (int id = 2; id <= 1000; ++id) {
        peer.deafen(id % 100 > 95);
        write(id);
        if (id % 100 == 95) sent(static_cast<std::size_t>(id));
        if (id % 100 == 99) std::this_thread::sleep_for(std::chrono::milliseconds(1));  // to be lost
    }
    EXPECT_EQ(sent(1000), from_one_to(1000));
    EXPECT_EQ(read(1000), from_one_to(1000));
    EXPECT_EQ(news(), News{"connected"});
}

TEST_F(UdpSession, ReceivesAcrossTheWrapOfTheNumbers) {
    open_without_timers();
    for (const std::uint32_t last : {0x7FFFFFFFu, UINT32_MAX}) {
        const auto send = [&](int id) {
            peer.send(front::package(DIALOG, last - 1 + static_cast<std::uint32_t>(id), front::root(id)));
        };
        taken.clear();
        reactor.call([&] {
            answers.restart(static_cast<int>(last - 1));
            session->subscribe(&answers);
        });
        for (int id : {1, 3}) send(id);
        ASSERT_TRUE(eventually([&] { return times(UdpControl::SUBSCRIBE, last) == 1; }));
        for (int id : {2, 1, 3, 4}) send(id);
        EXPECT_EQ(read(4), from_one_to(4));
    }
}

TEST_F(UdpSession, AGapIsAskedForAtOnceAndDuplicatesAreDropped) {
    open_without_timers();
    const auto send = [&](std::uint32_t number) {
        peer.send(front::package(DIALOG, number, front::root(static_cast<int>(number))));
    };
    send(1);
    read(1);
    send(4);
    ASSERT_TRUE(eventually([&] { return times(UdpControl::SUBSCRIBE, 1) == 1; }));
    for (std::uint32_t number : {1u, 2u, 2u, 3u, 1u, 4u}) send(number);
    EXPECT_EQ(read(4), from_one_to(4));
}

TEST_F(UdpSession, TheTimerRecoversALostLastPackageAndAcknowledges) {
    peer.automatic(false);
    open();
    ASSERT_TRUE(peer.wait_subscribed(DIALOG));
    peer.lose(1);
    peer.publish(DIALOG, front::root(1));
    advance(SECOND / 2);
    EXPECT_EQ(read(1), Ids{1});
    advance(SECOND);
    EXPECT_TRUE(eventually([&] { return times(UdpControl::ACK, 1) > 0; }));
}

TEST_F(UdpSession, SubscribingAgainAsksAtOnceForTheNewCount) {
    open_without_timers();
    ASSERT_TRUE(peer.wait_subscribed(DIALOG));
    reactor.call([&] {
        answers.clear(41);
        session->subscribe(&answers);
    });
    ASSERT_TRUE(eventually([&] { return peer.controls().size() == 4; }));
    EXPECT_EQ(peer.controls()[2], (UdpControl{UdpControl::ACK, DIALOG, 41, SUBSCRIBER}));
    EXPECT_EQ(peer.controls()[3], (UdpControl{UdpControl::SUBSCRIBE, DIALOG, 41, SUBSCRIBER}));
    peer.send(front::package(DIALOG, 42, front::root(42)));
    EXPECT_EQ(read(1), Ids{42});
}

TEST_F(UdpSession, WhatIsNoSoundDatagramIsDroppedAndClosesNothing) {
    using front::package;
    using front::root;
    const Bytes good = package(DIALOG, 1, root(9, front::leaf(1, "abcd")));
    const auto with = [&](std::size_t offset, char byte) { return Bytes(good).replace(offset, 1, 1, byte); };
    const Bytes largest = package(DIALOG, 1, root(9, front::leaf(1, front::zeros(4080))));
    const Bytes cases[] = {
        "",
        "x",
        package(DIALOG, 1, "four"),
        UdpControl{UdpControl::Kind{0xFD}, DIALOG, 0}.bytes(),
        good.substr(0, good.size() - 1),
        good + "x",
        largest + "x",
        largest + front::zeros(100),
        package(DIALOG, 1, root(9, front::leaf(1, front::zeros(4081)))),
        with(8, '\x80'),   // the root is a reference
        with(16, '\x80'),  // the leaf is one
        with(20, 5),       // the leaf overruns
        front::scrambled(good),
        package(PRIVATE, 1, root(9)),
        package(DIALOG, 3001, root(9)),
        UdpControl{UdpControl::SUBSCRIBE, PRIVATE, 0}.bytes(),
    };
    write(1);
    open_without_timers();
    for (const Bytes& datagram : cases) peer.send(datagram);
    peer.send(package(DIALOG, 1, root(1, front::leaf(1, front::zeros(4080)))));
    EXPECT_EQ(read(1), Ids{1});

    // Any reaction to them would have left before this one.
    peer.send(package(DIALOG, 3, root(9)));
    ASSERT_TRUE(eventually([&] { return times(UdpControl::SUBSCRIBE, 1) == 1; }));
    EXPECT_EQ(peer.datagrams().size(), 3u);
    EXPECT_EQ(news(), News{"connected"});
}

TEST_F(UdpSession, AStrayDatagramToTheSendingPortIsReadAway) {
    open_without_timers();
    const sockaddr_in to = front::endpoint(LOOPBACK, peer.port() + 1);
    const front::Socket stranger = front::Socket::open(SOCK_DGRAM);
    MulticastSocket* socket = session->get_publish_channel()->get_socket();
    reactor.call([&] {
        sendto(stranger.fd(), "stray", 5, 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
        EXPECT_GT(socket->recv_avaliable(20'000), 0);
    });
    EXPECT_TRUE(eventually([&] { return socket->recv_avaliable(0) == 0; }));
}

TEST_F(UdpSession, EveryCommitWakesTheIdleSender) {
    open_without_timers();
    peer.send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, 0}.bytes());
    for (int id = 1; id <= 300; ++id) {
        write(id);
        ASSERT_TRUE(peer.wait_data(static_cast<std::size_t>(id)));
    }
}

TEST_F(UdpSession, AFullSocketDelaysPackagesAndLosesNone) {
    front::Socket far_end;
    for (int id = 1; id <= 200; ++id) write(id);
    open_without_timers([&] { far_end = divert_sender(); });
    peer.send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, 0}.bytes());

    Ids ids;
    ASSERT_TRUE(eventually([&] {
        char buffer[64];
        const ssize_t size = ::recv(far_end.fd(), buffer, sizeof buffer, 0);
        if (size == 16) ids.push_back(front::parse({buffer, 16}).at(0).id());
        return ids.size() == 200;
    }));
    EXPECT_EQ(ids, from_one_to(200));
}

TEST_F(UdpSession, ARawPackageLeavesAtOnceAndNotAgain) {
    Bytes raw = front::package(DIALOG, 2, front::root(2));
    VazuPackage package;
    package.attach(reinterpret_cast<VazuPackage::Header*>(raw.data()));
    open_without_timers([&] { EXPECT_EQ(session->send_raw(&package), -1); });
    write(1);
    peer.send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, 0}.bytes());
    sent(1);
    reactor.call([&] { EXPECT_EQ(session->send_raw(&package), 0); });
    sent(2);
    write(2);
    write(3);
    EXPECT_EQ(sent(3), from_one_to(3));
    EXPECT_EQ(std::ranges::count(peer.datagrams(), raw), 1);
}

TEST_F(UdpSession, WithoutAFlowPackagesGoToTheCallbackWhichMayClose) {
    struct : VazuSessionCallBack {
        void on_package(VazuPackage::Header* package) override { action(package); }
        std::function<void(VazuPackage::Header*)> action;
    } call_back;
    call_back.action = [&](VazuPackage::Header* package) {
        heard.push_back("package " + std::to_string(package->sequence));
        if (package->sequence == 7) session->close(0);
    };
    open_without_timers([&] {
        session->register_call_back(&call_back);
        session->subscribe(PRIVATE, 5);
        for (std::uint32_t number : {5u, 6u, 6u, 7u, 8u}) peer.send(front::package(PRIVATE, number, front::root(1)));
    });
    ASSERT_TRUE(eventually([&] { return news().size() >= 4; }));
    EXPECT_EQ(news(), (News{"connected", "package 6", "package 7", "0"}));
}

TEST_F(UdpSession, WithNothingSubscribedItSendsHeartbeatsAndNeverGoesDeaf) {
    peer.automatic(false);
    session = std::make_unique<MulticastVazuSession>(SUBSCRIBER, &reactor, this);
    reactor.call([&] { session->publish(&requests); });
    open();
    for (long beats = 1; beats <= 3; ++beats) {
        advance(60 * SECOND);
        ASSERT_TRUE(eventually([&] { return std::ranges::count(peer.datagrams(), front::heartbeat()) >= beats; }));
    }
    EXPECT_EQ(news(), News{"connected"});
    write(1);
    peer.ask();
    EXPECT_EQ(sent(1), Ids{1});
}

TEST_F(UdpSession, SilenceIsCountedInHeartbeatTimesFromTheLastDatagram) {
    peer.automatic(false);
    peer.serve_flows(false);
    session->set_heart_beat_time(100'000);
    session->set_heart_beat_time(1000);  // ignored
    open();
    advance(900 * SECOND);
    peer.send(front::package(DIALOG, 1, front::root(1)));
    read(1);
    advance(900 * SECOND);
    EXPECT_EQ(news(), News{"connected"});
    advance(101 * SECOND);
    EXPECT_EQ(news(), (News{"connected", "-12"}));
}

TEST_F(UdpSession, WhatHasWaitedThroughAPauseIsReadButNoSignOfLife) {
    peer.automatic(false);
    write(1);
    open();
    reactor.call([&] {
        peer.ask();
        peer.send(front::package(DIALOG, 1, front::root(1)));
        for (int i = 0; i < 20; ++i) peer.send(front::heartbeat());  // more than are read at once
        ASSERT_GT(session->get_channel()->get_socket()->recv_avaliable(20'000), 0);
        Clock::advance(11 * SECOND);
    });
    read(1);
    ASSERT_TRUE(eventually([&] { return news().size() > 1; }));
    EXPECT_EQ(news(), (News{"connected", "-12"}));
    EXPECT_TRUE(peer.data().empty()) << "the request could arrive behind its cancel, which goes another way";
}

TEST_F(UdpSession, EveryEndIsToldOnceAndTheNotificationMayDeleteTheSession) {
    const std::pair<int, std::function<void()>> ends[] = {
        {0, [&] { session->close(0); }},
        {-7, [&] { session->get_publish_channel()->close(-7); }},
        {-12, [&] { Clock::advance(10 * SECOND + 1); }},
        {-5, [&] { divert_sender(); }},
        {-15,
         [&] {
             int pipe_ends[2];  // readable, and no socket
             front::checked(pipe(pipe_ends), "pipe");
             ::close(pipe_ends[1]);
             session->get_channel()->get_socket()->open(pipe_ends[0]);
         }},
    };
    peer.automatic(false);
    for (bool deletes : {false, true}) {
        for (const auto& [reason, end] : ends) {
            deletes_when_told = deletes;
            make_session();
            open(end);
            ASSERT_TRUE(eventually([&] { return news().size() > 1; }));
            advance(20 * SECOND);
            reactor.call([&] { session.reset(); });
            EXPECT_EQ(news(), (News{"connected", std::to_string(reason)}));
        }
    }
}

TEST_F(UdpSession, AFailedOpenLeavesNothingOpen) {
    const std::string own = peer.group();
    const char* group = own.c_str();
    const int port = peer.port();
    const struct {
        const char* group;
        int sub_port, pub_port;
        const char *source, *interface;
    } cases[] = {
        {"no group", port, port + 1, "", LOOPBACK}, {"127.0.0.2", port, port + 1, "", LOOPBACK},
        {group, 0, port + 1, "", LOOPBACK},         {group, 65535, 65536, "", LOOPBACK},
        {group, port, port + 1, "who", LOOPBACK},   {group, port, port + 1, "", "nowhere"},
    };
    testing::internal::CaptureStderr();
    reactor.call([&] {
        for (const auto& each : cases) {
            heard.clear();
            EXPECT_FALSE(session->open(each.group, each.sub_port, each.pub_port, each.source, each.interface));
            EXPECT_FALSE(session->get_channel()->is_valid() || session->get_publish_channel()->is_valid());
            session->close(0);
            EXPECT_EQ(heard, News{"wrong connect"});
        }
    });
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "RuntimeError:Bind Local Interface Failed in line 165 of file ../../source/network/multicastsocket\n");
}

TEST_F(UdpSession, AnotherThreadMayDeleteItInTheMidstOfTraffic) {
    peer.on_package([&](const front::Package& request) { peer.publish(DIALOG, request.body); });
    std::jthread customer([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            write(1);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    for (int round = 0; round < 40; ++round) {
        open();
        peer.send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, static_cast<std::uint32_t>(peer.data().size())}.bytes());
        std::this_thread::sleep_for(std::chrono::microseconds(50 * round));
        session.reset();
        EXPECT_EQ(news(), (News{"connected", "0"}));
        make_session();
    }
}

}  // namespace
}  // namespace KeloBase
