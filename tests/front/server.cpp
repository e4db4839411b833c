#include "front/server.h"

#include <netinet/tcp.h>
#include <sys/epoll.h>

#include <deque>

#include "support/eventually.h"

namespace front {
namespace {

using Guard = Loop::Guard;
using std::chrono::steady_clock;

constexpr std::size_t CHUNK = 256 * 1024;  // of one read and of one write
constexpr std::size_t ENDLESS = SIZE_MAX;

}  // namespace

struct Server::Connection {
    // A connection that was cut is read to its end: closing it with bytes unread would reset it.
    enum State { OPEN, CUT, GONE };

    Socket socket;
    int number = 0;
    State state = OPEN;
    Flow dialog{DIALOG};
    std::map<int, std::uint32_t> subscriptions;
    Bytes incomplete;

    std::deque<Bytes> output;
    std::size_t written = 0;  // of the first piece
    std::size_t unsent = 0;
    std::size_t until_cut = ENDLESS;
    Time paused_until{};
    Time alarm{};
    bool wants_room = false;
};

Server::Server(Pace pace) : Server(Port(), std::make_shared<Loop>(pace)) {}

Server::Server(Port port, std::shared_ptr<Loop> loop)
    : loop_(std::move(loop)), port_(std::move(port)), input_(zeros(CHUNK)) {
    const Guard guard(*loop_);
    loop_->enter(&guest_);
    door(Door::OPEN);
    beat();
}

Server::~Server() {
    const Guard guard(*loop_);
    loop_->leave(&guest_);
    for (const auto& connection : connections_) end(*connection);
}

std::string Server::address() const { return std::string("tcp://") + LOOPBACK + ":" + std::to_string(port()); }

void Server::on_package(Script script) {
    set(on_package_, script ? std::make_shared<Script>(std::move(script)) : nullptr);
}

void Server::on_accept(std::function<void()> script) { set(on_accept_, std::move(script)); }

void Server::together(const std::function<void()>& steps) {
    const Guard guard(*loop_);
    steps();
}

void Server::with_connection(int connection, const std::function<void()>& steps) {
    const Guard guard(*loop_);
    const int before = std::exchange(chosen_, connection);
    steps();
    chosen_ = before;
}

void Server::publish(int flow, View body) {
    const Guard guard(*loop_);
    if (Flow* found = find_flow(flow, current())) found->append(body, record_);
}

void Server::restart_flow(int flow, std::uint32_t count) {
    const Guard guard(*loop_);
    if (Flow* found = find_flow(flow, current())) found->restart(count);
}

void Server::repeat(int flow, std::uint32_t number) {
    const Guard guard(*loop_);
    if (Connection* connection = current()) queue_package(*connection, find_flow(flow, connection)->at(number));
}

void Server::ask(int flow, std::uint32_t count) {
    const Guard guard(*loop_);
    if (Connection* connection = current()) queue_package(*connection, subscribe_request(flow, count));
}

void Server::send_heartbeat() {
    const Guard guard(*loop_);
    if (Connection* connection = current()) queue_package(*connection, heartbeat());
}

void Server::send(View bytes) {
    const Guard guard(*loop_);
    if (Connection* connection = current()) queue(*connection, bytes);
}

void Server::cut() {
    const Guard guard(*loop_);
    Connection* connection = current();
    if (!connection) return;
    connection->until_cut = std::min(connection->until_cut, connection->unsent);
    write(*connection);
    end(*connection);
}

void Server::cut_after(std::size_t bytes) {
    const Guard guard(*loop_);
    if (Connection* connection = current()) connection->until_cut = bytes;
}

void Server::reset() {
    const Guard guard(*loop_);
    Connection* connection = current();
    if (!connection) return;
    write(*connection);
    connection->socket.set(SOL_SOCKET, SO_LINGER, linger{1, 0});
    connection->state = Connection::GONE;
}

void Server::door(Door door) {
    const Guard guard(*loop_);
    const auto accepts = [](Door kind) { return kind == Door::OPEN || kind == Door::ACCEPT_AND_CLOSE; };
    const Door before = std::exchange(door_, door);
    if (accepts(before) && accepts(door)) return;

    if (listener_) {
        loop_->forget(listener_.fd());
        shutdown(listener_.fd(), SHUT_RDWR);  // a forked child may hold it open
    }
    listener_ = {};
    queue_filler_ = {};
    if (accepts(door)) {
        listener_ = port_.listen(SOMAXCONN);
        loop_->watch(&guest_, listener_.fd(), EPOLLIN);
    } else if (door == Door::STALL) {
        // The system ignores a connect while the listener's queue is full, and this queue has one place.
        listener_ = port_.listen(0);
        queue_filler_ = Socket::open(SOCK_STREAM | SOCK_NONBLOCK);
        queue_filler_.connect(port());
    }
}

void Server::ask_on_accept(bool on) { set(ask_on_accept_, on); }
void Server::heartbeats(bool on) { set(heartbeats_, on); }
void Server::serve_flows(bool on) { set(serve_flows_, on); }
void Server::scramble(bool on) { set(scramble_, on); }
void Server::mute(bool on) { set(mute_, on); }
void Server::deafen(bool on) { set(deaf_, on); }
void Server::record(bool on) { set(record_, on); }

void Server::split(std::size_t bytes, Duration pause) {
    const Guard guard(*loop_);
    split_ = bytes;
    pause_ = pause;
}

int Server::accepted() const {
    const Guard guard(*loop_);
    return accepted_;
}

int Server::connected() const {
    const Guard guard(*loop_);
    return static_cast<int>(
        std::ranges::count_if(connections_, [](const auto& each) { return each->state == Connection::OPEN; }));
}

std::uint32_t Server::count(int flow) const {
    const Guard guard(*loop_);
    const Flow* found = find_flow(flow, current());
    return found ? found->count() : 0;
}

std::size_t Server::unsent() const {
    const Guard guard(*loop_);
    const Connection* connection = current();
    return connection ? connection->unsent : 0;
}

std::vector<Package> Server::received(int connection) const {
    const Guard guard(*loop_);
    std::vector<Package> found;
    std::ranges::copy_if(received_, std::back_inserter(found),
                         [&](const Package& each) { return connection == 0 || each.connection == connection; });
    return found;
}

std::vector<Package> Server::data(int connection) const {
    std::vector<Package> found = received(connection);
    std::erase_if(found, [](const Package& each) { return !each.is_data(); });
    return found;
}

std::size_t Server::data_count() const { return data_count_.load(std::memory_order_acquire); }

std::optional<std::uint32_t> Server::subscription(int flow) const {
    const Guard guard(*loop_);
    const Connection* connection = current();
    if (!connection || !connection->subscriptions.contains(flow)) return {};
    return connection->subscriptions.at(flow);
}

bool Server::wait_accepted(int count, std::chrono::milliseconds limit) const {
    return eventually([&] { return accepted() >= count; }, limit);
}

bool Server::wait_closed(std::chrono::milliseconds limit) const {
    return eventually([&] { return connected() == 0; }, limit);
}

bool Server::wait_subscribed(int flow, std::chrono::milliseconds limit) const {
    return eventually([&] { return subscription(flow).has_value(); }, limit);
}

bool Server::wait_data(std::size_t count, std::chrono::milliseconds limit) const {
    return eventually([&] { return data_count() >= count; }, limit);
}

std::shared_ptr<Flow> Server::shared_flow(int flow) {
    const Guard guard(*loop_);
    find_flow(flow, nullptr);
    return flows_.at(flow);
}

Server::Connection* Server::current() const {
    for (auto each = connections_.rbegin(); each != connections_.rend(); ++each) {
        if ((*each)->state == Connection::OPEN && (chosen_ == 0 || (*each)->number == chosen_)) return each->get();
    }
    return nullptr;
}

Flow* Server::find_flow(int flow, Connection* connection) const {
    if (flow == DIALOG) return connection ? &connection->dialog : nullptr;
    auto& found = flows_[flow];
    if (!found) found = std::make_shared<Flow>(flow);
    return found.get();
}

void Server::on_ready(int fd) {
    if (fd == listener_.fd()) return accept();
    for (const auto& connection : connections_) {
        if (connection->socket.fd() == fd) return read(*connection);
    }
}

void Server::on_spin() {
    if (Connection* connection = current()) read(*connection);
}

void Server::accept() {
    if (door_ == Door::STALL) return;
    Socket socket(accept4(listener_.fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket) return;
    socket.set(IPPROTO_TCP, TCP_NODELAY, 1);
    Connection& connection = *connections_.emplace_back(std::make_unique<Connection>());
    connection.socket = std::move(socket);
    connection.number = ++accepted_;

    if (door_ == Door::ACCEPT_AND_CLOSE) return end(connection);
    with_connection(connection.number, [this] {
        if (ask_on_accept_) ask(DIALOG, 0);
        if (const auto script = on_accept_) script();
    });
}

void Server::read(Connection& connection) {
    if (connection.state == Connection::GONE || (deaf_ && connection.state == Connection::OPEN)) return;
    const std::size_t held = connection.incomplete.copy(input_.data(), input_.size());
    const ssize_t size = recv(connection.socket.fd(), input_.data() + held, input_.size() - held, 0);
    if (size <= 0) {
        if (size == 0 || (errno != EAGAIN && errno != EINTR)) connection.state = Connection::GONE;
        return;
    }

    View stream(input_.data(), held + static_cast<std::size_t>(size));
    package_.connection = chosen_ = connection.number;
    while (connection.state == Connection::OPEN && take(stream, package_)) handle(connection, package_);
    chosen_ = 0;
    connection.incomplete.assign(connection.state == Connection::OPEN ? stream : View(""));
}

void Server::handle(Connection& connection, const Package& package) {
    if (record_) received_.push_back(package);
    if (package.is_subscribe_request()) {
        connection.subscriptions[package.flow] = package.number;
        if (serve_flows_) {
            find_flow(package.flow, &connection)
                ->subscribe(&connection, package.number,
                            [this, &connection](View each) { queue_package(connection, each); });
        }
    }
    if (const auto script = on_package_) (*script)(package);  // the copy lets a script replace itself
    if (package.is_data()) data_count_.store(data_count() + 1, std::memory_order_release);
}

void Server::queue_package(Connection& connection, View package) {
    if (scramble_) return queue(connection, scrambled(package));
    queue(connection, package);
}

void Server::queue(Connection& connection, View bytes) {
    if (connection.state != Connection::OPEN || bytes.empty()) return;
    auto& output = connection.output;
    if (output.empty() || output.back().size() >= CHUNK) output.emplace_back();
    output.back().append(bytes);
    connection.unsent += bytes.size();
}

void Server::flush() {
    for (auto next = connections_.begin(); next != connections_.end();) {
        Connection& connection = **next;
        write(connection);
        const int fd = connection.socket.fd();
        if (connection.state == Connection::GONE) {
            for (const auto& [id, flow] : flows_) flow->unsubscribe(&connection);
            loop_->forget(fd);
            next = connections_.erase(next);
            continue;
        }
        const bool reads = !deaf_ || connection.state == Connection::CUT;
        const std::uint32_t events = (reads ? EPOLLIN : 0u) | (connection.wants_room ? EPOLLOUT : 0u);
        if (events != 0) {
            loop_->watch(&guest_, fd, events);
        } else {
            loop_->forget(fd);
        }
        ++next;
    }
}

// Leaves a long stream after some writes, so that the lock is not held for all of it.
void Server::write(Connection& connection) {
    connection.wants_room = false;
    for (int round = 0; connection.state == Connection::OPEN; ++round) {
        if (connection.until_cut == 0) return end(connection);
        if (connection.unsent == 0 || mute_) return;
        Bytes& piece = connection.output.front();
        if (must_wait(connection)) return;

        const std::size_t size =
            std::min({piece.size() - connection.written, connection.until_cut, split_ ? split_ : ENDLESS});
        const int with_the_end = size == connection.until_cut ? MSG_MORE : 0;
        const ssize_t result =
            ::send(connection.socket.fd(), piece.data() + connection.written, size, MSG_NOSIGNAL | with_the_end);
        if (result < 0) {
            connection.wants_room = errno == EAGAIN || errno == EINTR;
            if (!connection.wants_room) connection.state = Connection::GONE;
            return;
        }

        const auto sent = static_cast<std::size_t>(result);
        connection.written += sent;
        connection.unsent -= sent;
        if (connection.until_cut != ENDLESS) connection.until_cut -= sent;
        if (split_) connection.paused_until = steady_clock::now() + pause_;
        if (connection.written == piece.size()) {
            connection.written = 0;
            piece.clear();
            if (connection.output.size() > 1) connection.output.pop_front();
        }
        if (round == 16 && connection.until_cut == ENDLESS) {
            connection.wants_room = true;
            return;
        }
    }
}

// The timer has nothing to do: every turn of the loop ends in flush().
bool Server::must_wait(Connection& connection) {
    const Time until = connection.paused_until;
    if (until == Time()) return false;
    const auto left = std::chrono::ceil<Duration>(until - steady_clock::now());
    if (left <= Duration::zero()) return false;
    if (std::exchange(connection.alarm, until) != until) loop_->after(&guest_, left, [] {});
    return true;
}

void Server::end(Connection& connection) {
    for (const auto& [id, flow] : flows_) flow->unsubscribe(&connection);
    if (connection.state != Connection::OPEN) return;
    shutdown(connection.socket.fd(), SHUT_WR);
    connection.state = Connection::CUT;
    connection.wants_room = false;
}

void Server::beat() {
    for (const auto& connection : connections_) {
        if (heartbeats_ && !mute_ && connection->unsent == 0) queue_package(*connection, heartbeat());
    }
    loop_->after(&guest_, std::chrono::seconds(1), [this] { beat(); });
}

}  // namespace front
