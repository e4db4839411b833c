#include "network/socket/basesocket.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>

#include "base/clock.h"
#include "base/descriptor.h"

namespace KeloBase {

std::optional<sockaddr_in> make_address(const char* ip, int port) {
    // The system's own functions refuse zeros in front, or take the number for an octal one.
    unsigned a = 0, b = 0, c = 0, d = 0;
    char behind = ' ';
    const int read = ip ? std::sscanf(ip, "%3u.%3u.%3u.%3u%c", &a, &b, &c, &d, &behind) : 0;
    if (read < 4 || std::max({a, b, c, d}) > 255 || !std::isspace(static_cast<unsigned char>(behind))) return {};
    if (port < 1 || port > UINT16_MAX) return {};

    sockaddr_in address{};
    address.sin_addr.s_addr = htonl(a << 24 | b << 16 | c << 8 | d);
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    return address;
}

bool BaseSocket::create(int type) {
    return BaseSocket::open(own_descriptor(socket(AF_INET, type | SOCK_CLOEXEC, 0))) &&
           set_option(SOL_SOCKET, SO_REUSEADDR, 1);
}

bool BaseSocket::open(int fd) {
    close_descriptor(fd_);
    fd_ = std::max(fd, 0);
    return is_valid();
}

void BaseSocket::close() { close_descriptor(fd_); }

bool BaseSocket::bind(const char* ip, int port) {
    auto address = make_address(ip, port == 0 ? 1 : port);
    if (!address || !is_valid()) return false;
    if (port == 0) address->sin_port = 0;
    return ::bind(fd_, reinterpret_cast<const sockaddr*>(&*address), sizeof *address) == 0;
}

bool BaseSocket::listen(int backlog) { return is_valid() && ::listen(fd_, backlog) == 0; }

int BaseSocket::accept() {
    if (!is_valid()) return 0;
    return own_descriptor(static_cast<int>(TEMP_FAILURE_RETRY(accept4(fd_, nullptr, nullptr, SOCK_CLOEXEC))));
}

bool BaseSocket::connect(const char* ip, int port) {
    const auto address = make_address(ip, port);
    errno = EINVAL;
    return address && is_valid() && ::connect(fd_, reinterpret_cast<const sockaddr*>(&*address), sizeof *address) == 0;
}

int BaseSocket::send(const char* data, std::size_t size) {
    return static_cast<int>(TEMP_FAILURE_RETRY(::send(is_valid() ? fd_ : -1, data, size, MSG_NOSIGNAL)));
}

int BaseSocket::recv(char* buffer, std::size_t size) {
    return static_cast<int>(TEMP_FAILURE_RETRY(::recv(is_valid() ? fd_ : -1, buffer, size, MSG_DONTWAIT)));
}

int BaseSocket::recv_avaliable(int timeout_ms) const { return wait(POLLIN, timeout_ms); }

int BaseSocket::send_avaliable(int timeout_ms) const { return wait(POLLOUT, timeout_ms); }

int BaseSocket::wait(short events, int timeout_ms) const {
    if (!is_valid()) return -1;
    const Micros deadline = Clock::monotonic() + timeout_ms * MILLISECOND;
    for (;;) {
        pollfd entry{fd_, events, 0};
        const int result = poll(&entry, 1, timeout_ms);
        if (result >= 0 || errno != EINTR) return result;
        timeout_ms = static_cast<int>(std::max<Micros>(deadline - Clock::monotonic(), 0) / MILLISECOND);
    }
}

bool BaseSocket::set_blocking(bool blocking) {
    int non_blocking = !blocking;
    return is_valid() && TEMP_FAILURE_RETRY(ioctl(fd_, FIONBIO, &non_blocking)) == 0;
}

bool BaseSocket::get_option(int level, int name, void* value, socklen_t* size) const {
    return is_valid() && getsockopt(fd_, level, name, value, size) == 0;
}

}  // namespace KeloBase
