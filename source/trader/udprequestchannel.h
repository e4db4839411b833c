#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "network/socket/tcpsocket.h"
#include "network/udp/multicastvazusession.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// One UDP channel that a front has offered, with a request and an answer flow of its own. It is opened once; what it
/// has not sent when it closes is never sent. For the trade reactor's thread, except for the writer and the flow.
class UdpRequestChannel final : private VazuClientSession {
public:
    /// `on_lost` is called when the channel closes by itself.
    UdpRequestChannel(ChannelReactor* reactor, std::function<void()> on_lost)
        : VazuClientSession(reactor), on_lost_(std::move(on_lost)), session_(0, reactor, this) {
        session_.publish(&request_flow_);
        session_.subscribe(&dialog_flow_);
    }

    bool open(const Endpoint& group, const std::string& local_address) {
        const int send_port = std::min(group.port, UINT16_MAX) + 1;
        return session_.open(group.host.c_str(), group.port, send_port, "", local_address.c_str());
    }

    void close() { session_.close(CLOSE_ASKED); }
    void subscribe(VazuFlow* flow) { session_.subscribe(flow); }

    VazuFlowWriter* get_writer() { return &writer_; }
    VazuFlow* get_dialog_sub_flow() { return &dialog_flow_; }

private:
    void on_connected() override {}
    void on_wrong_connect() override {}
    void on_disconnected(int reason) override {
        if (reason != CLOSE_ASKED) on_lost_();
    }
    VazuChannel* get_channel() override { return session_.get_channel(); }

    const std::function<void()> on_lost_;

    // Not recycled: the front may ask for any package again.
    VazuFlow request_flow_{
        VAZU_DIALOG_SUBJECT, MsgAllocator::LARGEST_SEGMENT, MsgAllocator::LARGEST_SEGMENT, nullptr, 0, false};
    VazuFlowWriter writer_{&request_flow_};
    VazuFlow dialog_flow_{VAZU_DIALOG_SUBJECT};
    MulticastVazuSession session_;
};

}  // namespace KeloBase
