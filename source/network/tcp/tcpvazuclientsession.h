#pragma once

#include <string>

#include "network/reactor/handler.h"
#include "network/tcp/tcpvazuclientchannel.h"
#include "network/vazuclientsession.h"

namespace KeloBase {

/// Keeps one TCP channel connected to one address: connects, sends heartbeats, notices a silent peer, and after a loss
/// or a failed connect tries again every second. The upper session hears all of it.
///
/// `open` and `close` are for the reactor's thread; the rest for any.
class TcpVazuClientSession final : public VazuClientSession, public Handler {
public:
    static constexpr Micros HEART_BEAT_TIMEOUT = 10 * SECOND;

    TcpVazuClientSession(ChannelReactor* reactor, VazuClientSession* upper);

    /// Closes with reason 0, on the reactor's thread.
    ~TcpVazuClientSession() override;

    /// For a session that is closed. Always true: a failure is tried again.
    bool open(const char* host, int port);

    /// Takes over an accepted connection, which is not made again when it ends.
    bool open(int fd);

    /// Idle until the next `open`; returns `reason`.
    int close(int reason);

    /// See `VazuChannel`. Carried out on the reactor's thread, and done when they return.
    void publish(VazuFlow* flow, FlowReadCallback* callback = nullptr);
    void subscribe(VazuFlow* flow);

    TcpVazuClientChannel* get_channel() override { return &channel_; }

    void on_created() override;
    void on_connected() override;
    void on_disconnected(int reason) override;
    void on_wrong_connect() override;
    int on_event(int /*code*/, void* /*param*/) override { return -1; }

private:
    enum TimerId {
        HEART_BEAT_TIMER = 1,
        CONNECT_TIMER,
        SUBSCRIBE_TIMER,
        HEART_BEAT_TIMEOUT_TIMER,
        CONNECT_LIMIT_TIMER
    };

    bool on_timer(int id) override;
    void attempt();
    bool is_silent();
    void start_timer(TimerId id, Micros interval, bool active);
    void switch_timer(TimerId id, bool active);
    void free_timer(TimerId id);

    std::string host_;
    int port_ = 0;
    bool opening_ = false;  // the first connect of an `open` is under way
    TcpVazuClientChannel channel_;
    Timer* timers_[CONNECT_LIMIT_TIMER + 1] = {};
};

}  // namespace KeloBase
