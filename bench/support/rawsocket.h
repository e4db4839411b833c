#pragma once

// What the figures are held against: bare system calls on both ends.

#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/socket.h>

#include <thread>

#include "front/socket.h"
#include "front/wire.h"
#include "measure.h"

namespace bench {

class RawSocket {
public:
    /// Without `spin` it waits for bytes in epoll.
    RawSocket(front::Socket socket, bool spin) : socket_(std::move(socket)), epoll_(spin ? -1 : epoll_create1(0)) {
        socket_.set(IPPROTO_TCP, TCP_NODELAY, 1);
        epoll_event event{EPOLLIN, {}};
        if (epoll_) epoll_ctl(epoll_.fd(), EPOLL_CTL_ADD, socket_.fd(), &event);
    }

    static RawSocket connect(int port, bool spin) {
        front::Socket socket = front::Socket::open(SOCK_STREAM);
        require(socket.connect(port), "connect");
        return {std::move(socket), spin};
    }

    void send(front::View bytes) {
        require(::send(socket_.fd(), bytes.data(), bytes.size(), 0) == static_cast<ssize_t>(bytes.size()), "send");
    }

    /// Reads and forgets `size` bytes; false at the end of the stream.
    bool receive(std::size_t size) {
        char buffer[4096];
        while (size > 0) {
            epoll_event event;
            if (epoll_) epoll_wait(epoll_.fd(), &event, 1, -1);
            const ssize_t count = recv(socket_.fd(), buffer, std::min(size, sizeof buffer), MSG_DONTWAIT);
            if (count == 0) return false;
            if (count > 0) size -= static_cast<std::size_t>(count);
        }
        return true;
    }

private:
    front::Socket socket_;
    front::Socket epoll_;
};

/// How a ping-pong is played: as fast as it goes by threads that spin, or after a pause by threads that sleep.
struct Rhythm {
    bool spin;
    int rounds;  ///< ours and the raw pair's take turns, so that both meet the same noise
    int trips;
    int pause = 10;  ///< Milliseconds.

    /// Adds the time that each `trip()` returns, but for the first tenth.
    template <class Trip>
    void play(Samples& samples, Trip trip) const {
        for (int i = -trips / 10; i < trips; ++i) {
            if (!spin) std::this_thread::sleep_for(std::chrono::milliseconds(pause));
            const double time = trip();
            if (i >= 0) samples.add(time);
        }
    }
};

constexpr Rhythm SPINNING{true, 100, 2'000};
constexpr Rhythm SLEEPING{false, 20, 20};
constexpr Rhythm EVERY_MS{false, 10, 200, 1};

inline void raw_ping_pong(const Rhythm& rhythm, std::size_t request_size, std::size_t answer_size, Samples& samples) {
    const front::Port port;
    const front::Socket listener = port.listen(1);
    const std::jthread server([&] {
        pin(SERVER_CPU);
        pollfd waiting{listener.fd(), POLLIN, 0};
        poll(&waiting, 1, -1);
        RawSocket peer(front::Socket(accept(listener.fd(), nullptr, nullptr)), rhythm.spin);
        const front::Bytes answer = front::zeros(answer_size);
        while (peer.receive(request_size)) peer.send(answer);
    });

    RawSocket client = RawSocket::connect(port.number(), rhythm.spin);
    const front::Bytes request = front::zeros(request_size);
    rhythm.play(samples, [&] {
        const double start = now();
        client.send(request);
        client.receive(answer_size);
        return now() - start;
    });
}

/// Millions a second of `count` packages with `body` that a bare socket, writing 4104 bytes a call, gets into a
/// scripted server.
template <class Server>
double raw_stream(Server& server, front::View body, std::size_t count) {
    front::Bytes stream;
    for (std::uint32_t number = 1; number <= count; ++number) stream += front::package(front::DIALOG, number, body);
    RawSocket client = RawSocket::connect(server.port(), true);
    const std::size_t goal = server.data_count() + count;
    const double start = now();
    for (std::size_t at = 0; at < stream.size(); at += 4104) client.send(front::View(stream).substr(at, 4104));
    while (server.data_count() < goal) continue;
    return static_cast<double>(count) / (now() - start);
}

}  // namespace bench
