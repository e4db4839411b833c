#include "network/udp/multicastvazusubchannel.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstring>

namespace KeloBase {

constexpr int DATAGRAMS_PER_PASS = 8;

MulticastVazuSubChannel::MulticastVazuSubChannel(ChannelReactor* reactor, VazuClientSession* session,
                                                 MulticastVazuPubChannel* publisher, std::uint32_t subscriber_id)
    : MulticastVazuChannel(reactor, session), publisher_(publisher), subscriber_id_(subscriber_id) {}

bool MulticastVazuSubChannel::join(const char* group, int port, const char* source, const char* interface) {
    assert(reactor_->is_inside() && !is_valid());
    last_recv_ = Clock::monotonic();
    return enter(socket_.open() && socket_.join(group, port, source, interface));
}

void MulticastVazuSubChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = get_fd();
    write_fd = 0;
}

// ---- Subscriptions

void MulticastVazuSubChannel::subscribe(VazuFlow* flow) {
    renew(flow->get_flow_id()).flow = flow;
    check_sub_ack();
}

void MulticastVazuSubChannel::subscribe(std::uint16_t flow_id, int count) {
    renew(flow_id).own_count = static_cast<std::uint32_t>(count);
    check_sub_ack();
}

MulticastVazuSubChannel::SubItem* MulticastVazuSubChannel::get_sub_item(std::uint16_t flow_id) {
    const auto item = std::ranges::find(sub_items_, flow_id, &SubItem::flow_id);
    return item == sub_items_.end() ? nullptr : &*item;
}

MulticastVazuSubChannel::SubItem& MulticastVazuSubChannel::renew(std::uint16_t flow_id) {
    assert(reactor_->is_inside());
    SubItem* item = get_sub_item(flow_id);
    if (!item) item = &sub_items_.emplace_back();
    item->flow_id = flow_id;
    item->subscription = {};
    return *item;
}

bool MulticastVazuSubChannel::check_status() const {
    return sub_items_.empty() || !is_silent() || socket_.recv_avaliable(0) > 0;
}

// The acknowledgement first: a publisher never goes back behind the last one, and the count may have been lowered.
void MulticastVazuSubChannel::check_sub_ack() {
    if (!is_valid()) return;
    const Micros now = Clock::monotonic();
    for (SubItem& item : sub_items_) {
        if (item.subscription.take_ack(now)) publisher_->send_ack_req(subscriber_id_, item.flow_id, item.count());
        if (item.subscription.take_request(now)) {
            publisher_->send_subscribe_req(subscriber_id_, item.flow_id, item.count());
        }
    }
}

// ---- Receiving

int MulticastVazuSubChannel::recv() {
    for (int round = 0; round < DATAGRAMS_PER_PASS && is_valid(); ++round) {
        const int size = socket_.recv(buffer_, sizeof buffer_);
        if (size < 0) return errno == EAGAIN ? 0 : close(CLOSE_UDP_RECV_ERROR);
        if (size == 0) continue;
        if (const Micros now = Clock::monotonic(); sub_items_.empty() || !is_silent(now)) last_recv_ = now;
        on_datagram(static_cast<std::size_t>(size));
    }
    return 0;
}

void MulticastVazuSubChannel::on_datagram(std::size_t size) {
    auto* package = reinterpret_cast<VazuPackage::Header*>(buffer_);
    if (size == sizeof(ControlDatagram)) {
        on_control(*reinterpret_cast<const ControlDatagram*>(buffer_));
    } else if (size > sizeof *package && size <= MAX_PACKAGE_SIZE && size == package->size()) {
        on_data(package);
    }
}

void MulticastVazuSubChannel::on_control(const ControlDatagram& control) {
    if (is_silent()) return;
    const VazuPackage::Header& header = control.header;
    if (control.kind == ControlDatagram::SUBSCRIBE) {
        publisher_->on_subscribe_req(control.subscriber, header.flow_id, header.sequence);
    } else if (control.kind == ControlDatagram::ACK) {
        publisher_->on_ack(control.subscriber, header.flow_id, header.sequence);
    }
}

void MulticastVazuSubChannel::on_data(VazuPackage::Header* package) {
    SubItem* item = get_sub_item(package->flow_id);
    if (!item || VazuPackage::check_child_node(package) != 0) return;

    VazuFlow* flow = item->flow;
    char* room = flow ? flow->alloc(package->size()) : nullptr;
    const std::uint32_t count = flow ? static_cast<std::uint32_t>(flow->next_number()) : item->own_count;
    switch (item->subscription.judge(package->sequence, count, last_recv_)) {
    case UdpSubscription::Verdict::ask_again:
        publisher_->send_subscribe_req(subscriber_id_, item->flow_id, count);
        return;
    case UdpSubscription::Verdict::drop: return;
    case UdpSubscription::Verdict::store: break;
    }
    item->own_count = package->sequence;
    if (flow) {
        std::memcpy(room, package, package->size());
        flow->commit(package->size());
    }
    if (VazuSessionCallBack* call_back = session_->get_call_back()) call_back->on_package(package);
}

}  // namespace KeloBase
