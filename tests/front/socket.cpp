#include "front/socket.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <system_error>

namespace front {

int checked(int result, const char* what) {
    if (result < 0) throw std::system_error(errno, std::generic_category(), what);
    return result;
}

sockaddr_in endpoint(const std::string& host, int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = inet_addr(host.c_str());
    return address;
}

Socket::~Socket() {
    if (fd_ >= 0) close(fd_);
}

Socket Socket::open(int type) { return Socket(checked(socket(AF_INET, type | SOCK_CLOEXEC, 0), "socket")); }

bool Socket::bind(const std::string& host, int port) const {
    const sockaddr_in address = endpoint(host, port);
    return ::bind(fd_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

bool Socket::connect(int loopback_port) const {
    const sockaddr_in address = endpoint(LOOPBACK, loopback_port);
    return ::connect(fd_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

Port::Port() : Port(0) {
    if (number_ == 0) checked(-1, "no free port");
}

// Bound without SO_REUSEADDR, the holder gets only a port that nobody has; set afterwards, it lets our listener in.
Port::Port(int wanted) : holder_(Socket::open(SOCK_STREAM)) {
    if (wanted > 65535 || !holder_.bind(LOOPBACK, wanted)) return;
    holder_.set(SOL_SOCKET, SO_REUSEADDR, 1);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    checked(getsockname(holder_.fd(), reinterpret_cast<sockaddr*>(&address), &size), "getsockname");
    number_ = ntohs(address.sin_port);
}

std::pair<Port, Port> Port::neighbours() {
    for (int attempt = 0; attempt < 10000; ++attempt) {
        Port first;
        Port second(first.number() + 1);
        if (second.number() != 0) return {std::move(first), std::move(second)};
    }
    throw std::runtime_error("no two free ports side by side");
}

Socket Port::listen(int backlog) const {
    Socket listener = Socket::open(SOCK_STREAM | SOCK_NONBLOCK);
    listener.set(SOL_SOCKET, SO_REUSEADDR, 1);
    if (!listener.bind(LOOPBACK, number_)) checked(-1, "bind");
    checked(::listen(listener.fd(), backlog), "listen");
    return listener;
}

}  // namespace front
