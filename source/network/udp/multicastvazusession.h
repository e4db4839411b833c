#pragma once

#include <cstdint>

#include "network/reactor/handler.h"
#include "network/udp/multicastvazupubchannel.h"
#include "network/udp/multicastvazusubchannel.h"
#include "network/vazuclientsession.h"

namespace KeloBase {

/// Exchanges flows over a multicast group, in order and without loss: one port to receive on, one to send to.
///
/// Both channels are open, or neither. Whatever ends an open session, the upper session hears `on_disconnected` once,
/// when all is closed; no flow is started anew, and the session does not open again by itself. The registered callback
/// may close the session, but not delete it.
///
/// For the reactor's thread, except for the destructor.
class MulticastVazuSession final : public VazuClientSession, public Handler {
public:
    MulticastVazuSession(std::uint32_t subscriber_id, ChannelReactor* reactor, VazuClientSession* upper);

    /// Closes with reason 0, on the reactor's thread.
    ~MulticastVazuSession() override;

    /// For a session that is closed; `source` and `interface` as for `MulticastSocket`. Before this returns, the upper
    /// session hears `on_connected`, or `on_wrong_connect` with all closed again.
    bool open(const char* group, int sub_port, int pub_port, const char* source, const char* interface);

    /// Returns `reason`.
    int close(int reason) { return sub_channel_.close(reason); }

    /// See the channels. Before or after `open`; none of them closes the session.
    void publish(VazuFlow* flow, FlowReadCallback* callback = nullptr) { pub_channel_.publish(flow, callback); }
    void subscribe(VazuFlow* flow) { sub_channel_.subscribe(flow); }
    void subscribe(std::uint16_t flow_id, int count) { sub_channel_.subscribe(flow_id, count); }
    void set_heart_beat_time(unsigned ms);

    int send_raw(VazuPackage* package) { return pub_channel_.send_raw(package); }

    MulticastVazuSubChannel* get_channel() override { return &sub_channel_; }
    MulticastVazuPubChannel* get_publish_channel() { return &pub_channel_; }

    void on_connected() override;
    void on_disconnected(int reason) override;
    void on_wrong_connect() override;
    void on_asked(std::uint16_t flow_id) override;
    int on_event(int /*code*/, void* /*param*/) override { return -1; }

private:
    static constexpr int MULTICAST_SUBSCRIB_TIMER = 1;

    bool on_timer(int id) override;
    void shut();

    MulticastVazuPubChannel pub_channel_;
    MulticastVazuSubChannel sub_channel_;
    Timer* timer_ = nullptr;
};

}  // namespace KeloBase
