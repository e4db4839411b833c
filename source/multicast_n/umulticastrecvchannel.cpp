#include "multicast_n/umulticastrecvchannel.h"

#include <cassert>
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
      buffer_(new char[MULTICAST_RECV_BUFFER_LEN]),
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
        if (!read_some()) break;
    }
    return last_recv_ > too_old;
}

int UMulticastRecvChannel::recv() {
    read_some();
    return 0;
}

// True when more may wait.
bool UMulticastRecvChannel::read_some() {
    bool heard = false;
    int count = 0;
    for (; count < DATAGRAMS_PER_EVENT && is_joined(); ++count) {
        const int length = socket_.recv(buffer_.get(), MULTICAST_RECV_BUFFER_LEN);
        if (length < 0) break;
        if (length == 0) continue;
        heard = true;
        if (!callback_) continue;
        if (!std::exchange(notified_, true)) callback_->on_join_mcast_goup();
        if (length != MULTICAST_HEARTBEAT_LENGTH && is_joined()) callback_->on_mcast_message(length, buffer_.get());
    }
    if (heard) last_recv_ = Clock::monotonic();
    return count == DATAGRAMS_PER_EVENT;
}

void UMulticastRecvChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = get_fd();
    write_fd = 0;
}

}  // namespace KeloBase
