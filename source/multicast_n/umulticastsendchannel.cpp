#include "multicast_n/umulticastsendchannel.h"

#include <cerrno>
#include <cstdio>
#include <mutex>

namespace KeloBase {

bool SimpleMulticastSendChannel::bind(const MulticastGroup& group) {
    const std::lock_guard guard(lock_);
    const bool bound = socket_.open() && socket_.bind(group.host.c_str(), group.port, group.interface.c_str());
    if (!bound) socket_.close();
    std::puts(bound ? "#####BIND MULTICAST OK!#####" : "#####BIND MULTICAST FAILED!#####");
    return bound;
}

void SimpleMulticastSendChannel::close() {
    const std::lock_guard guard(lock_);
    socket_.close();
}

int SimpleMulticastSendChannel::send_direct(const char* data, int length) {
    const std::lock_guard guard(lock_);
    if (!socket_.is_valid()) return NOT_BOUND;
    const int result = socket_.send(data, static_cast<std::size_t>(length));
    if (result > 0) last_send_ = Clock::monotonic();
    return result;
}

void SimpleMulticastSendChannel::keep_alive() {
    if (Clock::monotonic() - last_send_ < heartbeat_interval_) return;
    send_direct(MULTICAST_HEARTBEAT_DATA, MULTICAST_HEARTBEAT_LENGTH);
}

UMulticastSendChannel::UMulticastSendChannel(ChannelReactor* reactor, CachedFlow* flow, Micros heartbeat_interval)
    : SimpleMulticastSendChannel(heartbeat_interval), reactor_(reactor) {
    if (flow) iterator_.emplace(flow, &informer_);
}

bool UMulticastSendChannel::bind(const MulticastGroup& group) {
    close();
    const bool bound = SimpleMulticastSendChannel::bind(group);
    if (bound) reactor_->append_channel(this);
    return bound;
}

void UMulticastSendChannel::close() {
    reactor_->delete_channel(this);
    SimpleMulticastSendChannel::close();
}

// The socket has a port, so anybody may send to it; left unread, that would keep the reactor awake.
int UMulticastSendChannel::recv() {
    char ignored;
    socket_.recv(&ignored, sizeof ignored);
    return 0;
}

int UMulticastSendChannel::send() {
    const std::span<char> message = peek();
    if (message.empty()) return SEND_IDLE;
    if (send_direct(message.data(), static_cast<int>(message.size())) == -1 && errno == EAGAIN) return SEND_BLOCKED;
    iterator_->take(message);
    return SEND_BUSY;
}

void UMulticastSendChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = 0;
    write_fd = peek().empty() ? 0 : get_fd();
}

}  // namespace KeloBase
