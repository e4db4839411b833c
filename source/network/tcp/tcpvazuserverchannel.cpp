#include "network/tcp/tcpvazuserverchannel.h"

#include <cassert>
#include <utility>

#include "base/descriptor.h"

namespace KeloBase {

constexpr int BACKLOG = 5;

bool TcpVazuServerChannel::listen(const char* ip, int port) {
    assert(reactor_->is_inside());
    close(CLOSE_ASKED);
    if (socket_.open() && socket_.set_blocking(false) && socket_.bind(ip, port) && socket_.listen(BACKLOG)) {
        reactor_->append_channel(this);
        return true;
    }
    socket_.close();
    return false;
}

int TcpVazuServerChannel::close(int reason) {
    if (!socket_.is_valid()) return reason;
    assert(reactor_->is_inside());
    reactor_->delete_channel(this);
    socket_.close();
    newcomer_ = nullptr;
    return reason;
}

void TcpVazuServerChannel::publish_flow(VazuChannel* client) const {
    for (const PubItem& item : published_) client->publish(item.flow, item.callback);
}

void TcpVazuServerChannel::subscribe_flow(VazuChannel* client) const {
    for (VazuFlow* flow : subscribed_) client->subscribe(flow);
}

int TcpVazuServerChannel::recv() {
    // The reactor has done the waiting, and a listed channel must not have its socket closed under it.
    int fd = socket_.BaseSocket::accept();
    if (fd == 0) return 0;
    newcomer_ = session_->create_client_session(fd);
    if (!newcomer_) {
        close_descriptor(fd);
        return 0;
    }
    session_->on_client_created(newcomer_);
    if (newcomer_) std::exchange(newcomer_, nullptr)->on_created();
    return 0;
}

}  // namespace KeloBase
