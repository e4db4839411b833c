#pragma once

#include <memory>
#include <optional>

#include "front/flow.h"
#include "front/loop.h"
#include "front/wire.h"

namespace front {

/// The two control datagrams. `count` is how many packages of the flow their sender holds.
struct UdpControl {
    enum Kind : std::uint8_t { SUBSCRIBE = 0xFF, ACK = 0xFE };

    Kind kind;
    int flow;
    std::uint32_t count;
    std::uint32_t subscriber = 0;

    Bytes bytes() const;
    static std::optional<UdpControl> parse(View datagram);
    bool operator==(const UdpControl&) const = default;
};

/// The server's end of a UDP channel, on a multicast group of its own on the loopback interface.
///
///     UdpPeer peer;
///     ... a client joins peer.group() on "127.0.0.1", receives on peer.port() and sends to peer.port() + 1 ...
///     ASSERT_TRUE(peer.wait_subscribed(DIALOG));
///     peer.lose(1);
///     peer.publish(DIALOG, root(7));  // lost, and sent again when the client asks
///
/// Left alone it serves each flow from the number that the client asks for. Twenty times a second it sends a
/// heartbeat, acknowledges the client's dialog flow and, if that was quiet, asks for it. Threads and scripts: as
/// with Server.
class UdpPeer {
public:
    using Script = std::function<void(const Package&)>;

    explicit UdpPeer(std::shared_ptr<Loop> loop = std::make_shared<Loop>());
    ~UdpPeer();

    const std::string& group() const { return group_; }
    int port() const { return ports_.first.number(); }

    /// For every data package, once and in the order of its flow.
    void on_package(Script script);

    void publish(int flow, View body);
    void ask();                ///< For the client's dialog flow, now.
    void send(View datagram);  ///< Anything: package(), heartbeat(), UdpControl::bytes(), junk().

    /// Serves a flow of a Server on the same loop instead of one of its own.
    void share(int flow, std::shared_ptr<Flow> packages);

    void automatic(bool on);    ///< Off: no heartbeat, acknowledgement or subscribe request of its own accord.
    void serve_flows(bool on);  ///< Off: subscribe requests are recorded, but not followed.
    void mute(bool on);         ///< Whatever it would send is lost.
    void deafen(bool on);       ///< Whatever arrives is lost.
    void lose(int packages);    ///< The next so many packages of its flows are lost.

    std::vector<Bytes> datagrams() const;      ///< All that arrived, repetitions too.
    std::vector<UdpControl> controls() const;  ///< The control datagrams among them.
    std::vector<Package> data() const;         ///< What a script would have been given.

    /// The count in the latest subscribe request for a flow.
    std::optional<std::uint32_t> subscription(int flow) const;

    [[nodiscard]] bool wait_subscribed(int flow, std::chrono::milliseconds limit = PATIENCE) const;
    [[nodiscard]] bool wait_data(std::size_t count, std::chrono::milliseconds limit = PATIENCE) const;

private:
    void on_ready(int fd);

    bool open();
    void handle(const Package& package);
    void beat();
    Flow& find_flow(int flow);

    template <class T>
    void set(T& setting, T value) {
        const Loop::Guard guard(*loop_);
        setting = std::move(value);
    }

    const std::shared_ptr<Loop> loop_;
    Loop::Guest guest_{[this](int fd) { on_ready(fd); }};
    std::pair<Port, Port> ports_;  // holding the TCP ports keeps other peers off the same numbers
    std::string group_;
    Socket sender_;
    Socket receiver_;
    std::map<int, std::shared_ptr<Flow>> flows_;

    Script on_package_;
    bool automatic_ = true, serve_flows_ = true, mute_ = false, deaf_ = false;
    int to_lose_ = 0;

    std::map<int, std::uint32_t> subscriptions_;
    std::map<int, std::uint32_t> counts_;
    std::uint32_t count_at_last_beat_ = 0;
    std::vector<Bytes> datagrams_;
    std::vector<Package> data_;
};

}  // namespace front
