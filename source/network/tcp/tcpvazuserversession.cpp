#include "network/tcp/tcpvazuserversession.h"

#include <cassert>
#include <utility>

#include "network/tcp/tcpvazuclientsession.h"

namespace KeloBase {

TcpVazuServerSession::~TcpVazuServerSession() {
    reactor_->call([this] { close(CLOSE_ASKED); });
}

bool TcpVazuServerSession::open(const char* ip, int port) {
    if (!channel_.listen(ip, port)) return false;
    if (!check_timer_) check_timer_ = reactor_->append_timer(CHECK_TIMER, SECOND, true, this);
    return true;
}

int TcpVazuServerSession::close(int reason) {
    assert(reactor_->is_inside());
    reactor_->free_timer(std::exchange(check_timer_, nullptr));
    channel_.close(reason);
    // Taken out first: each tells its upper session of the end, which may close the server again.
    const auto clients = std::exchange(clients_, {});
    return reason;
}

void TcpVazuServerSession::publish(VazuFlow* flow, FlowReadCallback* callback) {
    reactor_->call([=, this] { channel_.publish(flow, callback); });
}

void TcpVazuServerSession::subscribe(VazuFlow* flow) {
    reactor_->call([=, this] { channel_.subscribe(flow); });
}

VazuClientSession* TcpVazuServerSession::create_client_session(int fd) {
    if (VazuClientSession* session = upper_ ? upper_->create_client_session(fd) : nullptr) return session;
    auto* session = new TcpVazuClientSession(reactor_, nullptr);
    session->open(fd);
    return session;
}

void TcpVazuServerSession::on_client_created(VazuClientSession* session) {
    channel_.subscribe_flow(session->get_channel());
    channel_.publish_flow(session->get_channel());
    clients_.emplace_back(session);
    if (upper_) upper_->on_client_created(session);
}

bool TcpVazuServerSession::on_timer(int /*id*/) {
    std::erase_if(clients_, [](const auto& client) { return client->get_channel()->get_fd() == 0; });
    return true;
}

}  // namespace KeloBase
