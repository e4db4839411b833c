// The shared library xmdapi, as a customer uses it, beside raw programs. Give section names to run only those.

#include <signal.h>
#include <sys/wait.h>

#include <optional>

#include "rawreaders.h"
#include "support/ownnetwork.h"

using namespace bench;
using namespace std::chrono_literals;
using KELOLEV1API::CKELOVazuXMdApi;

namespace {

constexpr long long MILLION = 1'000'000;

/// The library and a raw reader, each with a group of its own, so that they can take turns.
struct Pair {
    explicit Pair(long long securities = SECURITIES) : feed(securities), raw_feed(securities) {}

    GroupFeed feed;
    Customer customer{feed};
    GroupFeed raw_feed;
    const front::Socket raw_socket = raw_feed.listen();
    Listener raw;
};

// ---- Memory

/// In a process of its own, in which the library has not touched a page yet.
void afresh(void (*measure)()) {
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        measure();
        std::fflush(stdout);
        std::_Exit(0);
    }
    int status = 1;
    require(waitpid(child, &status, 0) == child && status == 0, "a measurement");
}

void memory_by_group() {
    GroupFeed feed;
    const double before = resident_kib();
    const Customer customer(feed);
    print("after login, multicast", resident_kib() - before, "KiB", "< 3072");
}

void memory_by_front() {
    FrontFeed feed;
    const double before = resident_kib();
    const Customer customer(feed);
    print("after login, TCP", resident_kib() - before, "KiB", "< 3072");

    const auto stream = [&](long long count, std::size_t among) {
        for (long long done = 0; done < count; done += 100) {
            feed.publish(100, among);
            require(customer.missing_of(feed.sent) == 0, "returns");
        }
        return resident_kib();
    };
    const double with_one = stream(200'000, 1);  // by now the flow has all the memory that it will use
    const double each = (stream(SECURITIES, 0) - with_one) * 1024 / SECURITIES;
    print("each of 5,000 securities", each / sizeof(Quote), "x", "<= 1.5");
}

// ---- Latency

/// Sends `count` datagrams, one every `pause` microseconds, and times all but the first tenth.
void play(GroupFeed& feed, Listener& listener, Samples& samples, int count, double pause) {
    listener.latencies = &samples;
    for (int i = -count / 10; i < count; ++i) {
        const double next = now() + pause;
        if (pause >= 1000) std::this_thread::sleep_for(std::chrono::duration<double, std::micro>(pause));
        while (now() < next) continue;
        i < 0 ? void(feed.flood(1)) : feed.send_timed();
    }
    require(listener.missing_of(feed.sent) == 0, "datagrams");
}

struct Latencies {
    Samples ours, raw;

    Latencies(bool spin, int rounds, int count, double pause)
        : ours(static_cast<std::size_t>(rounds * count)), raw(static_cast<std::size_t>(rounds * count)) {
        Pair pair;
        for (int round = 0; round < rounds; ++round) {
            play(pair.feed, pair.customer, ours, count, pause);
            const RawGroupReader reader(pair.raw_socket, pair.raw, spin);
            play(pair.raw_feed, pair.raw, raw, count, pause);
        }
    }

    void compare(const char* what, double percent, const char* goal = "") {
        bench::compare(what, ours.percentile(percent), raw.percentile(percent), goal);
    }
};

void warm() {
    Latencies latencies(true, 50, 2'000, 50);
    latencies.compare("datagram to callback, p50", 50, "<= 1.35");
    latencies.compare("p95", 95);
    latencies.compare("p99", 99, "<= 1.6");
}

void cold(int count, double pause, const char* what, const char* goal) {
    Latencies latencies(false, 30, count, pause);
    latencies.compare(what, 50, goal);
    latencies.compare("p95", 95);
    latencies.compare("longest: no time-out of 1000 us in it", 100);
}

void cold() {
    cold(200, 1'000, "datagram to callback, 1 ms apart, p50", "<= 1.7");
    cold(20, 10'000, "datagram to callback, 10 ms apart, p50", "<= 1.6");
}

// ---- Floods

/// Lowers the rate until a million arrive, and returns it; 0 when the machine is too busy for that.
double highest_rate(GroupFeed& feed, const Listener& listener) {
    for (double rate = 1e9; rate > 0.4; rate *= 0.9) {
        const long long goal = listener.heard + MILLION;
        rate = feed.flood(MILLION, rate);
        if (listener.missing_of(goal) == 0) return rate;
    }
    return 0;
}

void million() {
    GroupFeed raw_feed;
    Listener raw;
    const front::Socket raw_socket = raw_feed.listen();
    std::optional<RawGroupReader> reader(std::in_place, raw_socket, raw, true);
    const double raw_rate = highest_rate(raw_feed, raw);
    reader.reset();
    print("highest rate of the raw reader without loss", raw_rate, "M/s");
    if (raw_rate == 0) return;

    GroupFeed feed;
    Customer customer(feed);
    for (const bool sleeps : {false, true}) {
        if (sleeps) customer.sleep_at = feed.sent + 1000;
        const long long goal = customer.heard + MILLION;
        feed.flood(MILLION, 0.9 * raw_rate);
        print(sleeps ? "the same with a callback that sleeps 100 ms" : "lost at 0.9 of it",
              static_cast<double>(customer.missing_of(goal)), "", "0");
    }
    print("out of order", static_cast<double>(customer.disordered), "", "0");
    print("highest rate without loss", highest_rate(feed, customer) / raw_rate, "x");
}

/// How many datagrams a socket surely holds.
long long room_of(Pair& pair) {
    pair.raw_feed.flood(50'000);
    long long held = 0;
    for (char byte; recv(pair.raw_socket.fd(), &byte, 1, MSG_DONTWAIT) > 0;) ++held;
    return held * 9 / 10;
}

std::atomic<bool> frozen{false};

/// Holds the reader up in a signal handler while `count` are sent. Returns the microseconds until `heard` have arrived.
double time_to_empty(GroupFeed& feed, const Listener& listener, pid_t reader, long long count, long long heard) {
    signal(SIGPROF, [](int) {
        for (frozen = true; frozen;) continue;
    });
    const long long goal = listener.heard + heard;
    tgkill(getpid(), reader, SIGPROF);
    while (!frozen) continue;
    feed.flood(count);
    const double start = now();
    frozen = false;
    while (listener.heard < goal) {
        const double look_again = now() + 10;  // leaves the counter's cache line alone
        while (now() < look_again) continue;
        require(look_again < start + 5e6, "all that the socket held");
    }
    return now() - start;
}

void full() {
    Pair pair;
    const long long count = room_of(pair);
    Samples ours;
    Samples raw;
    for (int round = 0; round < 100; ++round) {
        ours.add(time_to_empty(pair.feed, pair.customer, pair.customer.io_thread, count, count));
        const RawGroupReader reader(pair.raw_socket, pair.raw, true);
        raw.add(time_to_empty(pair.raw_feed, pair.raw, reader.thread(), count, count));
    }
    print("the socket holds (net.core.rmem_max)", static_cast<double>(count), "");
    print("emptying it into callbacks", static_cast<double>(count) / ours.percentile(50), "M/s");
    print("against the raw reader", raw.percentile(50) / ours.percentile(50), "x", ">= 0.7");
}

void returns() {
    constexpr long long COUNT = 300'000;
    const auto rate = [](FrontFeed& feed, const Listener& listener) {
        feed.tcp().mute(true);
        feed.publish(COUNT);
        const double start = now();
        feed.tcp().mute(false);
        require(eventually([&] { return listener.heard == feed.sent; }) && listener.disordered == 0, "returns");
        return COUNT / (now() - start);
    };
    FrontFeed feed;
    const Customer customer(feed);
    FrontFeed raw_feed;
    Listener listener;
    const front::Socket socket = front::Socket::open(SOCK_STREAM);
    const front::Bytes ask = front::subscribe_request(front::DIALOG, 0);
    require(socket.connect(raw_feed.port()) && send(socket.fd(), ask.data(), ask.size(), 0) > 0 &&
                raw_feed.tcp().wait_subscribed(front::DIALOG),
            "connect");
    Samples ours;
    Samples raw;
    for (int round = 0; round < 11; ++round) {
        ours.add(rate(feed, customer));
        const std::jthread reader([&] {
            pin(IO_CPU);
            read_returns(socket, listener, COUNT);
        });
        raw.add(rate(raw_feed, listener));
    }
    print("base and three slices, merged", ours.percentile(50), "M/s");
    print("against the raw program", ours.percentile(50) / raw.percentile(50), "x", ">= 0.5");
}

// ---- Filters

/// Every second one of twice as many securities.
class Codes {
public:
    explicit Codes(int first) : texts_(SECURITIES) {
        for (std::string& text : texts_) {
            text = code_of(first + 2 * std::ssize(pointers_));
            pointers_.push_back(text.data());
        }
    }

    void give(CKELOVazuXMdApi* api, int (CKELOVazuXMdApi::*method)(char**, int, char)) {
        require((api->*method)(pointers_.data(), SECURITIES, EXCHANGE) == 0, "a subscription");
    }

private:
    std::vector<std::string> texts_;
    std::vector<char*> pointers_;
};

void filter() {
    Pair pair(2 * SECURITIES);
    Customer& customer = pair.customer;
    const long long count = room_of(pair) / 2 * 2;
    Codes even(0);
    Codes odd(1);

    // The kinds share their lock, and each has an empty filter. Noise only adds, so the best of them counts.
    Samples longest;
    for (const auto method : {&CKELOVazuXMdApi::SubscribePHMarketData, &CKELOVazuXMdApi::SubscribeSpecialMarketData,
                              &CKELOVazuXMdApi::SubscribeIOPV, &CKELOVazuXMdApi::SubscribeSecurityStatus,
                              &CKELOVazuXMdApi::SubscribeSPMarketData}) {
        const std::jthread subscriber([&] {
            pin(SERVER_CPU);
            std::this_thread::sleep_for(2ms);
            even.give(customer.api, method);
            odd.give(customer.api, method);
        });
        Samples latencies(400);
        play(pair.feed, customer, latencies, 400, 20);
        longest.add(latencies.percentile(100));
    }
    print("twice 5,000 codes hold the feed up", longest.percentile(0), "us", "< 500");

    Samples whole;
    Samples by_code;
    char* everything = nullptr;
    even.give(customer.api, &CKELOVazuXMdApi::SubscribeMarketData);
    for (int round = 0; round < 100; ++round) {
        customer.api->UnSubscribeMarketData(&everything, 1, EXCHANGE);
        by_code.add(time_to_empty(pair.feed, customer, customer.io_thread, count, count / 2));
        std::this_thread::sleep_for(2ms);  // the last one may be on its way to be dropped
        customer.api->SubscribeMarketData(&everything, 1, EXCHANGE);
        whole.add(time_to_empty(pair.feed, customer, customer.io_thread, count, count));
    }
    compare("a full socket, by code against all", by_code.percentile(50), whole.percentile(50), "<= 1.1");
}

// ---- Idleness

double busy_microseconds(const Customer& customer) {
    double sum = 0;
    for (const pid_t thread : customer.own_threads) {
        double nanoseconds = 0;
        require(!!(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/schedstat") >> nanoseconds), "times");
        sum += nanoseconds / 1000;
    }
    return sum;
}

void idle() {
    constexpr int SECONDS = 5;
    FrontFeed front;
    GroupFeed group;
    const Customer by_front(front);
    const Customer by_group(group);
    const double before[] = {busy_microseconds(by_front), busy_microseconds(by_group)};
    for (int second = 0; second < SECONDS; ++second) {
        std::this_thread::sleep_for(1s);
        group.send_heartbeat();
    }
    print("TCP, of a core", (busy_microseconds(by_front) - before[0]) / (SECONDS * 1e4), "%", "< 1");
    print("multicast, of a core", (busy_microseconds(by_group) - before[1]) / (SECONDS * 1e4), "%", "< 1");
}

}  // namespace

int main(int argc, char** argv) {
    keep_the_heap();
    if (!enter_own_network()) std::puts("No network of its own: the floods share the host's loopback interface.");
    return run_sections(argc, argv,
                        {
                            {"memory", [] { afresh(memory_by_group), afresh(memory_by_front); }},
                            {"warm", warm},
                            {"cold", cold},
                            {"million", million},
                            {"full", full},
                            {"returns", returns},
                            {"filter", filter},
                            {"idle", idle},
                        });
}
