#include "network/socket/multicastsocket.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "front/socket.h"
#include "network/socket/interfaces.h"

namespace KeloBase {
namespace {

using front::LOOPBACK;

constexpr const char* GROUP = "239.254.0.1";

TEST(MulticastSocket, WithASourceItHearsOnlyThatAddressAndPort) {
    const auto ports = front::Port::neighbours();
    const int port = ports.first.number();
    MulticastSocket receiver;
    ASSERT_TRUE(receiver.open() && receiver.join(GROUP, port, LOOPBACK, LOOPBACK));

    const struct {
        const char* host;
        int port;
        int size;
    } senders[] = {{LOOPBACK, port + 1, 0}, {"127.0.0.2", port, 0}, {LOOPBACK, port, 5}};
    for (const auto& each : senders) {
        const front::Socket sender = front::Socket::open(SOCK_DGRAM);
        sender.set(IPPROTO_IP, IP_MULTICAST_IF, front::endpoint(LOOPBACK, 0).sin_addr);
        ASSERT_TRUE(sender.bind(each.host, each.port));
        const sockaddr_in to = front::endpoint(GROUP, port);
        ASSERT_EQ(sendto(sender.fd(), "hello", 5, 0, reinterpret_cast<const sockaddr*>(&to), sizeof to), 5);
        ASSERT_GT(receiver.recv_avaliable(20'000), 0);
        char buffer[16];
        EXPECT_EQ(receiver.recv(buffer, sizeof buffer), each.size) << each.host << ":" << each.port;
    }
}

TEST(MulticastSocket, SendsToAGivenAddressAndTellsTheSenders) {
    const auto ports = front::Port::neighbours();
    MulticastSocket sender, receiver;
    ASSERT_TRUE(sender.open() && sender.bind(GROUP, ports.first.number(), LOOPBACK));
    ASSERT_TRUE(receiver.open() && receiver.bind(LOOPBACK, ports.second.number()));

    sockaddr_in address = front::endpoint(LOOPBACK, ports.second.number());
    socklen_t size = sizeof address;
    ASSERT_EQ(sender.send("hello", 5, reinterpret_cast<sockaddr*>(&address), size), 5);
    ASSERT_GT(receiver.recv_avaliable(20'000), 0);
    char buffer[16];
    EXPECT_EQ(receiver.recv(buffer, sizeof buffer, reinterpret_cast<sockaddr*>(&address), &size), 5);
    EXPECT_EQ(ntohs(address.sin_port), ports.first.number());
}

TEST(MulticastSocket, WithoutAKnownInterfaceTheAdaptersTakeTurnsAndLoopbackComesLast) {
    MulticastSocket socket;
    const std::vector<Interface> all = list_interfaces();
    std::multiset<std::string> addresses;
    for (const Interface& interface : all) addresses.insert(interface.address);

    EXPECT_STREQ(socket.choose_adapter(LOOPBACK), LOOPBACK);
    const char* const unknown[] = {nullptr, "", "127.0.0.2"};
    std::vector<std::string> chosen;
    for (std::size_t turn = 0; turn < all.size(); ++turn) chosen.push_back(socket.choose_adapter(unknown[turn % 3]));
    EXPECT_EQ(std::multiset(chosen.begin(), chosen.end()), addresses);
    EXPECT_TRUE(std::ranges::find(all, chosen.back(), &Interface::address)->loopback);
    EXPECT_EQ(socket.choose_adapter(nullptr), chosen.front());
}

// Nothing is sent here: without an interface it could leave the machine.
TEST(MulticastSocket, ASenderWithoutAnInterfaceDoesNotHearTheGroup) {
    const front::Port port;
    MulticastSocket sender, listener, other;
    ASSERT_TRUE(sender.open() && sender.bind(GROUP, port.number(), ""));
    ASSERT_TRUE(listener.open() && listener.join(GROUP, port.number(), "", LOOPBACK));
    ASSERT_TRUE(other.open() && other.bind(GROUP, port.number(), LOOPBACK));

    ASSERT_EQ(other.send("hello", 5), 5);
    ASSERT_GT(listener.recv_avaliable(20'000), 0);
    EXPECT_EQ(sender.recv_avaliable(0), 0);
}

}  // namespace
}  // namespace KeloBase
