#pragma once

#include <string>

#include "network/socket/basesocket.h"

namespace KeloBase {

struct Endpoint {
    std::string host;
    int port = 0;

    bool operator==(const Endpoint&) const = default;
};

class TcpSocket final : public BaseSocket {
public:
    /// A connect that takes longer has failed.
    static constexpr int CONNECT_LIMIT_MS = 500;

    enum class Connect { pending, done, failed };

    /// Both set TCP_NODELAY.
    bool open() override;
    bool open(int fd) override;

    bool listen(int backlog) override;

    /// Never waits: 0 when nobody is there.
    int accept() override;

    /// Waits for the connection and leaves the socket blocking; closes it on failure.
    bool connect(const char* ip, int port) override;

    /// The same in two steps, for a reactor: the socket is non-blocking and turns writable when the outcome is known.
    /// After a failure the caller closes it.
    bool begin_connect(const char* ip, int port);
    Connect finish_connect(int timeout_ms = 0);

    using BaseSocket::recv;
    using BaseSocket::send;

    /// A stream has one peer: these do nothing.
    int send(const char*, std::size_t, const sockaddr*, socklen_t) override { return 0; }
    int recv(char*, std::size_t, sockaddr*, socklen_t*) override { return 0; }

    /// Reads both ends from the system; false when one is unknown.
    bool get_pair_name();

    /// Bytes that were sent and that the peer's system has not acknowledged; 0 when that is unknown.
    int get_unacknowledged() const;

    /// How the connection ends, at a `close` or with the program. By a reset, what the peer's system has not
    /// acknowledged is dropped, and a peer that writes before it has read all may lose the rest. Otherwise the system
    /// goes on sending.
    void reset_at_end(bool reset);

    /// Known from `begin_connect` or `listen` on; empty before.
    const Endpoint& get_local() const { return local_; }
    const Endpoint& get_peer() const { return peer_; }

private:
    Endpoint local_;
    Endpoint peer_;
};

}  // namespace KeloBase
