#include "front/udppeer.h"

#include <sys/epoll.h>

#include "support/eventually.h"

namespace front {
namespace {

using Guard = Loop::Guard;

constexpr std::size_t CONTROL_SIZE = 13;
constexpr std::uint32_t OWN_SUBSCRIBER_ID = 1;

}  // namespace

Bytes UdpControl::bytes() const { return package(flow, count, bytes_of(kind) + bytes_of(subscriber)); }

std::optional<UdpControl> UdpControl::parse(View datagram) {
    if (datagram.size() != CONTROL_SIZE || get<std::uint16_t>(datagram) != CONTROL_SIZE - HEADER_SIZE) return {};
    return UdpControl{get<Kind>(datagram, 8), get<std::uint16_t>(datagram, 2), get<std::uint32_t>(datagram, 4),
                      get<std::uint32_t>(datagram, 9)};
}

UdpPeer::UdpPeer(std::shared_ptr<Loop> loop) : loop_(std::move(loop)), ports_(Port::neighbours()) {
    for (int attempt = 0; !open(); ++attempt) {
        if (attempt == 100) checked(-1, "no free UDP ports");
        ports_ = Port::neighbours();
    }
    const Guard guard(*loop_);
    loop_->enter(&guest_);
    loop_->watch(&guest_, receiver_.fd(), EPOLLIN);
    beat();
}

UdpPeer::~UdpPeer() {
    const Guard guard(*loop_);
    loop_->leave(&guest_);
    for (const auto& [id, flow] : flows_) flow->unsubscribe(this);
}

bool UdpPeer::open() {
    group_ = "239.255." + std::to_string(port() / 256) + "." + std::to_string(port() % 256);
    sender_ = Socket::open(SOCK_DGRAM);
    receiver_ = Socket::open(SOCK_DGRAM | SOCK_NONBLOCK);
    // Some other program may have the UDP ports; only the client and other listeners are let in afterwards.
    if (!sender_.bind(LOOPBACK, port()) || !receiver_.bind(group_, port() + 1)) return false;
    if (!Socket::open(SOCK_DGRAM).bind(LOOPBACK, port() + 1)) return false;
    receiver_.set(SOL_SOCKET, SO_REUSEADDR, 1);

    const in_addr loopback = endpoint(LOOPBACK, 0).sin_addr;
    sender_.set(IPPROTO_IP, IP_MULTICAST_IF, loopback);
    sender_.set(IPPROTO_IP, IP_MULTICAST_TTL, 0);
    receiver_.set(SOL_SOCKET, SO_RCVBUF, 8 << 20);
    receiver_.set(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{endpoint(group_, 0).sin_addr, loopback});
    return true;
}

void UdpPeer::on_package(Script script) { set(on_package_, std::move(script)); }

void UdpPeer::publish(int flow, View body) {
    const Guard guard(*loop_);
    find_flow(flow).append(body, true);
}

void UdpPeer::ask() {
    const Guard guard(*loop_);
    send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, counts_[DIALOG], OWN_SUBSCRIBER_ID}.bytes());
}

void UdpPeer::send(View datagram) {
    const Guard guard(*loop_);
    if (mute_) return;
    const sockaddr_in to = endpoint(group_, port());
    sendto(sender_.fd(), datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
}

void UdpPeer::share(int flow, std::shared_ptr<Flow> packages) {
    const Guard guard(*loop_);
    find_flow(flow).unsubscribe(this);
    flows_[flow] = std::move(packages);
}

void UdpPeer::automatic(bool on) { set(automatic_, on); }
void UdpPeer::serve_flows(bool on) { set(serve_flows_, on); }
void UdpPeer::mute(bool on) { set(mute_, on); }
void UdpPeer::deafen(bool on) { set(deaf_, on); }
void UdpPeer::lose(int packages) { set(to_lose_, packages); }

std::vector<Bytes> UdpPeer::datagrams() const {
    const Guard guard(*loop_);
    return datagrams_;
}

std::vector<UdpControl> UdpPeer::controls() const {
    const Guard guard(*loop_);
    std::vector<UdpControl> found;
    for (const Bytes& datagram : datagrams_) {
        if (const auto control = UdpControl::parse(datagram)) found.push_back(*control);
    }
    return found;
}

std::vector<Package> UdpPeer::data() const {
    const Guard guard(*loop_);
    return data_;
}

std::optional<std::uint32_t> UdpPeer::subscription(int flow) const {
    const Guard guard(*loop_);
    if (!subscriptions_.contains(flow)) return {};
    return subscriptions_.at(flow);
}

bool UdpPeer::wait_subscribed(int flow, std::chrono::milliseconds limit) const {
    return eventually([&] { return subscription(flow).has_value(); }, limit);
}

bool UdpPeer::wait_data(std::size_t count, std::chrono::milliseconds limit) const {
    const auto enough = [&] {
        const Guard guard(*loop_);
        return data_.size() >= count;
    };
    return eventually(enough, limit);
}

Flow& UdpPeer::find_flow(int flow) {
    auto& found = flows_[flow];
    if (!found) found = std::make_shared<Flow>(flow);
    return *found;
}

// A client asks again at every package behind a gap, so only its last request of a batch is served.
void UdpPeer::on_ready(int fd) {
    std::map<int, std::uint32_t> asked;
    char buffer[8192];
    for (int round = 0; round < 4096; ++round) {
        const ssize_t size = recv(fd, buffer, sizeof buffer, 0);
        if (size < 0) break;
        if (deaf_) continue;
        View datagram(buffer, static_cast<std::size_t>(size));
        datagrams_.emplace_back(datagram);
        if (const auto control = UdpControl::parse(datagram)) {
            if (control->kind != UdpControl::SUBSCRIBE) continue;
            subscriptions_[control->flow] = asked[control->flow] = control->count;
        } else if (Package package; take(datagram, package) && package.is_data()) {
            handle(package);
        }
    }
    if (!serve_flows_) return;
    for (const auto& [flow, count] : asked) {
        find_flow(flow).subscribe(this, count, [this](View package) {
            if (to_lose_ == 0) return send(package);
            --to_lose_;
        });
    }
}

void UdpPeer::handle(const Package& package) {
    if (package.number != counts_[package.flow] + 1) return;
    ++counts_[package.flow];
    data_.push_back(package);
    if (const Script script = on_package_) script(package);
}

void UdpPeer::beat() {
    loop_->after(&guest_, std::chrono::milliseconds(50), [this] { beat(); });
    if (!automatic_) return;
    const std::uint32_t count = counts_[DIALOG];
    send(heartbeat());
    send(UdpControl{UdpControl::ACK, DIALOG, count, OWN_SUBSCRIBER_ID}.bytes());
    if (std::exchange(count_at_last_beat_, count) == count) ask();
}

}  // namespace front
