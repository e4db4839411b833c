#pragma once

#include <memory>
#include <span>

#include "multicast_n/adapterround.h"
#include "multicast_n/multicastcallback.h"
#include "multicast_n/multicastgroup.h"
#include "network/reactor/channelreactor.h"
#include "network/socket/multicastsocket.h"

namespace KeloBase {

/// Hands the datagrams of one group to a callback, in place. Everything is for the reactor's thread, and the channel
/// must be closed there before it is deleted.
class UMulticastRecvChannel final : public Channel {
public:
    /// More than any datagram has.
    static constexpr int MULTICAST_RECV_BUFFER_LEN = 81920;

    /// So many datagrams are read for one readable event; then the reactor's other work has its turn.
    static constexpr int DATAGRAMS_PER_EVENT = 64;

    /// `callback` may be null.
    UMulticastRecvChannel(ChannelReactor* reactor, UMULTICAST::MulticastCallBack* callback, Micros alive_timeout);

    /// With an interface that the host does not have, each call tries another adapter.
    bool join(const MulticastGroup& group);
    bool is_joined() const { return socket_.is_valid(); }

    /// The callback hears of it unless `reason` is 0 or nothing had come.
    int close(int reason);

    /// False when nothing has come for the time-out, and nothing waits in the socket either.
    bool check_alive();

    /// Returns how many datagrams it has read.
    int recv() override;
    bool only_receives() const override { return true; }
    int send() override { return SEND_IDLE; }

    int get_fd() override { return socket_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override;

private:
    bool deliver(std::span<const int> lengths);

    ChannelReactor* const reactor_;
    UMULTICAST::MulticastCallBack* const callback_;
    const Micros alive_timeout_;
    const std::unique_ptr<char[]> buffer_;  // for a batch; only the pages that datagrams reach take memory
    MulticastSocket socket_;
    AdapterRound adapters_;
    bool notified_ = false;
    Micros last_recv_ = 0;
};

}  // namespace KeloBase
