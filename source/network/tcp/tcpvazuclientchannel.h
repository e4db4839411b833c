#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/clock.h"
#include "network/socket/tcpsocket.h"
#include "network/vazuchannel.h"
#include "network/vazuclientsession.h"
#include "protocol/flowreader.h"
#include "protocol/packageframer.h"
#include "protocol/subscription.h"

namespace KeloBase {

/// One TCP connection between local flows and a peer; the same object serves every reconnection.
///
/// Published flows are sent as they are stored. Received bytes are read into one buffer, and each checked package is
/// copied into its flow: answers and returns take turns on the wire, so a read straight into a flow would mostly pick
/// the wrong one and copy more.
class TcpVazuClientChannel final : public VazuChannel, Handler {
public:
    TcpVazuClientChannel(ChannelReactor* reactor, VazuClientSession* session);
    ~TcpVazuClientChannel() override;

    /// Begins a connect, which holds nobody up. The session hears `on_connected` or `on_wrong_connect`, the latter
    /// perhaps before this returns false.
    bool connect(const char* ip, int port);

    /// Ends a connect that is still under way, as failed unless it has just succeeded.
    void connect_timeout();

    /// Takes over an accepted connection.
    void create(int fd);

    /// Drops what was not sent. Unless the connection was accepted, it also drops what the front's system has not
    /// acknowledged, which could otherwise arrive behind what the next connection brings, and starts the dialog flows
    /// anew. The session hears `on_disconnected` if it had heard `on_connected`.
    int close(int reason) override;

    /// A second flow with the same id is ignored.
    void publish(VazuFlow* flow, FlowReadCallback* callback) override;

    /// Asks at once when connected, and on every later connection. Call it again after changing the flow's count.
    void subscribe(VazuFlow* flow) override;
    bool is_subscribed(std::uint16_t flow_id) { return get_sub_item(flow_id) != nullptr; }

    /// `reader` is woken right after a published flow was sent from: the thread that will read the answer then gets up
    /// while the request travels, and not only when the answer is there.
    void wake_after_send(Inform* reader) { answer_reader_ = reader; }

    /// True pauses reception, until false or the next `connect`. Bytes that wait keep the reactor awake meanwhile.
    void set_blocking(bool blocking) { paused_ = blocking; }

    /// Sends a heartbeat unless something was sent within the last second, or waits to be.
    void send_heart_beat();

    /// When nothing waits to be sent: tells the peer that no more will come. Reception goes on until the peer, having
    /// read all, closes.
    void end_sending();

    /// Sends the subscribe requests that are due.
    void send_sub_req();

    /// True when something waits to be sent.
    bool is_available();

    /// True from `connect` on, until the connect fails or the connection ends.
    bool is_valid() const { return socket_.is_valid(); }
    bool is_connected() const { return connected_; }
    Micros get_last_recv_time() const { return last_recv_; }
    Micros get_last_data_time() const { return last_data_; }  ///< of a published flow, sent on this connection
    TcpSocket* get_socket() override { return &socket_; }

    int recv() override;
    int send() override;
    void send_early() override;
    int get_fd() override { return socket_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override;
    void joined_reactor() override;

private:
    struct PubItem {
        VazuFlow* flow;
        FlowReadCallback* callback;
        std::unique_ptr<FlowReader> reader;  // while the peer is subscribed
    };
    struct SubItem {
        VazuFlow* flow;
        Subscription subscription;
    };

    bool on_timer(int id) override;
    PubItem* get_pub_item(std::uint16_t flow_id);
    SubItem* get_sub_item(std::uint16_t flow_id);
    int continue_connect(bool last_chance);
    void establish();
    void drop_socket();
    void publish_staged();
    void send_control(std::uint16_t flow_id, int count);

    // These return the reason to close with, or 0.
    int receive(bool& more);
    int on_data(VazuPackage::Header* package);
    int on_control(const VazuPackage::Header& package);
    int transmit();
    int transmit(FlowReader& reader);
    int write(std::span<const char> bytes, std::size_t& written);

    std::span<const char> encrypt_package(std::span<const char> batch);

    VazuClientSession* const session_;
    TcpSocket socket_;
    bool accepted_ = false;
    bool connected_ = false;
    bool paused_ = false;
    bool sending_ended_ = false;

    // While the peer's system may not have all that published flows have sent, the connection would end by a reset,
    // also when the program is killed: else an order could arrive behind what the next connection brings.
    bool resets_ = false;
    Timer* acknowledge_timer_ = nullptr;

    Micros last_send_ = 0;
    Micros last_data_ = LONG_AGO;
    Micros last_recv_ = 0;
    Inform* answer_reader_ = nullptr;
    ChannelInformer informer_;

    PackageFramer framer_;
    std::vector<SubItem> sub_items_;
    bool sub_req_due_ = false;
    VazuFlow* staged_ = nullptr;  // within one read: packages of one flow that follow each other are published together

    VazuFlow control_flow_;
    std::vector<PubItem> pub_items_;  // the control flow first
    std::size_t turn_ = 0;            // the item that is served next
    std::vector<char> scrambled_;
    bool socket_full_ = false;  // the last write took nothing
    int send_failure_ = 0;      // the reason that the reactor is to close with

    // The rest of a package that the socket took only in part. Kept here, every reader always stands between packages,
    // so flows can take turns, be asked for again or begin to be scrambled at any moment.
    std::vector<char> half_sent_;
};

}  // namespace KeloBase
