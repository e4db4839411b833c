// Each target is fed damaged traffic. It must survive, and accept exactly what a plain reading of the bytes accepts.

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <numeric>
#include <optional>

#include "front/socket.h"
#include "mutation/loop.h"
#include "network/nezo/nezoapisession.h"
#include "network/tcp/tcpvazuclientsession.h"
#include "network/udp/multicastvazusession.h"
#include "protocol/received.h"
#include "protocol/vazuflowreader.h"
#include "protocol/vazuflowwriter.h"

namespace mutation {
namespace {

using namespace KeloBase;
using front::Bytes;
using front::DIALOG;
using front::get;
using front::HEADER_SIZE;
using front::Package;
using front::PRIVATE;
using front::View;

// ---- The plain reading

/// The size of the node that `bytes` begin with; 0 when it is a reference, or its lengths differ or overrun.
std::size_t node_size(View bytes) {
    if (bytes.size() < HEADER_SIZE || bytes[0] != 0 || bytes.substr(4, 2) != bytes.substr(6, 2)) return 0;
    const std::size_t size = HEADER_SIZE + get<std::uint16_t>(bytes, 4);
    return size <= bytes.size() ? size : 0;
}

bool is_sound(View body) {
    if (body.empty() || body.size() > 4096 || node_size(body) != body.size()) return false;
    body.remove_prefix(HEADER_SIZE);
    while (const std::size_t size = node_size(body)) body.remove_prefix(size);
    return body.empty();
}

std::vector<Package> packages_of(const Input& pieces) {
    return front::parse(std::accumulate(pieces.begin(), pieces.end(), Bytes()));
}

// ---- The callback thread's part

template <class Record>
void read_as(VazuNode::Header* leaf) {
    const Received<Record> record(leaf);
    const Bytes image = front::bytes_of(*record);
    for (const RecordMember& member : RecordTraits<Record>::members) {
        if (member.type != MEMBER_STRING) continue;
        EXPECT_EQ(image[member.offset + member.size - 1u], '\0');
    }
    EXPECT_EQ(image.find_first_not_of('\0', leaf->stored), Bytes::npos);
}

// A child's kind is the peer's word, so each is taken for both.
void walk(VazuNode::Header* node) {
    VazuNode::Iterator children(node);
    while (VazuNode::Header* child = children.next()) {
        ASSERT_GE(child->content(), node->content() + HEADER_SIZE);
        ASSERT_LE(child->content() + child->stored, node->content() + node->stored);
        walk(child);
        read_as<VazuRspInfoField>(child);
        read_as<NezoUserInfo>(child);
    }
}

/// A client's flows, and what ought to be in them.
class Flows {
public:
    Flows() {
        VazuFlowWriter writer(&requests);
        for (std::uint16_t id = 0; id < 3; ++id) {
            writer.alloc_node(id);
            writer.commit_node();
        }
    }

    template <class Session>
    void attach(Session& session) {
        session.publish(&requests);
        session.subscribe(&answers);
        session.subscribe(&returns);
    }

    /// False when a data package ought to be refused.
    bool expect(const Package& package) {
        if (package.flow != DIALOG && package.flow != PRIVATE) return false;
        std::vector<Bytes>& bodies = expected[package.flow - DIALOG];
        if (package.number != bodies.size() + 1 || !is_sound(package.body)) return false;
        bodies.push_back(package.body);
        return true;
    }

    void check() {
        for (VazuFlow* flow : {&answers, &returns}) {
            std::vector<Bytes> bodies;
            VazuFlowReader reader(flow);
            while (VazuNode::Header* root = reader.read()) {
                bodies.emplace_back(reinterpret_cast<const char*>(root), root->size());
                walk(root);
            }
            EXPECT_EQ(bodies, expected[flow->get_flow_id() - DIALOG]);
        }
    }

private:
    // The smallest segments: each package gets memory of its own, whose end the sanitizer knows.
    VazuFlow requests{DIALOG, 0, 0, nullptr, 0, false};
    VazuFlow answers{DIALOG, 0, 0, nullptr, 0, false};
    VazuFlow returns{PRIVATE, 0, 0, nullptr, 0, false};
    std::vector<Bytes> expected[2];
};

// ---- The targets. The two channels are driven by hand over a local pair, so that a round has only one course.

/// Returns the peer's end.
front::Socket make_pair(int type, int& own_end) {
    int ends[2];
    front::checked(socketpair(AF_UNIX, type | SOCK_NONBLOCK, 0, ends), "socketpair");
    own_end = ends[0];
    return front::Socket(ends[1]);
}

bool send(const front::Socket& socket, View bytes) {
    return ::send(socket.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes);
}

void feed_tcp(const Input& pieces) {
    ChannelReactor reactor(nullptr, ChannelReactor::FOREVER);
    Flows flows;
    TcpVazuClientSession session(&reactor, nullptr);
    flows.attach(session);
    int own_end;
    const front::Socket peer = make_pair(SOCK_STREAM, own_end);
    TcpVazuClientChannel& channel = *session.get_channel();
    session.open(own_end);
    channel.joined_reactor();

    for (const Bytes& piece : pieces) {
        if (!channel.is_connected()) break;
        ASSERT_TRUE(send(peer, piece));
        while (channel.get_socket()->recv_avaliable(0) > 0) channel.recv();
        if (channel.is_connected()) channel.send();
    }

    for (const Package& package : packages_of(pieces)) {
        const bool fine = package.is_data() ? flows.expect(package) : !package.is_heartbeat() || package.number == 0;
        if (fine) continue;
        EXPECT_FALSE(channel.is_connected());
        break;
    }
    flows.check();
}

void feed_udp(const Input& datagrams) {
    ChannelReactor reactor(nullptr, ChannelReactor::FOREVER);
    Flows flows;
    MulticastVazuSession session(0, &reactor, nullptr);
    flows.attach(session);
    int own_end;
    const front::Socket peer = make_pair(SOCK_SEQPACKET, own_end);
    session.get_channel()->get_socket()->open(own_end);
    session.get_publish_channel()->get_socket()->open(dup(own_end));

    for (const Bytes& datagram : datagrams) {
        ASSERT_TRUE(send(peer, datagram));
        session.get_channel()->recv();
        session.get_publish_channel()->send();

        View rest = datagram;
        Package package;
        if (front::take(rest, package) && rest.empty() && !package.scrambled) flows.expect(package);
    }
    EXPECT_TRUE(session.get_channel()->is_valid());
    flows.check();
}

std::optional<std::string> expected_answer(const Input& pieces) {
    for (const auto& [flow, number, body, scrambled, connection] : packages_of(pieces)) {
        if (body.empty() && (flow == DIALOG || (flow == 0 && number == 0))) continue;
        if (body.size() < HEADER_SIZE || body.size() > 4096 || number != 1) break;
        return body.c_str() + HEADER_SIZE;
    }
    return {};
}

struct Api : Handler {
    int on_event(int code, void* param) override {
        if (over) return 0;
        if (code == NEZO_EVENT_ANSWER) answer = static_cast<const char*>(param);
        events.push_back(code);
        over = code == NEZO_EVENT_DISCONNECTED;
        if (over) ended.post();
        return 0;
    }

    std::optional<std::string> answer;
    std::vector<int> events;
    bool over = false;
    KeloSem ended;
};

void feed_name_server_client(const Input& pieces) {
    static const front::Port port;
    const front::Socket listener = port.listen(1);
    Api api;
    ChannelReactor reactor(nullptr, 0);
    const NezoUserInfo identity{};
    NezoApiSession session(front::LOOPBACK, port.number(), &identity, &reactor, &api, 0x0111, {});
    reactor.create();
    session.start();
    Clock::advance(SECOND);

    pollfd waiting{listener.fd(), POLLIN, 0};
    ASSERT_EQ(poll(&waiting, 1, -1), 1);
    const front::Socket peer(front::checked(accept(listener.fd(), nullptr, nullptr), "accept"));
    peer.set(SOL_SOCKET, SO_LINGER, linger{1, 0});  // thousands of rounds must not use up the machine's ports
    for (const Bytes& piece : pieces) send(peer, piece);
    shutdown(peer.fd(), SHUT_WR);
    api.ended.join();
    reactor.stop();
    reactor.join();

    EXPECT_EQ(api.answer, expected_answer(pieces));
    const std::vector<int> answered{NEZO_EVENT_ANSWER, NEZO_EVENT_DONE, NEZO_EVENT_DISCONNECTED};
    EXPECT_EQ(api.events, api.answer ? answered : std::vector<int>{NEZO_EVENT_DISCONNECTED});
}

TEST(Mutation, TcpChannel) { run(&Mutator::tcp_stream, feed_tcp); }
TEST(Mutation, UdpChannel) { run(&Mutator::udp_datagrams, feed_udp); }
TEST(Mutation, NameServerClient) { run(&Mutator::name_server_stream, feed_name_server_client); }

}  // namespace
}  // namespace mutation
