#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "network/socket/basesocket.h"

namespace KeloBase {

/// One direction of a multicast group: `open`, then `join` to receive or `bind` to send. It never blocks.
class MulticastSocket final : public BaseSocket {
public:
    MulticastSocket();

    using BaseSocket::bind;
    using BaseSocket::open;
    bool open() override;

    /// Receives what is sent to (`group`, `port`); unless `source` is null or empty, only from (`source`, `port`).
    bool join(const char* group, int port, const char* source, const char* interface);

    /// Sends to (`group`, `port`), from (`interface`, `port`). Without an interface the system chooses one.
    bool bind(const char* group, int port, const char* interface);

    int send(const char* data, std::size_t size) override;

    /// One datagram, cut to `size`; 0 for one from another than the source.
    int recv(char* buffer, std::size_t size) override;

    int send(const char* data, std::size_t size, const sockaddr* to, socklen_t to_size) override;
    int recv(char* buffer, std::size_t size, sockaddr* from, socklen_t* from_size) override;

    /// Up to `BATCH` datagrams with one system call, which can cost more than a datagram does. Each of them gets one of
    /// `lengths`, as from `recv`, and the next `room` bytes of `buffer`. Returns how many there were.
    static constexpr std::size_t BATCH = 16;
    std::size_t recv_batch(char* buffer, std::size_t room, std::span<int> lengths);

    /// Reads the local addresses anew; false when there is none.
    bool get_adapter_info();

    /// The address on which to join: `interface` when it is a local one, else each in turn, loopback last. Null when
    /// there is none.
    const char* choose_adapter(const char* interface);

private:
    bool is_foreign(const sockaddr_in& sender) const;

    std::vector<std::string> adapters_;
    std::size_t next_adapter_ = 0;
    std::optional<sockaddr_in> peer_;  // the destination of a sender, the source of a receiver
};

}  // namespace KeloBase
