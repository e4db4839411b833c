#pragma once

#include <list>
#include <memory>
#include <optional>

#include "front/flow.h"
#include "front/loop.h"
#include "front/wire.h"

namespace front {

/// A TCP server on a free port of 127.0.0.1 that speaks the transport, and misbehaves on request.
///
///     Server server;
///     server.on_package([&](const Package& request) {
///         if (request.is_data()) server.publish(DIALOG, request.body);
///     });
///     ... a client connects to server.port() ...
///     ASSERT_TRUE(server.wait_subscribed(PRIVATE));
///     server.cut_after(11);
///     server.publish(PRIVATE, root(7));  // breaks off in the middle; served again when the client is back
///
/// Left alone it asks each client for its dialog flow, sends a heartbeat every second, serves each flow from the
/// number that the client asks for (again at every repeated request), and records what it receives. At its first
/// failed write it closes the connection, and reads no more of it.
///
/// Every function may be called from any thread, and all but the wait_ functions from a script. Scripts run on the
/// server's thread with its lock held, so they must not wait for a thread that calls the server; what they use must
/// outlive the server. Bytes leave in the order of the calls, and what one script call sends leaves in one write.
///
/// "The connection" is, in a script, the one that it was called for, else the newest open one. Without one, what is
/// meant for it is dropped.
class Server {
public:
    using Script = std::function<void(const Package&)>;

    enum class Door {
        OPEN,
        REFUSE,            ///< A connect fails at once.
        STALL,             ///< A connect gets no reply at all.
        ACCEPT_AND_CLOSE,  ///< Without a byte.
    };

    explicit Server(Pace pace = {});
    Server(Port port, std::shared_ptr<Loop> loop);
    ~Server();

    int port() const { return port_.number(); }
    std::string address() const;  ///< "tcp://127.0.0.1:port"

    // Scripts. They replace the one before.

    /// For every package, control packages too, after the server has done its own part.
    void on_package(Script script);

    /// For every new connection, before its first byte leaves.
    void on_accept(std::function<void()> script);

    /// Runs `steps` like a script: nothing comes in between, and all that they send is joined into one write.
    void together(const std::function<void()>& steps);

    /// The same for an older connection (they count from 1).
    void with_connection(int connection, const std::function<void()>& steps);

    // Sending.

    /// Numbers a body and adds it to a flow; it leaves once the client has asked for the flow.
    /// DIALOG belongs to the connection, all other flows to the server.
    void publish(int flow, View body);

    /// Empties a flow, as on a new day. Its next package is number `count` + 1.
    void restart_flow(int flow, std::uint32_t count = 0);

    void repeat(int flow, std::uint32_t number);  ///< A published package once more, to the connection.
    void ask(int flow, std::uint32_t count);      ///< A subscribe request.
    void send_heartbeat();
    void send(View bytes);  ///< Anything, as it is: never scrambled, never counted in a flow.

    // Ending the connection.

    /// Now: what the socket does not take at once is lost. The client reads the end of the stream.
    /// Right after an answer in the same script, answer and end arrive together.
    void cut();

    /// When exactly so many more bytes have left.
    void cut_after(std::size_t bytes);

    /// Now, with a reset: the client's read fails.
    void reset();

    // Switches. They hold for all connections, present and future.

    void door(Door door);
    void ask_on_accept(bool on);
    void heartbeats(bool on);   ///< Switch them off before you send() a package in parts.
    void serve_flows(bool on);  ///< Off: subscribe requests are recorded, but not followed.
    void scramble(bool on);
    void mute(bool on);    ///< Not a byte leaves; all but heartbeats is held back until it is switched off.
    void deafen(bool on);  ///< Reads nothing, so that the client's socket fills up.

    /// Writes `bytes` at a time, with a pause in between; 0 ends that.
    void split(std::size_t bytes, Duration pause = std::chrono::milliseconds(1));

    /// Off, for benchmarks: keeps neither what it receives nor what it has handed to a subscriber.
    /// To stream prepared packages: wait_subscribed, mute(true), publish them all, mute(false).
    void record(bool on);

    // What happened.

    int accepted() const;  ///< Connections so far, which is also the number of the latest.
    int connected() const;
    std::uint32_t count(int flow) const;
    std::size_t unsent() const;  ///< Bytes that the connection's socket has not taken yet.

    /// All packages in order, of one connection or (0) of all.
    std::vector<Package> received(int connection = 0) const;
    std::vector<Package> data(int connection = 0) const;  ///< Without the control packages.
    std::size_t data_count() const;                       ///< Counts also while nothing is recorded.

    /// The count in the connection's latest subscribe request for a flow.
    std::optional<std::uint32_t> subscription(int flow) const;

    // Waiting: false when the limit has passed.

    [[nodiscard]] bool wait_accepted(int count = 1, std::chrono::milliseconds limit = PATIENCE) const;
    [[nodiscard]] bool wait_closed(std::chrono::milliseconds limit = PATIENCE) const;  ///< None is open.
    [[nodiscard]] bool wait_subscribed(int flow, std::chrono::milliseconds limit = PATIENCE) const;
    [[nodiscard]] bool wait_data(std::size_t count, std::chrono::milliseconds limit = PATIENCE) const;

    /// For a UdpPeer on the same loop.
    std::shared_ptr<Flow> shared_flow(int flow);

private:
    struct Connection;

    void on_ready(int fd);
    void on_spin();
    void flush();

    void accept();
    void read(Connection& connection);
    void handle(Connection& connection, const Package& package);
    void queue(Connection& connection, View bytes);
    void queue_package(Connection& connection, View package);
    void write(Connection& connection);
    bool must_wait(Connection& connection);
    void end(Connection& connection);
    void beat();
    Connection* current() const;
    Flow* find_flow(int flow, Connection* connection) const;

    template <class T>
    void set(T& setting, T value) {
        const Loop::Guard guard(*loop_);
        setting = std::move(value);
    }

    const std::shared_ptr<Loop> loop_;
    Loop::Guest guest_{[this](int fd) { on_ready(fd); }, [this] { on_spin(); }, [this] { flush(); }};
    const Port port_;
    Socket listener_;
    Socket queue_filler_;
    std::list<std::unique_ptr<Connection>> connections_;
    int chosen_ = 0;
    mutable std::map<int, std::shared_ptr<Flow>> flows_;

    std::shared_ptr<Script> on_package_;
    std::function<void()> on_accept_;
    Door door_ = Door::REFUSE;
    bool ask_on_accept_ = true, heartbeats_ = true, serve_flows_ = true, record_ = true;
    bool scramble_ = false, mute_ = false, deaf_ = false;
    Duration pause_{};
    std::size_t split_ = 0;

    int accepted_ = 0;
    std::atomic<std::size_t> data_count_{0};
    std::vector<Package> received_;
    Bytes input_;
    Package package_;
};

}  // namespace front
