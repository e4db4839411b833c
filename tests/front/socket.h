#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <string>
#include <utility>

namespace front {

constexpr const char* LOOPBACK = "127.0.0.1";

/// Throws std::system_error when a system call's result is negative.
int checked(int result, const char* what);

sockaddr_in endpoint(const std::string& host, int port);

/// Owns a descriptor; -1 is none.
class Socket {
public:
    Socket() = default;
    explicit Socket(int fd) : fd_(fd) {}
    Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
    Socket& operator=(Socket other) noexcept {
        std::swap(fd_, other.fd_);
        return *this;
    }
    ~Socket();

    /// `type` is SOCK_STREAM or SOCK_DGRAM, perhaps with SOCK_NONBLOCK.
    static Socket open(int type);

    int fd() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }

    template <class T>
    void set(int level, int option, const T& value) const {
        checked(setsockopt(fd_, level, option, &value, sizeof value), "setsockopt");
    }

    bool bind(const std::string& host, int port) const;
    bool connect(int loopback_port) const;

private:
    int fd_ = -1;
};

/// A free TCP port of 127.0.0.1 that no other test is given while this object lives. Alone, it refuses connections.
class Port {
public:
    Port();

    /// Two ports, P and P + 1.
    static std::pair<Port, Port> neighbours();

    int number() const { return number_; }

    /// A non-blocking listener. The port stays reserved when it is closed.
    Socket listen(int backlog) const;

private:
    explicit Port(int wanted);

    Socket holder_;
    int number_ = 0;
};

}  // namespace front
