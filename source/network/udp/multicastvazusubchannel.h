#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "network/udp/multicastvazuchannel.h"
#include "network/udp/multicastvazupubchannel.h"
#include "protocol/udpsubscription.h"

namespace KeloBase {

/// The receiving half of a UDP session: stores the packages of the subscribed flows in order and asks for what is
/// missing. Anybody can send to a group, so whatever is not a sound datagram is dropped and closes nothing.
class MulticastVazuSubChannel final : public MulticastVazuChannel {
public:
    /// `publisher` sends for this channel, and is handed the requests of other subscribers.
    MulticastVazuSubChannel(ChannelReactor* reactor, VazuClientSession* session, MulticastVazuPubChannel* publisher,
                            std::uint32_t subscriber_id);
    ~MulticastVazuSubChannel() override { drop_socket(); }

    bool join(const char* group, int port, const char* source, const char* interface);

    /// Asks at once when open. Call it again after changing the flow's count.
    void subscribe(VazuFlow* flow) override;

    /// The same for packages that only the session's callback gets. A flow given earlier stays, with its own count.
    void subscribe(std::uint16_t flow_id, int count);

    /// Takes no more of this flow.
    void unsubscribe(VazuFlow* flow) { std::erase_if(sub_items_, [=](auto& item) { return item.flow == flow; }); }

    /// Any thread: nothing has been read for ten heartbeat times. While something is subscribed that is final, since the
    /// publisher has gone by then: what waited through a pause of the program is read, but is no sign of life, and its
    /// requests are not served.
    bool is_silent(Micros now = Clock::monotonic()) const {
        return now - last_recv_ > HEART_BEATS_OF_SILENCE * heart_beat_time_;
    }

    /// False when something is subscribed, the publisher is silent, and all that waited has been read.
    bool check_status() const;

    /// Sends the acknowledgements and subscribe requests that are due.
    void check_sub_ack();

    int recv() override;
    int send() override { return SEND_IDLE; }

    using MulticastVazuChannel::get_fd;
    void get_fd(int& read_fd, int& write_fd) override;

private:
    static constexpr int HEART_BEATS_OF_SILENCE = 10;

    struct SubItem {
        std::uint16_t flow_id = 0;
        VazuFlow* flow = nullptr;
        std::uint32_t own_count = 0;  // counts only while there is no flow
        UdpSubscription subscription;

        std::uint32_t count() const { return flow ? static_cast<std::uint32_t>(flow->get_count()) : own_count; }
    };

    SubItem* get_sub_item(std::uint16_t flow_id);
    SubItem& renew(std::uint16_t flow_id);
    void on_datagram(std::size_t size);
    void on_control(const ControlDatagram& control);
    void on_data(VazuPackage::Header* package);

    MulticastVazuPubChannel* const publisher_;
    const std::uint32_t subscriber_id_;
    std::vector<SubItem> sub_items_;
    std::atomic<Micros> last_recv_{0};
    alignas(8) char buffer_[MAX_PACKAGE_SIZE + 8];  // longer than a package, so that a cut datagram is never one
};

}  // namespace KeloBase
