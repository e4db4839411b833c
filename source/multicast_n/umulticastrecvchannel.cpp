#include "multicast_n/umulticastrecvchannel.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <utility>

#include "network/socket/interfaces.h"

namespace KeloBase {
namespace {

// More than a full socket holds: a flood from a foreign sender must not keep `check_alive` reading for ever.
constexpr int MOST_WAITING = 65536;

std::vector<std::string> local_addresses() {
    std::vector<std::string> addresses;
    for (const Interface& interface : list_interfaces()) addresses.push_back(interface.address);
    return addresses;
}

}  // namespace

UMulticastRecvChannel::UMulticastRecvChannel(ChannelReactor* reactor, UMULTICAST::MulticastCallBack* callback,
                                             Micros alive_timeout)
    : reactor_(reactor),
      callback_(callback),
      alive_timeout_(alive_timeout),
      buffer_(new char[MulticastSocket::BATCH * MULTICAST_RECV_BUFFER_LEN]),
      adapters_(local_addresses()) {}

bool UMulticastRecvChannel::join(const MulticastGroup& group) {
    assert(reactor_->is_inside() && !is_joined());
    const char* adapter = adapters_.choose(group.interface);
    if (!adapter || !socket_.open() || !socket_.join(group.host.c_str(), group.port, group.source.c_str(), adapter)) {
        socket_.close();
        return false;
    }
    last_recv_ = Clock::monotonic();
    reactor_->append_channel(this);
    return true;
}

int UMulticastRecvChannel::close(int reason) {
    assert(reactor_->is_inside());
    if (!is_joined()) return reason;
    reactor_->delete_channel(this);
    socket_.close();
    if (std::exchange(notified_, false) && callback_ && reason != 0) callback_->on_exit_mcast_group(reason);
    return reason;
}

// Timers run before reads: after the thread was held up, the signs of life are still in the socket.
bool UMulticastRecvChannel::check_alive() {
    const Micros too_old = Clock::monotonic() - alive_timeout_;
    for (int read = 0; last_recv_ <= too_old && read < MOST_WAITING; read += DATAGRAMS_PER_EVENT) {
        if (recv() < DATAGRAMS_PER_EVENT) break;
    }
    return last_recv_ > too_old;
}

// The first datagram is read alone: it is the one that a customer waits for, and mostly the only one.
int UMulticastRecvChannel::recv() {
    int lengths[MulticastSocket::BATCH];
    lengths[0] = socket_.recv(buffer_.get(), MULTICAST_RECV_BUFFER_LEN);
    if (lengths[0] < 0) return 0;
    bool heard = deliver({lengths, 1});

    std::size_t count = 1;
    for (bool more = true; more && count < DATAGRAMS_PER_EVENT;) {
        const std::span<int> wanted(lengths, std::min(std::size(lengths), DATAGRAMS_PER_EVENT - count));
        const std::size_t read = socket_.recv_batch(buffer_.get(), MULTICAST_RECV_BUFFER_LEN, wanted);
        heard |= deliver(wanted.first(read));
        count += read;
        more = read == wanted.size();
    }
    if (heard) last_recv_ = Clock::monotonic();
    return static_cast<int>(count);
}

// True when there was a sign of life among them. A callback may close the channel.
bool UMulticastRecvChannel::deliver(std::span<const int> lengths) {
    bool heard = false;
    for (std::size_t i = 0; i < lengths.size() && is_joined(); ++i) {
        if (lengths[i] == 0) continue;
        heard = true;
        if (!callback_) continue;
        if (!std::exchange(notified_, true)) callback_->on_join_mcast_goup();
        if (lengths[i] == MULTICAST_HEARTBEAT_LENGTH || !is_joined()) continue;
        callback_->on_mcast_message(lengths[i], buffer_.get() + i * MULTICAST_RECV_BUFFER_LEN);
    }
    return heard;
}

void UMulticastRecvChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = get_fd();
    write_fd = 0;
}

}  // namespace KeloBase
