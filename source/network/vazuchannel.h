#pragma once

#include "network/reactor/channel.h"
#include "network/reactor/channelreactor.h"
#include "network/socket/basesocket.h"
#include "protocol/closereason.h"
#include "protocol/vazuflow.h"

namespace KeloBase {

/// A channel that carries flows. For its reactor's thread only; the flows must outlive it.
class VazuChannel : public Channel {
public:
    explicit VazuChannel(ChannelReactor* reactor) : reactor_(reactor) {}

    virtual BaseSocket* get_socket() = 0;

    /// Returns `reason`. Does nothing when the channel is closed already.
    virtual int close(int reason) = 0;

    /// The flow is sent once the peer asks for it, from where the peer asks. `callback` may be null.
    virtual void publish(VazuFlow* /*flow*/, FlowReadCallback* /*callback*/) {}

    /// The peer is asked for what follows the flow's count, and its packages of that flow id are stored there.
    virtual void subscribe(VazuFlow* /*flow*/) {}

    void heart_beat_timeout() { close(CLOSE_SILENCE); }

protected:
    ChannelReactor* const reactor_;
};

}  // namespace KeloBase
