#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstddef>
#include <optional>

namespace KeloBase {

/// Null unless `ip` is four decimal numbers with dots between, and perhaps white space behind, and `port` lies
/// in 1..65535.
std::optional<sockaddr_in> make_address(const char* ip, int port);

/// An IPv4 socket. Descriptor 0 means that there is none. No operation is ended by a signal or raises one.
class BaseSocket {
public:
    BaseSocket() = default;
    virtual ~BaseSocket() { BaseSocket::close(); }
    BaseSocket(const BaseSocket&) = delete;
    BaseSocket& operator=(const BaseSocket&) = delete;

    /// Linux needs neither.
    static void startup() {}
    static void cleanup() {}

    virtual bool open() = 0;

    /// Takes over a descriptor.
    virtual bool open(int fd);
    virtual void close();

    /// Port 0 lets the system choose.
    virtual bool bind(const char* ip, int port);
    virtual bool listen(int backlog);

    /// The new descriptor, or 0.
    virtual int accept();
    virtual bool connect(const char* ip, int port);

    /// The system's results. `recv` never waits.
    virtual int send(const char* data, std::size_t size);
    virtual int recv(char* buffer, std::size_t size);

    /// The same for a datagram to an address of its own, and from anybody.
    virtual int send(const char* data, std::size_t size, const sockaddr* to, socklen_t to_size) = 0;
    virtual int recv(char* buffer, std::size_t size, sockaddr* from, socklen_t* from_size) = 0;

    /// Positive when ready, 0 after `timeout_ms`, negative on an error.
    int recv_avaliable(int timeout_ms) const;
    int send_avaliable(int timeout_ms) const;

    bool set_blocking(bool blocking);
    bool get_option(int level, int name, void* value, socklen_t* size) const;

    template <class Value>
    bool set_option(int level, int name, const Value& value) {
        return is_valid() && setsockopt(fd_, level, name, &value, sizeof value) == 0;
    }

    bool is_valid() const { return fd_ != 0; }
    int get_fd() const { return fd_; }

protected:
    /// A new socket of `type` with SO_REUSEADDR, in place of the present one.
    bool create(int type);

private:
    int wait(short events, int timeout_ms) const;

    int fd_ = 0;
};

}  // namespace KeloBase
