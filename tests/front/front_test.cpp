#include <gtest/gtest.h>
#include <poll.h>

#include "front/nameserver.h"
#include "front/tradingfront.h"

namespace front {
namespace {

using namespace std::chrono_literals;

/// A blocking socket.
class Client {
public:
    explicit Client(int port) { EXPECT_TRUE(socket_.connect(port)); }

    void send(View bytes) { EXPECT_EQ(::send(socket_.fd(), bytes.data(), bytes.size(), 0), std::ssize(bytes)); }
    void request(View body) { send(package(DIALOG, ++count_, body)); }

    /// Fewer bytes at the end of the stream.
    Bytes read(std::size_t size) {
        socket_.set(SOL_SOCKET, SO_RCVTIMEO, timeval{20, 0});
        Bytes bytes = zeros(size);
        const ssize_t result = size ? recv(socket_.fd(), bytes.data(), size, MSG_WAITALL) : 0;
        return bytes.substr(0, static_cast<std::size_t>(std::max<ssize_t>(result, 0)));
    }

    Package next_data() {
        for (;;) {
            const Bytes head = read(HEADER_SIZE);
            const Package next = parse(head + read(get<std::uint16_t>(head))).at(0);
            if (next.is_data()) return next;
        }
    }

private:
    Socket socket_ = Socket::open(SOCK_STREAM);
    std::uint32_t count_ = 0;
};

Bytes request(View message, Values values) {
    const Message& row = stock().message(message);
    return root(row.id, Record(stock().layout(row.record)).set(values).leaf());
}

TEST(Wire, KnownBytes) {
    EXPECT_EQ(package(2, 41, root(0x2001, leaf(0x0400, "a"))),
              View("\x11\0\2\0\x29\0\0\0\0\0\1\x20\x09\0\x09\0\0\1\0\4\1\0\1\0a", 25));

    // 9 * 0x9E3779B1 is 0x8FF34739 in 32 bits; with the number 1 the seed is 0x8FF34738.
    const Bytes clear = package(1, 1, View("\1\0\0\0\2\0\0\0\4", 9));
    EXPECT_EQ(scrambled(clear), View("\x09\0\1\x80\1\0\0\0\x39\x47\xF3\x8F\x3B\x47\xF3\x8F\x3F", 17));
    EXPECT_EQ(parse(scrambled(clear)).at(0).body, clear.substr(HEADER_SIZE));
}

TEST(Server, ServesFlowsFromTheNumberAskedForAndCutsAtTheByte) {
    Server server;
    server.heartbeats(false);
    for (int id = 1; id <= 3; ++id) server.publish(PRIVATE, root(id));

    for (int connection = 1; connection <= 2; ++connection) {
        Client client(server.port());
        EXPECT_EQ(client.read(8), subscribe_request(DIALOG, 0));
        client.send(subscribe_request(DIALOG, 0) + scrambled(subscribe_request(PRIVATE, 2)));
        EXPECT_EQ(client.read(16), package(PRIVATE, 3, root(3)));
        server.publish(DIALOG, root(9));
        EXPECT_EQ(client.read(16), package(DIALOG, 1, root(9)));

        server.split(5);
        server.cut_after(19);
        client.send(subscribe_request(PRIVATE, 0));
        EXPECT_EQ(client.read(99), (package(PRIVATE, 1, root(1)) + package(PRIVATE, 2, root(2))).substr(0, 19));
        EXPECT_TRUE(server.received(connection).at(1).scrambled);
    }
}

TEST(Server, HoldsBackWhileMuted) {
    Server server;
    server.heartbeats(false);
    server.record(false);
    server.mute(true);
    Client client(server.port());
    client.send(subscribe_request(PRIVATE, 0));
    ASSERT_TRUE(server.wait_subscribed(PRIVATE));

    Bytes expected = subscribe_request(DIALOG, 0);
    for (std::uint32_t number = 1; number <= 3000; ++number) {
        const Bytes body(4000, static_cast<char>(number));
        server.publish(PRIVATE, body);
        expected += package(PRIVATE, number, body);
    }
    EXPECT_EQ(server.unsent(), expected.size());
    server.mute(false);
    EXPECT_TRUE(client.read(expected.size()) == expected);
}

TEST(Server, Doors) {
    Server server;
    server.door(Server::Door::REFUSE);
    EXPECT_FALSE(Socket::open(SOCK_STREAM).connect(server.port()));
    EXPECT_FALSE(Socket::open(SOCK_STREAM).bind(LOOPBACK, server.port()));

    server.door(Server::Door::STALL);
    {
        const Socket socket = Socket::open(SOCK_STREAM | SOCK_NONBLOCK);
        socket.connect(server.port());
        pollfd wait{socket.fd(), POLLOUT, 0};
        EXPECT_EQ(poll(&wait, 1, 50), 0);
    }

    server.door(Server::Door::ACCEPT_AND_CLOSE);
    EXPECT_EQ(Client(server.port()).read(8), "");
    server.door(Server::Door::OPEN);
    EXPECT_EQ(Client(server.port()).read(8).size(), 8u);
}

TEST(TradingFront, AnswersEveryRequestWithItsId) {
    TradingFront front(stock(), {.spin = true});
    Client client(front.port());
    client.send(subscribe_request(DIALOG, 0));
    int id = 0;
    for (const Message& message : stock().messages) {
        if (message.kind > Message::CANCEL) continue;
        client.request(request(message.name, {{"RequestID", ++id}}));
        const Package answer = client.next_data();
        EXPECT_EQ(answer.id(), message.id + 1);
        EXPECT_EQ(front.record(answer).get("RequestID"), id);
        EXPECT_EQ(answer.leaf(1), zeros(88));
    }
}

TEST(TradingFront, LivesThroughOrders) {
    TradingFront front;
    Client client(front.port());
    const auto next = [&] { return front.record(client.next_data()); };
    client.send(subscribe_request(DIALOG, 0) + subscribe_request(PRIVATE, 0));

    front.orders(TradingFront::Orders::ACCEPT);
    client.request(request("ReqOrderInsert", {{"VolumeTotalOriginal", 300}}));
    client.request(request("ReqOrderAction", {{"OrderSysID", "1"}}));
    EXPECT_EQ(next().text("OrderSysID"), "1");
    EXPECT_EQ(next().get<char>("OrderStatus"), stock().accepted);
    EXPECT_EQ(next().layout().name, "InputOrderAction");
    EXPECT_EQ(next().get("VolumeCanceled"), 300);

    front.orders(TradingFront::Orders::FILL);
    client.request(request("ReqOrderInsertEx", {{"VolumeTotalOriginal", 200}, {"LimitPrice", 9.5}}));
    EXPECT_EQ(next().text("OrderSysID"), "2");
    EXPECT_EQ(next().text("OrderSysID"), "2");
    EXPECT_EQ(next().get<double>("Price"), 9.5);
    EXPECT_EQ(next().get("VolumeTraded"), 200);

    front.set_error("ReqUserLogin", {3, "no"});
    front.on("ReqUserLogin", [&](const Package& login) {
        front.answer(login);
        front.tcp().cut();
    });
    client.request(request("ReqUserLogin", {}));
    const Package answer = client.next_data();
    EXPECT_EQ(front.record(answer).get("PrivateFlowCount"), 5);
    EXPECT_EQ(get<int>(answer.leaf(1)), 3);
    EXPECT_EQ(client.read(1), "");
}

TEST(TradingFront, FillsAnOptionsOrderWithACombinedReturn) {
    TradingFront front(options());
    Client client(front.port());
    const auto next = [&] { return front.record(client.next_data()); };
    client.send(subscribe_request(DIALOG, 0) + subscribe_request(PRIVATE, 0));

    front.orders(TradingFront::Orders::FILL);
    const Record input = front.record("ReqOrderInsert").set({{"VolumeTotalOriginal", 3}, {"LimitPrice", 0.25}});
    client.request(front.body("ReqOrderInsert", input.bytes()));
    EXPECT_EQ(next().text("OrderSysID"), "1");
    EXPECT_EQ(next().text("LastTradeID"), "");
    const Record filled = next();
    EXPECT_EQ(std::tuple(filled.text("LastTradeID"), filled.get("LastTradeVolume"), filled.get<double>("Price")),
              std::tuple("1", 3, 0.25));
    EXPECT_EQ(front.tcp().count(PRIVATE), 2u);
}

TEST(TradingFront, AnswersQueriesOnTheNextPort) {
    TradingFront front;
    front.query().set_rows(0x1035, {"row"});
    Client client(front.port() + 1);
    client.send(subscribe_request(DIALOG, 0));
    client.request(request("NtfQryUserLogin", {{"UserID", "me"}}));
    client.request(root(0xffee, leaf(0xff01, bytes_of(7) + bytes_of(0x1035)) + leaf(0x1035, "filter")));

    const Package row = client.next_data();
    EXPECT_EQ(row.leaf(1), "row");
    EXPECT_EQ(front.record(row).get<std::uint16_t>("FieldID"), 0x1036);
    EXPECT_EQ(front.record(client.next_data()).get<char>("EndFlag"), '3');
    EXPECT_TRUE(front.query().queries().at(0).after_login);
    EXPECT_EQ(front.query().logins().at(0).text("UserID"), "me");
}

TEST(TradingFront, AnswersByUdpWhatCameByUdp) {
    TradingFront front;
    front.push("RtnOrder", {{"OrderRef", 5}});
    UdpPeer& peer = front.offer_udp();

    const in_addr loopback = endpoint(LOOPBACK, 0).sin_addr;
    const Socket in = Socket::open(SOCK_DGRAM), out = Socket::open(SOCK_DGRAM);
    ASSERT_TRUE(in.bind(peer.group(), peer.port()) && out.bind(LOOPBACK, peer.port() + 1));
    in.set(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{endpoint(peer.group(), 0).sin_addr, loopback});
    in.set(SOL_SOCKET, SO_RCVTIMEO, timeval{20, 0});
    out.set(IPPROTO_IP, IP_MULTICAST_IF, loopback);
    const auto send = [&](View datagram) {
        const sockaddr_in to = endpoint(peer.group(), peer.port() + 1);
        sendto(out.fd(), datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
    };
    const auto receive = [&] {
        char buffer[4104];
        const int size = checked(static_cast<int>(recv(in.fd(), buffer, sizeof buffer, 0)), "recv");
        return Bytes(buffer, static_cast<std::size_t>(size));
    };
    const auto next = [&] {
        for (int i = 0; i < 1000; ++i) {
            if (const Bytes datagram = receive(); datagram.size() > 13) return front.record(parse(datagram).at(0));
        }
        throw std::runtime_error("no data");
    };

    while (receive() != View("\5\0\1\0\0\0\0\0\xFF\1\0\0\0", 13)) continue;
    send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, 0}.bytes());
    for (int twice = 0; twice < 2; ++twice) send(package(DIALOG, 1, request("ReqOrderInsert", {{"RequestID", 8}})));
    EXPECT_EQ(next().get("RequestID"), 8);
    send(UdpControl{UdpControl::SUBSCRIBE, PRIVATE, 0}.bytes());
    EXPECT_EQ(next().get("OrderRef"), 5);
    EXPECT_EQ(front.requests("ReqOrderInsert").size(), 1u);
}

TEST(NameServer, AsksAndAnswers) {
    NameServer names("tcp://127.0.0.1:1");
    Client client(names.port());
    client.send(scrambled(subscribe_request(DIALOG, 0)));
    EXPECT_EQ(client.read(8), subscribe_request(DIALOG, 0));
    client.send(scrambled(package(DIALOG, 1, request("ReqComprehensiveAddress", {}))));
    EXPECT_EQ(client.next_data().body.substr(HEADER_SIZE), View("tcp://127.0.0.1:1", 18));
}

}  // namespace
}  // namespace front
