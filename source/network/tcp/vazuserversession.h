#pragma once

#include "network/reactor/channelreactor.h"
#include "network/vazuclientsession.h"

namespace KeloBase {

/// Hears of accepted connections, on the reactor's thread: a session hears it from its channel and tells its upper
/// session.
class VazuServerSession {
public:
    explicit VazuServerSession(ChannelReactor* reactor, VazuServerSession* upper = nullptr)
        : reactor_(reactor), upper_(upper) {}
    virtual ~VazuServerSession() = default;
    VazuServerSession(const VazuServerSession&) = delete;
    VazuServerSession& operator=(const VazuServerSession&) = delete;

    /// A new session that has taken `fd` over. An upper session may return null and leave `fd` to a plain one.
    virtual VazuClientSession* create_client_session(int fd) = 0;

    /// The channel's own session takes `session` over, and deletes it some time after its connection has ended. An
    /// upper session may close the server from here, but not delete it.
    virtual void on_client_created(VazuClientSession* session) = 0;

protected:
    ChannelReactor* const reactor_;
    VazuServerSession* const upper_;  // may be null
};

}  // namespace KeloBase
