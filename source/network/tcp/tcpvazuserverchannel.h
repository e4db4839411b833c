#pragma once

#include <vector>

#include "network/socket/tcpsocket.h"
#include "network/tcp/vazuserversession.h"
#include "network/vazuchannel.h"

namespace KeloBase {

/// A listening socket, and the flows that every connection accepted on it is given.
class TcpVazuServerChannel final : public VazuChannel {
public:
    TcpVazuServerChannel(ChannelReactor* reactor, VazuServerSession* session)
        : VazuChannel(reactor), session_(session) {}
    ~TcpVazuServerChannel() override { close(CLOSE_ASKED); }

    /// In place of an earlier address. Port 0 lets the system choose; the socket tells which.
    bool listen(const char* ip, int port);
    int close(int reason) override;

    /// For the connections that are accepted from now on.
    void publish(VazuFlow* flow, FlowReadCallback* callback) override { published_.push_back({flow, callback}); }
    void subscribe(VazuFlow* flow) override { subscribed_.push_back(flow); }

    /// Apply those flows to the channel of an accepted connection.
    void publish_flow(VazuChannel* client) const;
    void subscribe_flow(VazuChannel* client) const;

    TcpSocket* get_socket() override { return &socket_; }

    /// Accepts one connection.
    int recv() override;
    int send() override { return SEND_IDLE; }
    int get_fd() override { return socket_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override {
        read_fd = get_fd();
        write_fd = 0;
    }

private:
    struct PubItem {
        VazuFlow* flow;
        FlowReadCallback* callback;
    };

    VazuServerSession* const session_;
    TcpSocket socket_;
    std::vector<PubItem> published_;
    std::vector<VazuFlow*> subscribed_;
    VazuClientSession* newcomer_ = nullptr;  // while it is announced; a close meanwhile deletes it
};

}  // namespace KeloBase
