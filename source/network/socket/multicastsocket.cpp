#include "network/socket/multicastsocket.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/runtimeerror.h"
#include "network/socket/interfaces.h"

namespace KeloBase {
namespace {

constexpr int BUFFER_SIZE = 10 * 1024 * 1024;
constexpr int TIME_TO_LIVE = 8;

bool fail(const char* message, int line) {
    report_runtime_error(message, line, "../../source/network/multicastsocket");
    return false;
}

bool is_given(const char* text) { return text && *text; }

}  // namespace

MulticastSocket::MulticastSocket() {
    if (!get_adapter_info()) fail("GetAdaptersInfo Failed", 23);
}

bool MulticastSocket::get_adapter_info() {
    std::vector<Interface> interfaces = list_interfaces();
    std::ranges::stable_sort(interfaces, {}, &Interface::loopback);
    adapters_.clear();
    for (const Interface& interface : interfaces) {
        if (!interface.address.empty()) adapters_.push_back(interface.address);
    }
    return !adapters_.empty();
}

const char* MulticastSocket::choose_adapter(const char* interface) {
    if (interface && std::ranges::count(adapters_, interface) > 0) return interface;
    return adapters_.empty() ? nullptr : adapters_[next_adapter_++ % adapters_.size()].c_str();
}

bool MulticastSocket::open() {
    peer_.reset();
    const bool created = create(SOCK_DGRAM);
    // Else it also gets what anybody on this host has joined, on whatever interface.
    set_option(IPPROTO_IP, IP_MULTICAST_ALL, 0);
    if (created && set_blocking(false)) return true;
    close();
    return created ? fail("Can not set FIONBIO for socket", 66) : fail("Create Socket Failed", 39);
}

bool MulticastSocket::join(const char* group, int port, const char* source, const char* interface) {
    const auto address = make_address(group, port);
    const auto adapter = make_address(choose_adapter(interface), port);
    peer_ = make_address(source, port);
    if (!address || !adapter || (is_given(source) && !peer_)) return false;
    set_option(SOL_SOCKET, SO_RCVBUF, BUFFER_SIZE);
    return bind(group, port) &&
           set_option(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{address->sin_addr, adapter->sin_addr});
}

bool MulticastSocket::bind(const char* group, int port, const char* interface) {
    peer_ = make_address(group, port);
    if (!peer_) return false;
    set_option(SOL_SOCKET, SO_SNDBUF, BUFFER_SIZE);
    set_option(IPPROTO_IP, IP_MULTICAST_TTL, TIME_TO_LIVE);
    return bind(is_given(interface) ? interface : "0.0.0.0", port) || fail("Bind Local Interface Failed", 165);
}

int MulticastSocket::send(const char* data, std::size_t size) {
    const auto* to = peer_ ? reinterpret_cast<const sockaddr*>(&*peer_) : nullptr;
    return send(data, size, to, to ? sizeof(sockaddr_in) : 0);
}

int MulticastSocket::send(const char* data, std::size_t size, const sockaddr* to, socklen_t to_size) {
    return static_cast<int>(
        TEMP_FAILURE_RETRY(sendto(is_valid() ? get_fd() : -1, data, size, MSG_NOSIGNAL, to, to_size)));
}

int MulticastSocket::recv(char* buffer, std::size_t size) {
    sockaddr_in from{};
    socklen_t from_size = sizeof from;
    const int result = recv(buffer, size, reinterpret_cast<sockaddr*>(&from), &from_size);
    return result > 0 && is_foreign(from) ? 0 : result;
}

int MulticastSocket::recv(char* buffer, std::size_t size, sockaddr* from, socklen_t* from_size) {
    if (!is_valid()) return 0;
    return static_cast<int>(TEMP_FAILURE_RETRY(recvfrom(get_fd(), buffer, size, MSG_DONTWAIT, from, from_size)));
}

std::size_t MulticastSocket::recv_batch(char* buffer, std::size_t room, std::span<int> lengths) {
    if (!is_valid()) return 0;
    const std::size_t most = std::min(lengths.size(), BATCH);
    sockaddr_in senders[BATCH];
    iovec places[BATCH];
    mmsghdr messages[BATCH];
    for (std::size_t i = 0; i < most; ++i) {
        places[i] = {buffer + i * room, room};
        messages[i] = {{&senders[i], sizeof senders[i], &places[i], 1, nullptr, 0, 0}, 0};
    }
    const int result = recvmmsg(get_fd(), messages, static_cast<unsigned>(most), MSG_DONTWAIT, nullptr);
    const auto count = static_cast<std::size_t>(std::max(result, 0));
    for (std::size_t i = 0; i < count; ++i) {
        lengths[i] = is_foreign(senders[i]) ? 0 : static_cast<int>(messages[i].msg_len);
    }
    return count;
}

bool MulticastSocket::is_foreign(const sockaddr_in& sender) const {
    return peer_ && (sender.sin_addr.s_addr != peer_->sin_addr.s_addr || sender.sin_port != peer_->sin_port);
}

}  // namespace KeloBase
