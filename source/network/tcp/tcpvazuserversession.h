#pragma once

#include <memory>
#include <vector>

#include "network/reactor/handler.h"
#include "network/tcp/tcpvazuserverchannel.h"
#include "network/tcp/vazuserversession.h"

namespace KeloBase {

/// Serves one TCP address: keeps a client session for every connection, and deletes it within a second of its end.
///
/// `open` and `close` are for the reactor's thread; the rest for any.
class TcpVazuServerSession final : public VazuServerSession, public Handler {
public:
    TcpVazuServerSession(ChannelReactor* reactor, VazuServerSession* upper)
        : VazuServerSession(reactor, upper), channel_(reactor, this) {}

    /// Closes, on the reactor's thread.
    ~TcpVazuServerSession() override;

    /// False when it cannot listen there; that is not tried again.
    bool open(const char* ip, int port);

    /// Stops listening and deletes the client sessions; returns `reason`.
    int close(int reason);

    /// For every client that connects from now on. Flows of one client alone are given to its session's channel.
    void publish(VazuFlow* flow, FlowReadCallback* callback = nullptr);
    void subscribe(VazuFlow* flow);

    TcpVazuServerChannel* get_channel() { return &channel_; }

    VazuClientSession* create_client_session(int fd) override;
    void on_client_created(VazuClientSession* session) override;

private:
    static constexpr int CHECK_TIMER = 1;

    int on_event(int /*code*/, void* /*param*/) override { return -1; }
    bool on_timer(int id) override;

    TcpVazuServerChannel channel_;
    Timer* check_timer_ = nullptr;
    std::vector<std::unique_ptr<VazuClientSession>> clients_;
};

}  // namespace KeloBase
