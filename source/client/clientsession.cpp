#include "client/clientsession.h"

#include <mutex>
#include <utility>

namespace KeloBase {

ClientSession::ClientSession(ChannelReactor* reactor, Endpoint address, bool encrypt)
    : VazuClientSession(reactor), tcp_(reactor, this), address_(std::move(address)) {
    request_flow_.wipe_when_freed();
    tcp_.get_channel()->set_encrypt(encrypt);
    tcp_.subscribe(&dialog_flow_);
    tcp_.publish(&request_flow_);
}

void ClientSession::start() {
    reactor_->call([this] {
        if (std::exchange(started_, true)) return;
        tcp_.open(address_.host.c_str(), address_.port);
        std::lock_guard lock(mutex_);
        on_started();
    });
}

void ClientSession::stop() {
    reactor_->call([this] {
        started_ = false;
        tcp_.close(CLOSE_ASKED);
    });
}

void ClientSession::on_connected() {
    std::lock_guard lock(mutex_);
    connected_ = true;
    on_up();
}

void ClientSession::on_disconnected(int reason) {
    std::lock_guard lock(mutex_);
    connected_ = false;
    // The channel has done so already, but without the mutex: a request admitted since then would travel first on the
    // next connection, ahead of the login.
    request_flow_.create();
    on_down(reason);
}

}  // namespace KeloBase
