#include "front/group.h"

#include <netinet/udp.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <fstream>

namespace front {
namespace {

void send_on(const Socket& socket, View datagram) {
    checked(static_cast<int>(TEMP_FAILURE_RETRY(::send(socket.fd(), datagram.data(), datagram.size(), 0))), "send");
}

}  // namespace

// The TCP port is ours, and keeps other tests away; some other program may still have the UDP port.
Group::Group() {
    for (int attempt = 0;; ++attempt, port_ = Port()) {
        host_ = "239.253." + std::to_string(port() / 256) + "." + std::to_string(port() % 256);
        if ((sender_ = open_sender(LOOPBACK, port()))) break;
        if (attempt == 100) checked(-1, "no free UDP port");
    }
    const Loop::Guard guard(loop_);
    loop_.enter(&guest_);
    beat();
}

Group::~Group() {
    const Loop::Guard guard(loop_);
    loop_.leave(&guest_);
}

std::string Group::address() const { return "udp://" + host_ + ":" + std::to_string(port()); }

void Group::send(View datagram) const { send_on(sender_, datagram); }

void Group::send_burst(const std::vector<Bytes>& datagrams) const {
    const Socket witness = listen();
    for (const Bytes& datagram : datagrams) {
        send(datagram);
        char byte;
        checked(static_cast<int>(TEMP_FAILURE_RETRY(recv(witness.fd(), &byte, 1, 0))), "recv");
    }
}

void Group::send_train(View datagrams, std::size_t size) const {
    iovec bytes{const_cast<char*>(datagrams.data()), datagrams.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(std::uint16_t))] = {};
    const msghdr message{nullptr, 0, &bytes, 1, control, sizeof control, 0};
    cmsghdr* option = CMSG_FIRSTHDR(&message);
    option->cmsg_len = CMSG_LEN(sizeof(std::uint16_t));
    option->cmsg_level = SOL_UDP;
    option->cmsg_type = UDP_SEGMENT;
    const auto each = static_cast<std::uint16_t>(size);
    std::memcpy(CMSG_DATA(option), &each, sizeof each);
    checked(static_cast<int>(TEMP_FAILURE_RETRY(sendmsg(sender_.fd(), &message, 0))), "sendmsg");
}

void Group::send_from(const std::string& from_host, int from_port, View datagram) const {
    send_on(open_sender(from_host, from_port), datagram);
}

void Group::heartbeats(bool on) {
    const Loop::Guard guard(loop_);
    heartbeats_ = on;
}

Socket Group::listen() const {
    Socket socket = Socket::open(SOCK_DGRAM);
    socket.set(SOL_SOCKET, SO_REUSEADDR, 1);
    socket.set(SOL_SOCKET, SO_RCVBUF, 10 << 20);
    if (!socket.bind(host_, port())) checked(-1, "bind");
    socket.set(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{endpoint(host_, 0).sin_addr, endpoint(LOOPBACK, 0).sin_addr});
    return socket;
}

bool Group::is_read() const {
    std::ifstream sockets("/proc/thread-self/net/udp");
    bool found = false;
    for (std::string line; std::getline(sockets, line);) {
        unsigned address, waiting;
        if (std::sscanf(line.c_str(), "%*d: %x:%*x %*s %*s %*x:%x", &address, &waiting) != 2) continue;
        if (address != endpoint(host_, 0).sin_addr.s_addr) continue;
        if (waiting != 0) return false;
        found = true;
    }
    return found;
}

std::size_t Group::room_for(View datagram) {
    Group group;
    group.heartbeats(false);
    const Socket socket = group.listen();
    group.send_burst(std::vector<Bytes>(20'000, Bytes(datagram)));
    std::size_t held = 0;
    for (char byte; recv(socket.fd(), &byte, 1, MSG_DONTWAIT) > 0;) ++held;
    return held * 9 / 10;
}

Socket Group::open_sender(const std::string& from_host, int from_port) const {
    Socket socket = Socket::open(SOCK_DGRAM);
    if (!socket.bind(from_host, from_port)) return {};
    socket.set(IPPROTO_IP, IP_MULTICAST_IF, endpoint(from_host, 0).sin_addr);
    socket.set(IPPROTO_IP, IP_MULTICAST_TTL, 0);
    const sockaddr_in to = endpoint(host_, port());
    checked(connect(socket.fd(), reinterpret_cast<const sockaddr*>(&to), sizeof to), "connect");
    return socket;
}

void Group::beat() {
    if (heartbeats_) send_heartbeat();
    loop_.after(&guest_, std::chrono::milliseconds(10), [this] { beat(); });
}

}  // namespace front
