#pragma once

#include "front/loop.h"
#include "front/wire.h"

namespace front {

/// Sends datagrams to a multicast group and port of its own, on the loopback interface only. Any thread.
///
///     Group group;
///     ... a receiver is given group.address(), the interface LOOPBACK, and perhaps the source LOOPBACK ...
///     ... once it has heard a heartbeat, it has joined ...
///     group.send(datagram("MarketData", quote.bytes()));
///
/// Left alone it sends a heartbeat every 10 ms. What is sent before the receiver has joined is lost, and so is what its
/// socket has no room for.
class Group {
public:
    Group();
    ~Group();

    const std::string& host() const { return host_; }
    int port() const { return port_.number(); }
    std::string address() const;  ///< "udp://host:port"

    /// From LOOPBACK and the group's port, as a source filter expects.
    void send(View datagram) const;
    void send_heartbeat() const { send("\x7E\x5E"); }

    /// Returns when each has reached the listeners' sockets, or found one full. None is lost or overtaken on the way.
    void send_burst(const std::vector<Bytes>& datagrams) const;

    /// Up to 64 datagrams of `size` bytes each, one after the other, with one system call.
    void send_train(View datagrams, std::size_t size) const;

    /// As a stranger: from another local address, on its interface, or from another port (0 is any).
    void send_from(const std::string& from_host, int from_port, View datagram) const;

    /// None leaves after `heartbeats(false)` has returned.
    void heartbeats(bool on);

    /// A blocking socket that has joined the group and asked for 10 MiB.
    Socket listen() const;

    /// True when somebody listens, and no listener's socket holds anything.
    bool is_read() const;

    /// How many of these a socket surely holds that has asked for 10 MiB: `net.core.rmem_max` decides.
    static std::size_t room_for(View datagram);

private:
    Socket open_sender(const std::string& from_host, int from_port) const;
    void beat();

    Port port_;
    std::string host_;
    Socket sender_;
    bool heartbeats_ = true;
    Loop::Guest guest_;
    Loop loop_;
};

}  // namespace front
