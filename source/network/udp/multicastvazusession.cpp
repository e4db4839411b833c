#include "network/udp/multicastvazusession.h"

#include <utility>

namespace KeloBase {

constexpr Micros CHECK_INTERVAL = 500 * MILLISECOND;

MulticastVazuSession::MulticastVazuSession(std::uint32_t subscriber_id, ChannelReactor* reactor,
                                           VazuClientSession* upper)
    : VazuClientSession(reactor, upper),
      pub_channel_(reactor, this),
      sub_channel_(reactor, this, &pub_channel_, subscriber_id) {}

MulticastVazuSession::~MulticastVazuSession() {
    reactor_->call([this] { close(CLOSE_ASKED); });
}

bool MulticastVazuSession::open(const char* group, int sub_port, int pub_port, const char* source,
                                const char* interface) {
    const bool opened =
        pub_channel_.bind(group, pub_port, interface) && sub_channel_.join(group, sub_port, source, interface);
    if (opened) {
        on_connected();
    } else {
        on_wrong_connect();
    }
    return opened;
}

void MulticastVazuSession::set_heart_beat_time(unsigned ms) {
    pub_channel_.set_heart_beat_time(ms);
    sub_channel_.set_heart_beat_time(ms);
}

void MulticastVazuSession::on_connected() {
    timer_ = reactor_->append_timer(MULTICAST_SUBSCRIB_TIMER, CHECK_INTERVAL, true, this);
    sub_channel_.check_sub_ack();
    if (upper_) upper_->on_connected();
}

void MulticastVazuSession::on_disconnected(int reason) {
    shut();
    if (upper_) upper_->on_disconnected(reason);
}

void MulticastVazuSession::on_wrong_connect() {
    shut();
    if (upper_) upper_->on_wrong_connect();
}

void MulticastVazuSession::on_asked(std::uint16_t flow_id) {
    if (upper_) upper_->on_asked(flow_id);
}

void MulticastVazuSession::shut() {
    reactor_->free_timer(std::exchange(timer_, nullptr));
    sub_channel_.drop_socket();
    pub_channel_.drop_socket();
}

bool MulticastVazuSession::on_timer(int /*id*/) {
    if (sub_channel_.check_status()) {
        sub_channel_.check_sub_ack();
        pub_channel_.send_heart_beat();
    } else {
        sub_channel_.heart_beat_timeout();
    }
    return true;
}

}  // namespace KeloBase
