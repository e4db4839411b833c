#pragma once

#include "multicast_n/umulticastrecvchannel.h"

namespace UMULTICAST {

class IMulticastRecvHandler {
public:
    virtual ~IMulticastRecvHandler() = default;

    /// For the next join. With a `source`, only what comes from that address and from the group's port is heard.
    /// Without an `interface` that the host has, the joins go round its adapters.
    virtual void register_address(const char* group, int port, const char* source, const char* interface) = 0;

    /// The first join follows within a second. One that fails is repeated every second.
    virtual void start() = 0;

    /// Leaves the group without a callback; none runs after it.
    virtual void stop() = 0;
};

}  // namespace UMULTICAST

namespace KeloBase {

/// Keeps a receiver in its group: joins, leaves when the group has been silent for `alive_timeout`, and joins again a
/// second later.
///
/// Any thread; all but the constructor wait for the reactor's, if it runs. Reactor and callback must outlive it.
class UMulticastRecvHandler final : public Handler, public UMULTICAST::IMulticastRecvHandler {
public:
    /// The reason that `on_exit_mcast_group` is given.
    static constexpr int CLOSE_GROUP_SILENT = -1;

    UMulticastRecvHandler(ChannelReactor* reactor, UMULTICAST::MulticastCallBack* callback, Micros alive_timeout);
    ~UMulticastRecvHandler() override;

    void register_address(const char* group, int port, const char* source, const char* interface) override;
    void start() override;
    void stop() override;

private:
    bool on_timer(int id) override;

    ChannelReactor* const reactor_;
    MulticastGroup group_;
    UMulticastRecvChannel channel_;
    Timer* const timer_;
};

}  // namespace KeloBase
