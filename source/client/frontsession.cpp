#include "client/frontsession.h"

#include <cstdint>
#include <mutex>
#include <utility>

#include "network/socket/interfaces.h"

namespace KeloBase {

FrontSession::FrontSession(ChannelReactor* reactor, Endpoint front, bool encrypt, Events events)
    : ClientSession(reactor, std::move(front), encrypt), events_(events) {}

void FrontSession::acknowledge(int connection) {
    std::lock_guard lock(mutex_);
    acknowledged_ = connection;
}

bool FrontSession::is_in_step() {
    std::lock_guard lock(mutex_);
    return in_step();
}

void FrontSession::log_in() {
    std::lock_guard lock(mutex_);
    logged_in_ = in_step();
}

void FrontSession::log_out() {
    std::lock_guard lock(mutex_);
    logged_in_ = false;
}

bool FrontSession::switch_addr(const Endpoint& front) {
    bool switched = false;
    reactor_->call([&] {
        switched = started_ && !get_channel()->is_valid();
        if (!switched) return;
        tcp_.close(CLOSE_ASKED);
        tcp_.open(front.host.c_str(), front.port);
    });
    return switched;
}

bool FrontSession::drops_late() {
    return events_.reactor->is_inside() && acknowledged_ != -1 && !in_step() &&
           late_logins_.drops(acknowledged_, Clock::monotonic());
}

Terminal FrontSession::get_terminal(bool print_unusable) const {
    if (local_.host.empty()) return {};
    return {local_, get_mac_address(local_.host, print_unusable)};
}

void FrontSession::Events::post(Event event, int param) const {
    reactor->append_event(first_code + event, reinterpret_cast<void*>(std::intptr_t{param}), nullptr, handler);
}

// A login that follows `Init` at once finds the connect still under way, but its address chosen.
void FrontSession::on_started() {
    if (get_channel()->is_valid()) local_ = get_channel()->get_socket()->get_local();
}

void FrontSession::on_up() {
    local_ = get_channel()->get_socket()->get_local();
    connection_ = dialog_flow_.get_run();
    late_logins_.on_connected(Clock::monotonic());
    greet();
    events_.post(CONNECTED, connection_);
}

void FrontSession::on_down(int reason) {
    late_logins_.on_disconnected(connection_, Clock::monotonic());
    logged_in_ = false;
    local_ = {};
    if (reason != CLOSE_ASKED) events_.post(LOST, reason);
}

void FrontSession::on_wrong_open() {
    std::lock_guard lock(mutex_);
    local_ = {};
}

void FrontSession::on_wrong_connect() { events_.post(WRONG_CONNECT, 0); }

}  // namespace KeloBase
