#include "front/group.h"

#include <unistd.h>

#include <cerrno>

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

void Group::send_from(const std::string& from_host, int from_port, View datagram) const {
    send_on(open_sender(from_host, from_port), datagram);
}

void Group::heartbeats(bool on) {
    const Loop::Guard guard(loop_);
    heartbeats_ = on;
}

Socket Group::listen(int buffer_size) const {
    Socket socket = Socket::open(SOCK_DGRAM);
    socket.set(SOL_SOCKET, SO_REUSEADDR, 1);
    socket.set(SOL_SOCKET, SO_RCVBUF, buffer_size);
    if (!socket.bind(host_, port())) checked(-1, "bind");
    socket.set(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{endpoint(host_, 0).sin_addr, endpoint(LOOPBACK, 0).sin_addr});
    return socket;
}

Socket Group::open_sender(const std::string& from_host, int from_port) const {
    Socket socket = Socket::open(SOCK_DGRAM);
    if (!socket.bind(from_host, from_port)) return {};
    socket.set(IPPROTO_IP, IP_MULTICAST_IF, endpoint(LOOPBACK, 0).sin_addr);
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
