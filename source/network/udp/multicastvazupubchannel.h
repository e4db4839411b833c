#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "network/udp/multicastvazuchannel.h"
#include "protocol/controldatagram.h"
#include "protocol/publishendpoint.h"

namespace KeloBase {

/// The sending half of a UDP session: serves the published flows, one package a datagram, and carries the control
/// datagrams of the receiving half. Those leave in the reactor's next channel phase, so asking for one never closes
/// anything.
class MulticastVazuPubChannel final : public MulticastVazuChannel {
public:
    MulticastVazuPubChannel(ChannelReactor* reactor, VazuClientSession* session);
    ~MulticastVazuPubChannel() override { drop_socket(); }

    bool bind(const char* group, int port, const char* interface);

    /// Forgets the subscribers and what was not sent.
    void drop_socket() override;

    /// A second flow with the same id is ignored.
    void publish(VazuFlow* flow, FlowReadCallback* callback) override;

    /// Sends no more of this flow, to nobody.
    void unpublish(std::uint16_t flow_id) { end_points_.erase(flow_id); }

    /// Null for a flow that is not published.
    PublishEndPoint* get_pub_item(std::uint16_t flow_id);

    /// True when something waits to be sent.
    bool is_available();

    /// From a subscriber; ignored for a flow that is not published.
    void on_subscribe_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count);
    void on_ack(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count);

    void send_subscribe_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count);
    void send_ack_req(std::uint32_t subscriber, std::uint16_t flow_id, std::uint32_t count);

    /// Sends a heartbeat unless something was sent within the heartbeat time.
    void send_heart_beat();

    /// Sends a package of a published flow now; it is passed over when its turn comes. 0, -1 when the flow has no
    /// subscriber or the socket is full, else the reason with which the channel has closed.
    int send_raw(VazuPackage* package);

    int recv() override;
    int send() override;

    using MulticastVazuChannel::get_fd;
    void get_fd(int& read_fd, int& write_fd) override;

private:
    void send_control(const ControlDatagram& datagram);

    // These return 0, `SEND_BLOCKED` or the reason to close with.
    int transmit();
    int write(std::span<const char> datagram);

    ChannelInformer informer_;
    std::map<std::uint16_t, PublishEndPoint> end_points_;
    std::vector<ControlDatagram> controls_;
    Micros last_send_ = 0;
};

}  // namespace KeloBase
