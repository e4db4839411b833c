#include "network/tcp/tcpvazuclientsession.h"

#include <cassert>
#include <utility>

namespace KeloBase {

TcpVazuClientSession::TcpVazuClientSession(ChannelReactor* reactor, VazuClientSession* upper)
    : VazuClientSession(reactor, upper), channel_(reactor, this) {}

TcpVazuClientSession::~TcpVazuClientSession() {
    reactor_->call([this] { close(CLOSE_ASKED); });
}

bool TcpVazuClientSession::open(const char* host, int port) {
    assert(reactor_->is_inside());
    host_ = host ? host : "";
    port_ = port;
    start_timer(HEART_BEAT_TIMER, SECOND, true);
    start_timer(CONNECT_TIMER, SECOND, false);
    if (reactor_->get_profile().receive_timeout) start_timer(HEART_BEAT_TIMEOUT_TIMER, HEART_BEAT_TIMEOUT, false);
    opening_ = true;
    attempt();
    return true;
}

bool TcpVazuClientSession::open(int fd) {
    assert(reactor_->is_inside());
    // A library whose clients do not watch for silence sends its own clients no heartbeats either.
    if (reactor_->get_profile().receive_timeout) start_timer(HEART_BEAT_TIMER, SECOND, true);
    start_timer(HEART_BEAT_TIMEOUT_TIMER, HEART_BEAT_TIMEOUT, false);
    channel_.create(fd);
    return true;
}

int TcpVazuClientSession::close(int reason) {
    assert(reactor_->is_inside());
    for (TimerId id : {HEART_BEAT_TIMER, CONNECT_TIMER, HEART_BEAT_TIMEOUT_TIMER, CONNECT_LIMIT_TIMER}) free_timer(id);
    return channel_.close(reason);
}

void TcpVazuClientSession::publish(VazuFlow* flow, FlowReadCallback* callback) {
    reactor_->call([=, this] { channel_.publish(flow, callback); });
}

void TcpVazuClientSession::subscribe(VazuFlow* flow) {
    reactor_->call([=, this] { channel_.subscribe(flow); });
}

void TcpVazuClientSession::attempt() {
    if (channel_.is_valid()) return;
    start_timer(CONNECT_LIMIT_TIMER, TcpSocket::CONNECT_LIMIT_MS * MILLISECOND, true);
    channel_.connect(host_.c_str(), port_);
}

void TcpVazuClientSession::on_created() {
    if (upper_) upper_->on_created();
}

void TcpVazuClientSession::on_connected() {
    opening_ = false;
    free_timer(CONNECT_LIMIT_TIMER);
    switch_timer(CONNECT_TIMER, false);
    switch_timer(HEART_BEAT_TIMEOUT_TIMER, true);
    start_timer(SUBSCRIBE_TIMER, SECOND, true);
    if (upper_) upper_->on_connected();
}

void TcpVazuClientSession::on_disconnected(int reason) {
    free_timer(SUBSCRIBE_TIMER);
    switch_timer(CONNECT_TIMER, reason != CLOSE_ASKED);
    switch_timer(HEART_BEAT_TIMEOUT_TIMER, false);
    if (upper_) upper_->on_disconnected(reason);
}

void TcpVazuClientSession::on_wrong_connect() {
    free_timer(CONNECT_LIMIT_TIMER);
    switch_timer(CONNECT_TIMER, true);
    if (!upper_) return;
    if (std::exchange(opening_, false)) return upper_->on_wrong_open();
    upper_->on_wrong_connect();
}

bool TcpVazuClientSession::on_timer(int id) {
    switch (id) {
    case HEART_BEAT_TIMER: channel_.send_heart_beat(); break;
    case CONNECT_TIMER: attempt(); break;
    case SUBSCRIBE_TIMER: channel_.send_sub_req(); break;
    case CONNECT_LIMIT_TIMER: channel_.connect_timeout(); break;
    case HEART_BEAT_TIMEOUT_TIMER:
        if (is_silent()) channel_.heart_beat_timeout();
        break;
    }
    return true;
}

// Timers come before reads, so bytes may be waiting when it was the reactor that was held up.
bool TcpVazuClientSession::is_silent() {
    return Clock::monotonic() - channel_.get_last_recv_time() > HEART_BEAT_TIMEOUT &&
           channel_.get_socket()->recv_avaliable(0) <= 0;
}

void TcpVazuClientSession::start_timer(TimerId id, Micros interval, bool active) {
    if (!timers_[id]) timers_[id] = reactor_->append_timer(id, interval, active, this);
}

void TcpVazuClientSession::switch_timer(TimerId id, bool active) {
    if (timers_[id]) timers_[id]->active = active;
}

void TcpVazuClientSession::free_timer(TimerId id) { reactor_->free_timer(std::exchange(timers_[id], nullptr)); }

}  // namespace KeloBase
