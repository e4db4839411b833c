#pragma once

// The servers' side: numbered quotes, made beforehand as far as possible so that the sender is never the limit.

#include <cstddef>
#include <vector>

#include "customer.h"

namespace bench {

inline front::Record quote_of(long long security) {
    return front::market_record(
        "MarketData",
        {{"ExchangeID", EXCHANGE}, {"SecurityID", code_of(security)}, {"SecurityName", "A name"}, {"LastPrice", 10.5}});
}

/// A group whose datagrams go through the securities in a mixed order. It sends no heartbeats by itself.
class GroupFeed : public front::Group {
public:
    static constexpr std::size_t SIZE = 2 + sizeof(Quote);

    /// So many leave with one system call; one by one, no sender could outrun a reader.
    static constexpr long long TRAIN = 16;

    explicit GroupFeed(long long securities = SECURITIES) {
        heartbeats(false);
        for (long long i = 0; i < securities; ++i) {
            quotes_.push_back(front::datagram("MarketData", quote_of(i * 7919 % securities).bytes()));
        }
    }

    /// With the time in it.
    void send_timed() {
        front::Bytes& datagram = next();
        front::put(datagram, 2 + offsetof(Quote, Turnover), now());
        send(datagram);
        front::put(datagram, 2 + offsetof(Quote, Turnover), 0.0);
    }

    /// At most `rate` millions a second. Returns the rate that it was.
    double flood(long long count, double rate = 1e9) {
        const double start = now();
        for (long long done = 0; done < count;) {
            while (now() < start + static_cast<double>(done) / rate) continue;
            train_.clear();
            for (const long long end = std::min(done + TRAIN, count); done < end; ++done) train_ += next();
            send_train(train_, SIZE);
        }
        return static_cast<double>(count) / (now() - start);
    }

    long long sent = 0;

private:
    front::Bytes& next() {
        front::Bytes& datagram = quotes_[static_cast<std::size_t>(sent) % quotes_.size()];
        front::put(datagram, 2 + offsetof(Quote, Volume), ++sent);
        return datagram;
    }

    std::vector<front::Bytes> quotes_;
    front::Bytes train_;
};

/// A front whose returns have the base and three slices.
class FrontFeed : public front::MarketFront {
public:
    explicit FrontFeed(long long securities = SECURITIES) : MarketFront({false, SERVER_CPU}) {
        tcp().record(false);
        const int id = front::market_data().message("RtnMarketData").id;
        for (long long i = 0; i < securities; ++i) {
            bodies_.push_back(front::root(id, slices(quote_of(i * 7919 % securities), SLICES)));
        }
    }

    /// Goes through the first `among` securities, or all.
    void publish(long long count, std::size_t among = 0) {
        tcp().together([&] {
            for (long long i = 0; i < count; ++i) {
                front::Bytes& body = bodies_[static_cast<std::size_t>(sent) % (among ? among : bodies_.size())];
                front::put(body, VOLUME_AT, ++sent);
                tcp().publish(front::DIALOG, body);
            }
        });
    }

    static inline const std::vector<front::View> SLICES{"MarketDataLastMatch", "MarketDataBase", "MarketDataBestPrice",
                                                        "MarketDataUpdateTime"};
    long long sent = 0;

private:
    static constexpr std::size_t VOLUME_AT = 2 * front::HEADER_SIZE + 8;  // in the first slice

    std::vector<front::Bytes> bodies_;
};

}  // namespace bench
