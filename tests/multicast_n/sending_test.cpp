#include <gtest/gtest.h>

#include "front/group.h"
#include "multicast_n/umulticastsendhandler.h"
#include "support/textflows.h"

namespace KeloBase {
namespace {

using front::LOOPBACK;

// The group's own sender has the port of 127.0.0.1.
constexpr const char* INTERFACE = "127.0.0.2";
constexpr const char* HEARTBEAT = "\x7E\x5E";
constexpr Micros INTERVAL = 3600 * SECOND;

class Sending : public testing::Test {
protected:
    Sending() {
        Clock::advance(0);
        reactor.create();
        group.heartbeats(false);
        EXPECT_TRUE(listener.open() && listener.join(group.host().c_str(), group.port(), INTERFACE, LOOPBACK));
    }

    std::string next() {
        char buffer[64];
        while (listener.recv_avaliable(20'000) > 0) {
            const int size = listener.recv(buffer, sizeof buffer);
            if (size > 0) return {buffer, static_cast<std::size_t>(size)};
        }
        return "nothing";
    }

    void start(UMULTICAST::IMulticastSendHandler& handler) {
        handler.register_address(group.host().c_str(), group.port(), INTERFACE);
        handler.start();
        Clock::advance(SECOND);
        EXPECT_EQ(next(), HEARTBEAT);
    }

    front::Group group;
    MulticastSocket listener;
    ChannelReactor reactor{nullptr, 150};
};

TEST_F(Sending, SendsOnlyWhileBoundAndBeatsOnlyAfterAPause) {
    SimpleUMulticastSendHandler handler(&reactor, INTERVAL);
    handler.start();
    EXPECT_EQ(handler.send_direct("none", 4), -2);

    start(handler);
    Clock::advance(2 * SECOND);
    for (int pass = 0; pass < 2; ++pass) reactor.call([] { Thread::sleep(1); });
    EXPECT_EQ(handler.send_direct("one", 3), 3);
    EXPECT_EQ(next(), "one");
    Clock::advance(INTERVAL);
    EXPECT_EQ(next(), HEARTBEAT);

    handler.stop();
    EXPECT_EQ(handler.send_direct("none", 4), -2);
}

TEST_F(Sending, AFlowLeavesInOrderWithoutWhatIsTooLongForADatagram) {
    CachedFlow flow(1 << 20, 1 << 20);
    UMulticastSendHandler handler(&reactor, &flow, INTERVAL);
    start(handler);
    for (const std::string& each : Texts{"one", std::string(65508, 'x'), "three"}) put_message(flow, each);
    EXPECT_EQ(next(), "one");
    EXPECT_EQ(next(), "three");

    handler.stop();
    put_message(flow, "four");
    handler.start();
    EXPECT_EQ(next(), "four");
}

}  // namespace
}  // namespace KeloBase
