#include "multicast_n/umulticastrecvhandler.h"

#include "protocol/closereason.h"

namespace KeloBase {

UMulticastRecvHandler::UMulticastRecvHandler(ChannelReactor* reactor, UMULTICAST::MulticastCallBack* callback,
                                             Micros alive_timeout)
    : reactor_(reactor),
      channel_(reactor, callback, alive_timeout),
      timer_(reactor->append_timer(MULTICAST_TIMER_ID, MULTICAST_TIMER_PERIOD, false, this)) {}

UMulticastRecvHandler::~UMulticastRecvHandler() {
    stop();
    reactor_->free_timer(timer_);
}

void UMulticastRecvHandler::register_address(const char* group, int port, const char* source, const char* interface) {
    reactor_->call([&] { group_ = {group, port, source, interface}; });
}

void UMulticastRecvHandler::start() {
    reactor_->call([this] { timer_->active = true; });
}

void UMulticastRecvHandler::stop() {
    reactor_->call([this] {
        timer_->active = false;
        channel_.close(CLOSE_ASKED);
    });
}

bool UMulticastRecvHandler::on_timer(int) {
    if (!channel_.is_joined()) {
        channel_.join(group_);
    } else if (!channel_.check_alive()) {
        channel_.close(CLOSE_GROUP_SILENT);
    }
    return true;
}

}  // namespace KeloBase
