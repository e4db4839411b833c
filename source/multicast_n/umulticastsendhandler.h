#pragma once

#include "multicast_n/umulticastsendchannel.h"

namespace UMULTICAST {

class IMulticastSendHandler {
public:
    virtual ~IMulticastSendHandler() = default;

    /// For the next start.
    virtual void register_address(const char* group, int port, const char* interface) = 0;

    /// Binds, once: after a failure nothing is sent until the next start.
    virtual void start() = 0;
    virtual void stop() = 0;

    /// One datagram, on the caller's thread. The system's result, or -2 while it is not bound.
    virtual int send_direct(const char* data, int length) = 0;
};

}  // namespace UMULTICAST

namespace KeloBase {

/// Owns a send channel and sends its heartbeats. Any thread; all but the constructor and `send_direct` wait for the
/// reactor's, if it runs. The reactor must outlive it.
template <class SendChannel>
class MulticastSendHandler final : public Handler, public UMULTICAST::IMulticastSendHandler {
public:
    /// For `UMulticastSendHandler`. `flow` may be null, and must outlive it.
    MulticastSendHandler(ChannelReactor* reactor, CachedFlow* flow, Micros heartbeat_interval)
        : reactor_(reactor), channel_(reactor, flow, heartbeat_interval) {}

    /// For `SimpleUMulticastSendHandler`.
    MulticastSendHandler(Reactor* reactor, Micros heartbeat_interval)
        : reactor_(reactor), channel_(heartbeat_interval) {}

    ~MulticastSendHandler() override {
        stop();
        reactor_->free_timer(timer_);
    }

    void register_address(const char* group, int port, const char* interface) override {
        reactor_->call([&] { group_ = {group, port, nullptr, interface}; });
    }

    void start() override {
        reactor_->call([this] { timer_->active = channel_.bind(group_); });
    }

    void stop() override {
        reactor_->call([this] {
            timer_->active = false;
            channel_.close();
        });
    }

    int send_direct(const char* data, int length) override { return channel_.send_direct(data, length); }

private:
    bool on_timer(int) override {
        channel_.keep_alive();
        return true;
    }

    Reactor* const reactor_;
    MulticastGroup group_;
    SendChannel channel_;
    Timer* const timer_ = reactor_->append_timer(MULTICAST_TIMER_ID, MULTICAST_TIMER_PERIOD, false, this);
};

using UMulticastSendHandler = MulticastSendHandler<UMulticastSendChannel>;
using SimpleUMulticastSendHandler = MulticastSendHandler<SimpleMulticastSendChannel>;

}  // namespace KeloBase
