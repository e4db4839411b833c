#include "trader/udprequestchannel.h"

#include <algorithm>
#include <utility>

#include "network/socket/interfaces.h"

namespace KeloBase {

// Counted in checks, not by the clock: a thread that was held up has not read the front's answer yet.
constexpr Micros CHECK_INTERVAL = 500 * MILLISECOND;
constexpr int MOST_STALLED_CHECKS = 20;

UdpRequestChannel::UdpRequestChannel(ChannelReactor* reactor, std::function<void()> on_asked,
                                     std::function<void()> on_lost)
    : VazuClientSession(reactor),
      on_asked_(std::move(on_asked)),
      on_lost_(std::move(on_lost)),
      session_(0, reactor, this) {
    session_.publish(&request_flow_);
    get_requests().serve_once();
    session_.subscribe(&dialog_flow_);
}

void UdpRequestChannel::open(const Endpoint& group, std::string local_address, const std::string& known_address) {
    const int send_port = std::min(group.port, UINT16_MAX) + 1;
    if (local_address.empty() || local_address == "0.0.0.0") {
        // Else the system would choose where to send, and perhaps not the interface on which the group is joined.
        const char* first = session_.get_channel()->get_socket()->choose_adapter(nullptr);
        local_address = first ? first : "";
        if (get_interface_name(local_address) == get_interface_name(known_address)) local_address = known_address;
    }
    session_.open(group.host.c_str(), group.port, send_port, "", local_address.c_str());
}

void UdpRequestChannel::on_connected() { timer_ = reactor_->append_timer(0, CHECK_INTERVAL, true, this); }

void UdpRequestChannel::on_disconnected(int reason) {
    reactor_->free_timer(std::exchange(timer_, nullptr));
    if (reason != CLOSE_ASKED) on_lost_();
}

void UdpRequestChannel::end_requests() {
    reactor_->free_timer(std::exchange(timer_, nullptr));
    session_.get_publish_channel()->unpublish(VAZU_DIALOG_SUBJECT);
}

bool UdpRequestChannel::has_outstanding() {
    return timer_ && std::max(get_requests().get_confirmed(), 0) < request_flow_.get_count();
}

bool UdpRequestChannel::on_timer(int /*id*/) {
    const int confirmed = get_requests().get_confirmed();
    const bool moved = std::exchange(confirmed_, confirmed) != confirmed;
    stalled_checks_ = moved || !has_outstanding() ? 0 : stalled_checks_ + 1;
    if (stalled_checks_ > MOST_STALLED_CHECKS) session_.close(CLOSE_SILENCE);
    return true;
}

}  // namespace KeloBase
