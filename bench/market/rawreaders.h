#pragma once

// What the library is held against: one thread that reads and calls the same function.

#include <sys/epoll.h>

#include <cstring>

#include "feeds.h"

namespace bench {

/// Hands every datagram to the listener, as long as it lives. Without `spin` it waits for them in epoll.
class RawGroupReader {
public:
    RawGroupReader(const front::Socket& socket, Listener& listener, bool spin)
        : thread_([&socket, &listener, spin, this](const std::stop_token& stop) {
              pin(IO_CPU);
              const front::Socket epoll(spin ? -1 : epoll_create1(0));
              epoll_event event{EPOLLIN, {}};
              if (epoll) epoll_ctl(epoll.fd(), EPOLL_CTL_ADD, socket.fd(), &event);
              struct {
                  char unused[6], type[2];
                  Quote quote;
              } datagram;
              id_ = gettid();
              while (!stop.stop_requested()) {
                  if (epoll) epoll_wait(epoll.fd(), &event, 1, 100);
                  const ssize_t size = recv(socket.fd(), datagram.type, GroupFeed::SIZE, MSG_DONTWAIT);
                  if (size == GroupFeed::SIZE) listener.OnRtnMarketData(&datagram.quote);
              }
          }) {
        while (id_ == 0) std::this_thread::yield();
    }

    pid_t thread() const { return id_; }

private:
    std::atomic<pid_t> id_{0};
    std::jthread thread_;
};

/// Reads `count` returns of a FrontFeed, whose layout it takes for granted: patches an array, copies the snapshot out.
inline void read_returns(const front::Socket& socket, Listener& listener, long long count) {
    std::vector<Quote> snapshots(SECURITIES);
    std::vector<char> buffer(64 * 1024);
    std::size_t held = 0;
    while (count > 0) {
        const ssize_t size = recv(socket.fd(), buffer.data() + held, buffer.size() - held, MSG_DONTWAIT);
        if (size <= 0) continue;
        front::View rest(buffer.data(), held + static_cast<std::size_t>(size));
        while (rest.size() >= front::HEADER_SIZE) {
            const std::size_t body = front::get<std::uint16_t>(rest);
            if (rest.size() < front::HEADER_SIZE + body) break;
            const char* at = rest.data() + 3 * front::HEADER_SIZE;
            rest.remove_prefix(front::HEADER_SIZE + body);
            if (body == 0) continue;

            int code = 0;
            for (const char* digit = at + 128 + front::HEADER_SIZE + 1; *digit; ++digit)
                code = code * 10 + *digit - '0';
            Quote& s = snapshots[static_cast<std::size_t>(code % SECURITIES)];
            const auto take = [&at](auto&... members) {
                ((std::memcpy(&members, at, sizeof members), at += sizeof members), ...);
            };
            take(s.LastPrice, s.Volume, s.Turnover, s.TradingCount, s.PERatio1, s.PERatio2, s.PriceUpDown1,
                 s.PriceUpDown2, s.OpenInterest, s.HighestPrice, s.LowestPrice, s.IOPV, s.ETFPurVolume, s.ETFPurCount,
                 s.ETFRedVolume, s.ETFRedCount);
            at += front::HEADER_SIZE;
            take(s.ExchangeID, s.SecurityID, s.SecurityName);
            at += front::HEADER_SIZE;
            take(s.BidPrice1, s.BidVolume1, s.AskPrice1, s.AskVolume1);
            at += front::HEADER_SIZE;
            take(s.TradingDay, s.UpdateTime);
            at += 2;
            take(s.UpdateMillisec);

            Quote copy = s;
            listener.OnRtnMarketData(&copy);
            --count;
        }
        held = rest.size();
        std::memmove(buffer.data(), rest.data(), held);
    }
}

}  // namespace bench
