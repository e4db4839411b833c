#include "network/udp/multicastvazupubchannel.h"

#include <algorithm>
#include <cassert>
#include <cerrno>

namespace KeloBase {
namespace {

// More can only pile up behind a full socket. They are lost then, like any datagram, and a timer repeats them.
constexpr std::size_t MOST_CONTROLS = 256;

std::span<const char> bytes_of(const VazuPackage::Header& package) {
    return {reinterpret_cast<const char*>(&package), package.size()};
}

}  // namespace

MulticastVazuPubChannel::MulticastVazuPubChannel(ChannelReactor* reactor, VazuClientSession* session)
    : MulticastVazuChannel(reactor, session), informer_(reactor, this) {}

bool MulticastVazuPubChannel::bind(const char* group, int port, const char* interface) {
    assert(reactor_->is_inside() && !is_valid());
    last_send_ = LONG_AGO;
    return enter(socket_.open() && socket_.bind(group, port, interface));
}

void MulticastVazuPubChannel::drop_socket() {
    MulticastVazuChannel::drop_socket();
    controls_.clear();
    for (auto& [flow_id, end_point] : end_points_) end_point.drop_subscribers();
}

// ---- Flows

void MulticastVazuPubChannel::publish(VazuFlow* flow, FlowReadCallback* callback) {
    assert(reactor_->is_inside());
    end_points_.try_emplace(flow->get_flow_id(), flow, &informer_, callback);
}

PublishEndPoint* MulticastVazuPubChannel::get_pub_item(std::uint16_t flow_id) {
    const auto item = end_points_.find(flow_id);
    return item == end_points_.end() ? nullptr : &item->second;
}

void MulticastVazuPubChannel::on_subscribe_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count) {
    PublishEndPoint* end_point = get_pub_item(flow_id);
    if (!end_point || !end_point->on_subscribe_req(subscriber, count, Clock::monotonic())) return;
    informer_.wake_up(true);
    session_->on_asked(flow_id);
}

void MulticastVazuPubChannel::on_ack(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count) {
    if (PublishEndPoint* end_point = get_pub_item(flow_id)) end_point->on_ack(subscriber, count, Clock::monotonic());
}

// ---- Control datagrams

void MulticastVazuPubChannel::send_subscribe_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count) {
    send_control({{ControlDatagram::BODY_SIZE, flow_id, count}, ControlDatagram::SUBSCRIBE, subscriber});
}

void MulticastVazuPubChannel::send_ack_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count) {
    send_control({{ControlDatagram::BODY_SIZE, flow_id, count}, ControlDatagram::ACK, subscriber});
}

void MulticastVazuPubChannel::send_heart_beat() {
    if (controls_.empty() && Clock::monotonic() - last_send_ >= heart_beat_time_) send_control({});
}

void MulticastVazuPubChannel::send_control(const ControlDatagram& datagram) {
    if (!is_valid() || controls_.size() == MOST_CONTROLS) return;
    controls_.push_back(datagram);
    informer_.wake_up(true);
}

// ---- The socket

// The socket has a port, so anybody may send to it; left unread, that would keep the reactor awake.
int MulticastVazuPubChannel::recv() {
    char ignored;
    socket_.recv(&ignored, sizeof ignored);
    return 0;
}

bool MulticastVazuPubChannel::is_available() {
    return !controls_.empty() ||
           std::ranges::any_of(end_points_, [](auto& item) { return item.second.is_available(); });
}

void MulticastVazuPubChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = 0;
    write_fd = is_available() ? get_fd() : 0;
}

int MulticastVazuPubChannel::send() {
    if (!is_available()) return SEND_IDLE;
    const int result = transmit();
    if (result == 0 || result == SEND_BLOCKED) return result;
    close(result);
    return SEND_BUSY;
}

int MulticastVazuPubChannel::transmit() {
    const Micros now = Clock::monotonic();
    int result = 0;
    const auto send_one = [&](std::span<const char> datagram) {
        result = write(datagram);
        if (result == 0) last_send_ = now;
        return result == 0;
    };

    auto unsent = controls_.begin();
    while (unsent != controls_.end() && send_one(bytes_of(unsent->header))) ++unsent;
    controls_.erase(controls_.begin(), unsent);

    for (auto& [flow_id, end_point] : end_points_) {
        if (result == 0) end_point.serve(now, send_one);
    }
    for (auto& [flow_id, end_point] : end_points_) end_point.get_flow()->prepare();
    return result;
}

int MulticastVazuPubChannel::send_raw(VazuPackage* package) {
    assert(reactor_->is_inside());
    const VazuPackage::Header& header = *package->get_header();
    PublishEndPoint* end_point = get_pub_item(header.flow_id);
    if (!end_point || end_point->get_port_count() == 0) return -1;
    if (const int result = write(bytes_of(header))) return result == SEND_BLOCKED ? -1 : close(result);
    last_send_ = Clock::monotonic();
    end_point->set_abandon_seq_num(header.sequence);
    return 0;
}

int MulticastVazuPubChannel::write(std::span<const char> datagram) {
    const int result = socket_.send(datagram.data(), datagram.size());
    if (result >= 0) return result > 0 ? 0 : CLOSE_SENT_NOTHING;
    if (errno == EAGAIN) return SEND_BLOCKED;
    return CLOSE_SEND_ERROR;
}

}  // namespace KeloBase
