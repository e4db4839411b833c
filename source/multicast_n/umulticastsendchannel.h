#pragma once

#include <atomic>
#include <optional>
#include <span>

#include "base/spinlock.h"
#include "multicast_n/multicastgroup.h"
#include "network/reactor/channelreactor.h"
#include "network/socket/multicastsocket.h"
#include "protocol/cachedflow.h"

namespace KeloBase {

/// Sends datagrams to a group, from the group's port. `send_direct` is for any thread, all else for one.
class SimpleMulticastSendChannel {
public:
    static constexpr int NOT_BOUND = -2;

    explicit SimpleMulticastSendChannel(Micros heartbeat_interval) : heartbeat_interval_(heartbeat_interval) {}

    /// Tells the console how it went.
    bool bind(const MulticastGroup& group);
    void close();

    /// The system's result, or NOT_BOUND.
    int send_direct(const char* data, int length);

    /// Sends a heartbeat when nothing has left for the interval.
    void keep_alive();

protected:
    MulticastSocket socket_;

private:
    const Micros heartbeat_interval_;
    SpinLock lock_;  // for the socket
    std::atomic<Micros> last_send_{LONG_AGO};
};

/// Also sends each message of a flow as one datagram, on a reactor's thread. Close it there before deleting it.
class UMulticastSendChannel final : public Channel, private SimpleMulticastSendChannel {
public:
    /// `flow` may be null.
    UMulticastSendChannel(ChannelReactor* reactor, CachedFlow* flow, Micros heartbeat_interval);

    bool bind(const MulticastGroup& group);
    void close();
    using SimpleMulticastSendChannel::keep_alive;
    using SimpleMulticastSendChannel::send_direct;

    int recv() override;

    /// A message waits while the socket is full, and is dropped when the system refuses it.
    int send() override;

    int get_fd() override { return socket_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override;

private:
    std::span<char> peek() { return iterator_ ? iterator_->peek() : std::span<char>(); }

    ChannelReactor* const reactor_;
    ChannelInformer informer_{reactor_, this};
    std::optional<CachedFlow::Iterator> iterator_;
};

}  // namespace KeloBase
