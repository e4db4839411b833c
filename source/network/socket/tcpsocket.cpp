#include "network/socket/tcpsocket.h"

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>

#include <cerrno>

namespace KeloBase {
namespace {

bool read_end(decltype(getsockname) ask, int fd, Endpoint& end) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    char host[INET_ADDRSTRLEN];
    end = {};
    if (fd == 0 || ask(fd, reinterpret_cast<sockaddr*>(&address), &size) != 0) return false;
    end = {inet_ntop(AF_INET, &address.sin_addr, host, sizeof host), ntohs(address.sin_port)};
    return true;
}

}  // namespace

bool TcpSocket::open() { return create(SOCK_STREAM) && set_option(IPPROTO_TCP, TCP_NODELAY, 1); }

bool TcpSocket::open(int fd) {
    BaseSocket::open(fd);
    set_option(IPPROTO_TCP, TCP_NODELAY, 1);
    return get_pair_name();
}

bool TcpSocket::listen(int backlog) { return BaseSocket::listen(backlog) && read_end(getsockname, get_fd(), local_); }

int TcpSocket::accept() {
    const int ready = recv_avaliable(0);
    if (ready < 0) close();
    return ready > 0 ? BaseSocket::accept() : 0;
}

bool TcpSocket::connect(const char* ip, int port) {
    if (begin_connect(ip, port) && finish_connect(CONNECT_LIMIT_MS) == Connect::done) return set_blocking(true);
    close();
    return false;
}

bool TcpSocket::begin_connect(const char* ip, int port) {
    if (!set_blocking(false)) return false;
    if (!BaseSocket::connect(ip, port) && errno != EINPROGRESS && errno != EINTR) return false;
    get_pair_name();
    return true;
}

TcpSocket::Connect TcpSocket::finish_connect(int timeout_ms) {
    const int ready = send_avaliable(timeout_ms);
    if (ready == 0) return Connect::pending;
    // Only a connected socket has a peer. An error that is pending all the same belongs to the connection, and the
    // first read will tell it. Equal ends: a connect to an unserved port of this machine can meet itself.
    return ready > 0 && get_pair_name() && local_ != peer_ ? Connect::done : Connect::failed;
}

int TcpSocket::get_unacknowledged() const {
    int bytes = 0;
    return is_valid() && ioctl(get_fd(), SIOCOUTQ, &bytes) == 0 ? bytes : 0;
}

void TcpSocket::reset_at_end(bool reset) { set_option(SOL_SOCKET, SO_LINGER, linger{.l_onoff = reset, .l_linger = 0}); }

bool TcpSocket::get_pair_name() {
    const bool local = read_end(getsockname, get_fd(), local_);
    return read_end(getpeername, get_fd(), peer_) && local;
}

}  // namespace KeloBase
