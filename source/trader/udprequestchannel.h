#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "network/socket/tcpsocket.h"
#include "network/udp/multicastvazusession.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// One UDP channel that a front has offered, with a request and an answer flow of its own. It is opened once; what it
/// has not sent when it closes is never sent. For the trade reactor's thread, except for the writer and the flow.
///
/// Datagrams that arrive prove little: the network may pass one way only, and anybody can send to a group. So it also
/// closes when the front does not ask for the requests, or does not get on with those that wait, for ten seconds.
class UdpRequestChannel final : private VazuClientSession, private Handler {
public:
    /// `on_asked` is called whenever the front asks for requests, `on_lost` when the channel closes by itself.
    UdpRequestChannel(ChannelReactor* reactor, std::function<void()> on_asked, std::function<void()> on_lost);
    ~UdpRequestChannel() override { close(); }

    void open(const Endpoint& group, const std::string& local_address);
    void close() { session_.close(CLOSE_ASKED); }
    bool is_open() const { return session_.is_open(); }

    /// True while it is open and the front has not confirmed all requests.
    bool has_outstanding();

    /// Gives up the requests that the front has not taken, and sends none again to one that starts afresh.
    void drop_requests() { get_requests().begin(); }

    void subscribe(VazuFlow* flow) { session_.subscribe(flow); }

    VazuFlowWriter* get_writer() { return &writer_; }
    VazuFlow* get_dialog_sub_flow() { return &dialog_flow_; }

private:
    void on_connected() override;
    void on_wrong_connect() override {}
    void on_disconnected(int reason) override;
    void on_asked(std::uint16_t /*flow_id*/) override { on_asked_(); }
    VazuChannel* get_channel() override { return session_.get_channel(); }
    bool on_timer(int id) override;
    PublishEndPoint& get_requests() { return *session_.get_publish_channel()->get_pub_item(VAZU_DIALOG_SUBJECT); }

    const std::function<void()> on_asked_;
    const std::function<void()> on_lost_;
    Timer* timer_ = nullptr;
    int confirmed_ = -1;  // at the last check
    int stalled_checks_ = 0;

    // Not recycled: the front may ask for any package again.
    VazuFlow request_flow_{
        VAZU_DIALOG_SUBJECT, MsgAllocator::LARGEST_SEGMENT, MsgAllocator::LARGEST_SEGMENT, nullptr, 0, false};
    VazuFlowWriter writer_{&request_flow_};
    VazuFlow dialog_flow_{VAZU_DIALOG_SUBJECT};
    MulticastVazuSession session_;
};

}  // namespace KeloBase
