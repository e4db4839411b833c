#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "network/socket/tcpsocket.h"
#include "network/udp/multicastvazusession.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// One UDP channel that a front has offered, with a request and an answer flow of its own. It is opened once, and takes
/// the requests of one login. For the trade reactor's thread, except for the writer and the flow.
///
/// Datagrams that arrive prove little: the network may pass one way only, and anybody can send to a group. So it also
/// closes when the front does not get on with the requests that wait, for ten seconds.
class UdpRequestChannel final : private VazuClientSession, private Handler {
public:
    /// `on_asked` is called whenever the front asks for requests, `on_lost` when the channel closes by itself.
    UdpRequestChannel(ChannelReactor* reactor, std::function<void()> on_asked, std::function<void()> on_lost);
    ~UdpRequestChannel() override { close(); }

    /// Without a `local_address` it uses the host's first interface, and there `known_address` if it can: the front may
    /// drop what comes from a stranger.
    void open(const Endpoint& group, std::string local_address, const std::string& known_address);
    void close() { session_.close(CLOSE_ASKED); }

    /// `call_back` is shown all that comes.
    void register_call_back(VazuSessionCallBack* call_back) { session_.register_call_back(call_back); }

    /// From now on it only brings answers: requests that the front has not taken are never sent, and none again.
    void end_requests();

    /// Any thread: the front has gone, though the channel may have yet to close.
    bool is_silent() { return session_.get_channel()->is_silent(); }

    /// True while it takes requests and the front has not confirmed all of them.
    bool has_outstanding();

    void subscribe(VazuFlow* flow) { session_.subscribe(flow); }
    void unsubscribe(VazuFlow* flow) { session_.get_channel()->unsubscribe(flow); }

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
    Timer* timer_ = nullptr;  // while it takes requests
    int confirmed_ = -1;      // at the last check
    int stalled_checks_ = 0;

    // Not recycled: the front may ask for any package again.
    VazuFlow request_flow_{
        VAZU_DIALOG_SUBJECT, MsgAllocator::LARGEST_SEGMENT, MsgAllocator::LARGEST_SEGMENT, nullptr, 0, false};
    VazuFlowWriter writer_{&request_flow_};
    VazuFlow dialog_flow_{VAZU_DIALOG_SUBJECT};
    MulticastVazuSession session_;
};

}  // namespace KeloBase
