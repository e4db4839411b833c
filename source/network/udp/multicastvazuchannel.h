#pragma once

#include <cassert>

#include "base/clock.h"
#include "network/socket/multicastsocket.h"
#include "network/vazuchannel.h"
#include "network/vazuclientsession.h"

namespace KeloBase {

/// What the two channels of a `MulticastVazuSession` have in common.
class MulticastVazuChannel : public VazuChannel {
public:
    MulticastVazuChannel(ChannelReactor* reactor, VazuClientSession* session)
        : VazuChannel(reactor), session_(session) {}

    /// The session hears `on_disconnected`.
    int close(int reason) final {
        assert(reactor_->is_inside());
        if (!is_valid()) return reason;
        drop_socket();
        session_->on_disconnected(reason);
        return reason;
    }

    /// Closes without telling anybody.
    virtual void drop_socket() {
        if (!is_valid()) return;
        reactor_->delete_channel(this);
        socket_.close();
    }

    /// Ignores a second or less.
    void set_heart_beat_time(unsigned ms) {
        if (ms * MILLISECOND > SECOND) heart_beat_time_ = ms * MILLISECOND;
    }

    bool is_valid() const { return socket_.is_valid(); }
    MulticastSocket* get_socket() final { return &socket_; }

    using Channel::get_fd;
    int get_fd() final { return socket_.get_fd(); }

protected:
    /// Ends an attempt to open: joins the reactor, or closes the socket. Returns `opened`.
    bool enter(bool opened) {
        if (opened) {
            reactor_->append_channel(this);
        } else {
            socket_.close();
        }
        return opened;
    }

    VazuClientSession* const session_;
    MulticastSocket socket_;
    Micros heart_beat_time_ = SECOND;
};

}  // namespace KeloBase
