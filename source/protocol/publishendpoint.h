#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <span>

#include "base/clock.h"
#include "base/flownumber.h"
#include "protocol/publishport.h"
#include "protocol/vazuflow.h"

namespace KeloBase {

/// Decides which packages of one flow a UDP publisher sends, for any number of subscribers. Everybody hears every
/// datagram, so those who are near each other share one of at most `MOST_PORTS` read positions.
///
/// A `count` is the number of packages that a subscriber holds; a message with more than the flow has is ignored.
class PublishEndPoint {
public:
    static constexpr std::size_t MOST_PORTS = 10;
    static constexpr int PACKAGES_PER_PASS = 2;  ///< of each port, so that one who lags cannot crowd out the others
    static constexpr Micros SUBSCRIBER_TIMEOUT = 5 * SECOND;

    /// `inform` and `callback` are for its readers, and may be null.
    PublishEndPoint(VazuFlow* flow, Inform* inform, FlowReadCallback* callback)
        : flow_(flow), inform_(inform), callback_(callback) {}

    VazuFlow* get_flow() const { return flow_; }
    std::size_t get_port_count() const { return ports_.size(); }

    /// The highest count that any subscriber has asked from or acknowledged; -1 before the first has asked.
    int get_confirmed() const { return confirmed_; }

    /// True when the subscriber is served.
    bool on_subscribe_req(std::uint32_t subscriber, std::uint32_t count, Micros now);

    /// From a subscriber that has not asked, or was dropped, it confirms and does nothing else.
    void on_ack(std::uint32_t subscriber, std::uint32_t count, Micros now);

    /// For requests, which must not be executed twice: whoever asks again for what it has confirmed itself is ignored,
    /// and so is a new subscriber that asks for what anybody has confirmed.
    void serve_once() { once_ = true; }

    /// The package has left by another way.
    void set_abandon_seq_num(std::uint32_t sequence);

    void drop_subscribers();

    /// True when a port has a package to send.
    bool is_available();

    /// One pass: offers packages to `bool send(std::span<const char>)`. One that it refuses ends the pass, and is
    /// offered again in the next.
    template <class Send>
    void serve(Micros now, Send send) {
        clean_timeout_subscriber(now);
        for (PublishPort& port : ports_) {
            for (int sent = 0; sent < PACKAGES_PER_PASS; ++sent) {
                const std::span<char> package = port.next_package();
                if (package.empty()) break;
                if (!send(package)) return;
                port.sent(package);
            }
        }
    }

private:
    struct PublishInfo {
        Micros heard = 0;
        int confirmed = 0;
        std::optional<int> acknowledged;
        PublishPort* port = nullptr;
    };

    bool is_written(std::uint32_t count) const { return !is_before(flow_->get_count(), static_cast<int>(count)); }
    PublishPort* get_publish_port(const PublishInfo& info, int count);
    void clean_timeout_subscriber(Micros now);

    VazuFlow* const flow_;
    Inform* const inform_;
    FlowReadCallback* const callback_;
    std::list<PublishPort> ports_;
    std::map<std::uint32_t, PublishInfo> subscribers_;
    int confirmed_ = -1;
    bool once_ = false;
};

}  // namespace KeloBase
