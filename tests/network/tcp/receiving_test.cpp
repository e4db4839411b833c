#include <poll.h>

#include "network/tcp/client.h"

namespace tcptest {
namespace {

// ---- Framing

struct Part {
    int flow;  // 0: `bytes` is a control package, else a body
    Bytes bytes;
    bool scramble = false;
};

struct Framing {
    const char* name;
    std::vector<Part> parts;
};

const Framing FRAMINGS[] = {
    {"joined", {{DIALOG, body(1)}, {DIALOG, body(2, 0)}, {DIALOG, root(3)}, {DIALOG, body(4, 200)}}},
    {"flow_changes", {{DIALOG, body(1)}, {PRIVATE, body(2, 18)}, {PRIVATE, body(3)}, {DIALOG, body(4, 3)}}},
    {"control_in_between",
     {{0, heartbeat()},
      {DIALOG, body(1)},
      {0, heartbeat()},
      {0, subscribe_request(DIALOG, 0)},
      {PRIVATE, body(2)},
      {0, subscribe_request(9, 0)},
      {PRIVATE, body(3)},
      {0, heartbeat()}}},
    {"scrambled_and_clear",
     {{DIALOG, body(1, 4), true},
      {0, heartbeat(), true},
      {PRIVATE, body(2, 5), true},
      {PRIVATE, body(3)},
      {DIALOG, body(4, 6), true},
      {DIALOG, body(5, 7), true}}},
    {"largest", {{PRIVATE, body(1, 4080)}, {DIALOG, body(2)}}},
};

class Receiving : public testing::Test {
protected:
    void SetUp() override { client.connect(server); }

    /// The bytes of `parts`, numbered behind all that was made before.
    Bytes stream_of(const std::vector<Part>& parts) {
        Bytes stream;
        for (const Part& part : parts) {
            const Bytes clear = part.flow ? package(part.flow, ++counts_[part.flow], part.bytes) : part.bytes;
            if (part.flow) expected_[part.flow].push_back(clear);
            stream += part.scramble ? scrambled(clear) : clear;
        }
        return stream;
    }

    bool all_arrived() {
        const Packages answers = std::exchange(expected_[DIALOG], {}), returns = std::exchange(expected_[PRIVATE], {});
        return Client::read(client.answer_reader, answers.size()) == answers &&
               Client::read(client.return_reader, returns.size()) == returns;
    }

    QuietServer server;
    Client client;

private:
    std::map<int, std::uint32_t> counts_;
    std::map<int, Packages> expected_;
};

TEST_F(Receiving, CanBePausedAndLosesNothing) {
    KeloBase::TcpVazuClientChannel* channel = client.session->get_channel();
    client.reactor.call([&] { channel->set_blocking(true); });
    server.send(stream_of({{DIALOG, body(1)}}));
    ASSERT_GT(channel->get_socket()->recv_avaliable(20'000), 0);
    client.settle();
    EXPECT_EQ(client.answers.get_count(), 0);
    client.reactor.call([&] { channel->set_blocking(false); });
    EXPECT_TRUE(all_arrived());
}

TEST(Numbers, WrapInBothDirectionsOfAConnection) {
    for (const std::uint32_t last : {0x7FFFFFFFu, UINT32_MAX}) {
        QuietServer server;
        server.ask_on_accept(false);
        server.serve_flows(false);
        Client client;
        client.returns.restart(static_cast<int>(last - 2));
        client.requests.restart(static_cast<int>(last - 2));
        client.connect(server);
        EXPECT_EQ(server.subscription(PRIVATE), last - 2);

        Packages returns;
        for (std::uint32_t number = last - 1; number != last + 3; ++number) {
            server.send(returns.emplace_back(package(PRIVATE, number, body(1))));
            client.send(body(2));
        }
        EXPECT_EQ(Client::read(client.return_reader, 4), returns);
        server.ask(DIALOG, last + 1);
        ASSERT_TRUE(server.wait_data(1));
        EXPECT_EQ(server.data().at(0).number, last + 2);
        EXPECT_EQ(client.events(), Events{"up"});
    }
}

class Framings : public Receiving, public testing::WithParamInterface<Framing> {};

TEST_P(Framings, ArriveWholeWhereverTheStreamIsSplit) {
    // In the depth of a long package one byte is like the next.
    const auto step = [](std::size_t at, std::size_t size) { return at > 300 && at + 300 < size ? 251u : 1u; };
    for (std::size_t at = 0, size = 1; at < size; at += step(at, size)) {
        const Bytes stream = stream_of(GetParam().parts);
        size = stream.size();
        server.send(stream.substr(0, at));
        client.settle();
        server.send(stream.substr(at));
        ASSERT_TRUE(all_arrived()) << "split at " << at;
    }
    for (const char byte : stream_of(GetParam().parts)) {
        server.send(View(&byte, 1));
        client.settle();
    }
    EXPECT_TRUE(all_arrived()) << "byte by byte";
    EXPECT_EQ(client.events(), Events{"up"});
}

INSTANTIATE_TEST_SUITE_P(, Framings, testing::ValuesIn(FRAMINGS), [](const auto& row) { return row.param.name; });

TEST_F(Receiving, EverySizeInOneStreamThatOutgrowsBuffersAndSegments) {
    std::vector<Part> parts;
    for (int size = 0; size <= 4080; ++size) {
        parts.push_back({size % 3 ? PRIVATE : DIALOG, body(size, static_cast<std::size_t>(size)), size % 5 == 0});
    }
    server.send(stream_of(parts));
    EXPECT_TRUE(all_arrived());
}

// ---- Close reasons

Bytes with(Bytes bytes, std::size_t offset, auto value) {
    put(bytes, offset, value);
    return bytes;
}

Bytes second(View broken_body) { return package(DIALOG, 2, broken_body); }

struct Offence {
    const char* name;
    Bytes bytes;  // follow the first package of the dialog flow
    int reason;
};

constexpr std::size_t ROOT = 0, LEAF = 8, LENGTH = 4, STORED = 6;  // offsets in a body and in a node
using Size = std::uint16_t;

const Offence OFFENCES[] = {
    {"unknown flow", package(PUBLIC, 1, body(2)), -6},
    {"data in the control flow", package(0, 1, body(2)), -6},
    {"gap", package(DIALOG, 3, body(2)), -7},
    {"repetition", package(DIALOG, 1, body(1)), -7},
    {"number 0", package(PRIVATE, 0, body(2)), -7},
    {"largest number", package(PRIVATE, UINT32_MAX, body(2)), -7},
    {"number before structure", package(DIALOG, 3, "x"), -7},
    {"numbered heartbeat", header(0, 0, 1), -8},
    {"numbered heartbeat, scrambled", scrambled(header(0, 0, 1)), -8},
    {"header that announces 4097", header(4097, DIALOG, 2), -9},
    {"header that announces 65535", header(65535, DIALOG, 2), -9},
    {"body of 4097", second(body(2, 4081)), -9},
    {"body of 1", second(zeros(1)), -9},
    {"body of 7", second(zeros(7)), -9},
    {"bytes behind the root", second(body(2) + zeros(8)), -9},
    {"root longer than the body", second(body(2).substr(0, 20)), -9},
    {"root with two lengths", second(with(body(2), ROOT + STORED, Size{12})), -9},
    {"half a leaf header", second(root(2, leaf(1, "a") + zeros(4))), -9},
    {"leaf longer than the root", second(root(2, leaf(1, "abc").substr(0, 10))), -9},
    {"leaf with two lengths", second(with(body(2), LEAF + LENGTH, Size{4})), -9},
    {"leaf of 65535", second(with(body(2), LEAF + LENGTH, UINT32_MAX)), -9},
    {"scrambled in name only", package(DIALOG | 0x8000, 2, body(2)), -9},
    {"root that is a reference", second(with(body(2), ROOT, '\x80')), -11},
    {"leaf that is a reference", second(with(body(2), LEAF, '\x80')), -11},
};

TEST_F(Receiving, AnOffenceClosesWithItsReasonAndSpoilsNeitherWhatCameBeforeNorTheNextConnection) {
    const Bytes first = package(DIALOG, 1, body(1));
    Events expected{"up"};
    for (const Offence& offence : OFFENCES) {
        SCOPED_TRACE(offence.name);
        const int connection = server.accepted();
        const bool complete = !parse(offence.bytes).empty();
        server.send(first + offence.bytes + (complete ? second(body(2)) : ""));

        expected.push_back("down " + std::to_string(offence.reason));
        ASSERT_EQ(client.events(expected.size()).at(expected.size() - 1), expected.back());
        client.reconnect(server, connection + 1);
        expected.push_back("up");
        ASSERT_EQ(client.events(), expected);
        ASSERT_EQ(Client::read(client.answer_reader, 1), Packages{first});
        ASSERT_EQ(client.answer_reader.backlog() + client.return_reader.backlog(), 0u);
    }
}

TEST(Ending, TellsItsReasonAndKeepsTheLastAnswer) {
    struct Ending {
        void (Server::*end)();
        bool request_first;
        const char* event;
    };
    for (const Ending& ending : {Ending{&Server::cut, false, "down -15"}, Ending{&Server::cut, true, "down -15"},
                                 Ending{&Server::reset, false, "down -4"}, Ending{&Server::reset, true, "down -5"}}) {
        SCOPED_TRACE(ending.event);
        QuietServer server;
        Client client;
        client.connect(server);
        client.send(body(1));
        ASSERT_TRUE(server.wait_data(1));

        // The reactor is held until answer and end are both there.
        client.reactor.call([&] {
            server.together([&] {
                server.publish(DIALOG, body(2));
                (server.*ending.end)();
            });
            pollfd end{client.session->get_channel()->get_fd(), POLLRDHUP, 0};
            EXPECT_EQ(poll(&end, 1, 20000), 1);
            if (ending.request_first) client.send(body(3));
        });
        EXPECT_EQ(client.events(2).at(1), ending.event);
        EXPECT_EQ(Client::read(client.answer_reader, 1), Packages{package(DIALOG, 1, body(2))});
    }
}

// ---- Subscribing

Packages numbered(int flow, int first, int last) {
    Packages packages;
    for (int number = first; number <= last; ++number) {
        packages.push_back(package(flow, static_cast<std::uint32_t>(number), body(number)));
    }
    return packages;
}

std::vector<std::uint32_t> requests_for(int flow, const Server& server) {
    std::vector<std::uint32_t> counts;
    for (const Package& each : server.received()) {
        if (each.is_subscribe_request() && each.flow == flow) counts.push_back(each.number);
    }
    return counts;
}

/// What a new login does.
void rebase(Client& client, int count) {
    client.reactor.call([&] {
        client.returns.clear(count);
        client.session->subscribe(&client.returns);
    });
}

TEST(Subscribing, AFlowIsAskedForAtOnceFromItsCountAndOnlyOnce) {
    QuietServer server;
    KeloBase::VazuFlow early(PUBLIC, 1024, 1024, nullptr, 41, true), late(4, 1024, 1024, nullptr, 7, true);
    Client client;
    client.on_next("up", [&] { client.session->subscribe(&early); });
    client.connect(server);
    for (int i = 0; i < 3; ++i) client.pass(SECOND);
    client.session->subscribe(&late);
    client.settle();
    client.close();

    ASSERT_TRUE(server.wait_closed());
    EXPECT_EQ(requests_for(DIALOG, server), std::vector{0u});
    EXPECT_EQ(requests_for(PUBLIC, server), std::vector{41u});
    EXPECT_EQ(requests_for(4, server), std::vector{7u});
}

TEST_F(Receiving, ABusyFlowThatIsAskedForAgainArrivesWholeAndInOrder) {
    int count = 0;
    const auto publish = [&] {
        for (int i = 0; i < 5; ++i) server.publish(PRIVATE, body(++count));
    };
    for (int round = 0; round < 200; ++round) {
        publish();
        // From the start, from somewhere before, from now; whatever the old request brought is still on its way.
        const int start = round % 10 == 0 ? 0 : std::max(0, count - round % 7);
        client.reactor.call([&] {
            publish();
            rebase(client, start);
        });
        publish();
        ASSERT_EQ(Client::read(client.return_reader, static_cast<std::size_t>(count - start)),
                  numbered(PRIVATE, start + 1, count));
    }
    EXPECT_EQ(client.events(), Events{"up"});
}

TEST_F(Receiving, AGapInAFlowThatWasAskedForAgainIsAskedForOnceASecondAndClosesOnlyTheNextConnection) {
    server.serve_flows(false);
    const Micros start = Clock::monotonic();
    rebase(client, 2);
    for (const Bytes& each : numbered(PRIVATE, 4, 60)) server.send(each);
    server.send(numbered(PRIVATE, 1, 1)[0] + package(DIALOG, 1, body(1)));
    ASSERT_EQ(Client::read(client.answer_reader, 1).size(), 1u);
    EXPECT_EQ(client.returns.get_count(), 2);

    client.pass(SECOND);
    ASSERT_TRUE(eventually([&] { return requests_for(PRIVATE, server).size() >= 3; }));
    const std::vector<std::uint32_t> asked = requests_for(PRIVATE, server);
    EXPECT_EQ(asked.back(), 2u);
    EXPECT_LE(std::ssize(asked), 2 + (Clock::monotonic() - start) / SECOND);

    server.send(numbered(PRIVATE, 3, 3)[0]);
    EXPECT_EQ(Client::read(client.return_reader, 1), numbered(PRIVATE, 3, 3));

    server.cut();
    ASSERT_EQ(client.events(2).at(1), "down -15");
    client.reconnect(server, 2);
    server.send(numbered(PRIVATE, 5, 5)[0]);
    EXPECT_EQ(client.events(4).at(3), "down -7");
}

}  // namespace
}  // namespace tcptest
