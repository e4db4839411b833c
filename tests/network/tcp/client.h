#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "front/server.h"
#include "network/tcp/tcpvazuclientsession.h"
#include "protocol/vazuflowreader.h"
#include "protocol/vazuflowwriter.h"
#include "support/eventually.h"
#include "support/wholepass.h"

namespace tcptest {

using namespace front;
using KeloBase::Clock;
using KeloBase::Micros;
using KeloBase::MILLISECOND;
using KeloBase::SECOND;
using Door = Server::Door;
using Packages = std::vector<Bytes>;

/// What an upper session hears: "up", "down" with the reason, "wrong".
using Events = std::vector<std::string>;

/// A body that differs with `mark` in every byte of its record.
inline Bytes body(int mark, std::size_t record_size = 5) {
    Bytes record = zeros(record_size);
    for (std::size_t at = 0; at < record_size; ++at) record[at] = static_cast<char>(mark + static_cast<int>(at));
    return root(mark, leaf(1, record));
}

/// A TCP session with all that a library puts around it: it publishes its requests and subscribes to the dialog and
/// the private flow.
class Client final : public KeloBase::VazuClientSession {
public:
    struct Options {
        KeloBase::NetworkProfile profile = {};
        bool recycle_requests = true;
        KeloBase::FlowReadCallback* on_sent = nullptr;
    };

    Client() : Client(Options()) {}
    explicit Client(Options options)
        : VazuClientSession(nullptr),
          reactor(nullptr, 100, options.profile),
          requests(DIALOG, 64 * 1024, 64 * 1024, nullptr, 0, options.recycle_requests),
          on_sent_(options.on_sent) {
        reactor.create();
        make_session();
    }

    ~Client() override {
        on_next("", nullptr);
        session.reset();
        reactor.stop();
        reactor.join();
    }

    void make_session() {
        session = std::make_unique<KeloBase::TcpVazuClientSession>(&reactor, this);
        session->publish(&requests, on_sent_);
        session->subscribe(&answers);
        session->subscribe(&returns);
    }

    void open(int port, const char* host = LOOPBACK) {
        reactor.call([&] { session->open(host, port); });
    }

    void close() {
        reactor.call([&] { session->close(0); });
    }

    /// Opens, and waits until both sides have each other's subscribe requests.
    void connect(Server& server) {
        const int accepted = server.accepted();
        open(server.port());
        wait_ready(server, accepted + 1);
    }

    /// The same after a loss.
    void reconnect(Server& server, int connection) {
        pass(SECOND);
        wait_ready(server, connection);
    }

    void send(View request) {
        std::memcpy(writer_.alloc(static_cast<std::uint16_t>(request.size()))->body(), request.data(), request.size());
        writer_.commit(HEADER_SIZE + request.size());
    }

    /// Sends large requests until the socket of a server that does not read takes no more; returns their bodies.
    Packages fill_socket() {
        Packages sent;
        do {
            for (int i = 0; i < 200; ++i) send(sent.emplace_back(body(static_cast<int>(sent.size()), 4001)));
        } while (eventually([&] { return !has_unsent(); }, std::chrono::milliseconds(50)) || has_room());
        return sent;
    }

    bool has_unsent() {
        bool unsent = false;
        reactor.call([&] { unsent = session->get_channel()->is_available(); });
        return unsent;
    }

    /// What the system has taken, and the server's has not.
    int unacknowledged() {
        int bytes = 0;
        reactor.call([&] { bytes = session->get_channel()->get_socket()->get_unacknowledged(); });
        return bytes;
    }

    /// The next `count` packages of a reader, as they are stored; fewer when they do not come.
    static Packages read(KeloBase::VazuFlowReader& reader, std::size_t count) {
        Packages packages;
        (void)eventually([&] {
            while (packages.size() < count) {
                const std::span<char> next = reader.next();
                if (next.empty()) return false;
                packages.emplace_back(next.data(), next.size());
            }
            return true;
        });
        return packages;
    }

    void settle() { whole_pass(reactor); }

    /// Lets time pass at once. The front's clock stands by.
    void pass(Micros time) {
        settle();
        Clock::advance(time);
        settle();
    }

    /// Runs `action` inside the next notification whose text begins with `event`.
    void on_next(std::string event, std::function<void()> action) {
        reactor.call([&] {
            hooked_event_ = std::move(event);
            hook_ = std::move(action);
        });
    }

    /// All events so far, once there are at least `count`.
    Events events(std::size_t count = 0) {
        Events copy;
        (void)eventually([&] {
            reactor.call([&] { copy = events_; });
            return copy.size() >= count;
        });
        return copy;
    }

    Micros time_of_event(std::size_t index) {
        Micros time = 0;
        reactor.call([&] { time = index < times_.size() ? times_[index] : 0; });
        return time;
    }

    KeloBase::ChannelReactor reactor;
    KeloBase::VazuFlow requests, answers{DIALOG}, returns{PRIVATE};
    KeloBase::VazuFlowReader answer_reader{&answers}, return_reader{&returns};
    std::unique_ptr<KeloBase::TcpVazuClientSession> session;

private:
    void wait_ready(Server& server, int connection) {
        ASSERT_TRUE(server.wait_accepted(connection));
        ASSERT_TRUE(server.wait_subscribed(DIALOG) && server.wait_subscribed(PRIVATE));
        settle();
    }

    bool has_room() {
        bool room = false;
        reactor.call([&] { room = session->get_channel()->get_socket()->send_avaliable(0) > 0; });
        return room;
    }

    void on_connected() override { note("up"); }
    void on_disconnected(int reason) override { note("down " + std::to_string(reason)); }
    void on_wrong_connect() override { note("wrong"); }
    KeloBase::VazuChannel* get_channel() override { return session->get_channel(); }

    void note(const std::string& event) {
        EXPECT_TRUE(reactor.is_inside());
        events_.push_back(event);
        times_.push_back(Clock::monotonic());
        if (hook_ && event.starts_with(hooked_event_)) std::exchange(hook_, nullptr)();
    }

    KeloBase::FlowReadCallback* const on_sent_;
    KeloBase::VazuFlowWriter writer_{&requests};
    Events events_;
    std::vector<Micros> times_;
    std::string hooked_event_;
    std::function<void()> hook_;
};

/// Sends no heartbeats, so that a test may send packages in parts and knows every byte that the client gets.
struct QuietServer : Server {
    QuietServer() { heartbeats(false); }
};

/// Whether `packages` are these bodies, numbered from `first` on.
inline testing::AssertionResult are_in_order(const std::vector<Package>& packages, const Packages& bodies,
                                             std::size_t first = 1) {
    if (packages.size() != bodies.size()) {
        return testing::AssertionFailure() << packages.size() << " packages, not " << bodies.size();
    }
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        if (packages[i].flow != DIALOG || packages[i].number != first + i || packages[i].body != bodies[i]) {
            return testing::AssertionFailure() << "package " << i << " is wrong; its number is " << packages[i].number;
        }
    }
    return testing::AssertionSuccess();
}

}  // namespace tcptest
