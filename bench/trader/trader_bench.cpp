// A shared trader library, as a customer uses it, beside the raw socket: trader_bench measures traderapi, and
// sptrader_bench sptraderapi. Give section names to run only those.

#include <fcntl.h>

#include <filesystem>
#include <new>
#include <set>

#include "customer.h"
#include "front/tradingfront.h"
#include "measure.h"
#include "rawsocket.h"
#include "support/eventually.h"
#include "support/temporaryfolder.h"

using namespace bench;
using namespace std::chrono_literals;

namespace {

std::atomic<bool> counts_allocations;
std::atomic<int> allocations;

}  // namespace

[[gnu::noinline]] void* operator new(std::size_t size) {
    if (counts_allocations.load(std::memory_order_relaxed)) ++allocations;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace {

constexpr int MILLION = 1'000'000;

const Library& measured = MEASURED();
const bool is_stock = &measured == &traderapi();

const char* stock_goal(const char* goal) { return is_stock ? goal : ""; }

/// Answers orders with bytes made beforehand, as the raw pair does, or not at all.
struct Front : front::TradingFront {
    enum Answers { NOT, AT_ONCE, NOTING_THE_TIME };

    explicit Front(Answers answers, const Library& client = measured)
        : TradingFront(client.dialect, {true, SERVER_CPU}, {false, QUERY_SERVER_CPU}), library(client) {
        tcp().record(false);
        query().tcp().record(false);
        on("ReqOrderInsert", [this, answers](const front::Package&) {
            if (answers == NOTING_THE_TIME) arrived_at = now();
            if (answers != NOT) tcp().publish(front::DIALOG, answer_body);
        });
    }

    const Library& library;
    const front::Bytes request_body = body("ReqOrderInsert", library.order);
    const front::Bytes answer_body = body("RspOrderInsert", library.order);
    const front::Bytes return_body = body("RtnOrder", record("RtnOrder").set({{"OrderStatus", '2'}}).bytes());
    alignas(64) std::atomic<double> arrived_at{0};
};

/// While it lives, standard error goes nowhere: an options login lists the host's interfaces there.
class Quiet {
public:
    Quiet() { dup2(front::Socket(open("/dev/null", O_WRONLY)).fd(), STDERR_FILENO); }
    ~Quiet() { dup2(error_output_.fd(), STDERR_FILENO); }

private:
    const front::Socket error_output_{dup(STDERR_FILENO)};
};

std::unique_ptr<Customer> log_in(Front& front, char mode) {
    std::optional<Quiet> quiet(std::in_place);
    const std::set<pid_t> others = threads();
    std::unique_ptr<Customer> customer = front.library.start(front.address(), mode);
    std::vector<int> cpus{QUERY_CPU, IO_CPU, CALLBACK_CPU};  // the threads start in the reverse order
    for (pid_t thread : threads()) {
        if (others.contains(thread)) continue;
        pin(cpus.back(), thread);
        cpus.pop_back();
    }
    const bool logged_in = eventually([&] { return customer->logged_in.load(); });
    quiet.reset();
    require(logged_in && front.tcp().wait_subscribed(front::PRIVATE), "login");
    return customer;
}

/// From `start` to the first answer after it.
double await(const std::atomic<double>& answered_at, double start) {
    while (answered_at < start) __builtin_ia32_pause();
    return answered_at - start;
}

double trip(Customer& customer) {
    const double start = now();
    customer.insert();
    return await(customer.answered_at, start);
}

void memory() {
    Front front(Front::NOT);
    const double before = resident_kib();
    const auto customer = log_in(front, '0');
    print("resident after login", resident_kib() - before, "KiB", "< 4096");
}

void spinning() {
    Samples ours;
    Samples raw;
    for (int round = 0; round < SPINNING.rounds; ++round) {
        std::optional<Front> front(std::in_place, Front::AT_ONCE);
        const std::size_t request_size = front::HEADER_SIZE + front->request_body.size();
        const std::size_t answer_size = front::HEADER_SIZE + front->answer_body.size();
        {
            const auto customer = log_in(*front, '2');
            SPINNING.play(ours, [&] { return trip(*customer); });
        }
        front.reset();
        raw_ping_pong(SPINNING, request_size, answer_size, raw);
    }
    compare_round_trips(ours, raw, "<= 1.25", "<= 1.5");
}

/// The least that a client with callbacks can do: a second thread sleeps on the socket. `flow` must bring nothing but
/// packages with `body`, and `play` gets the socket and the time of the latest.
template <class Play>
void with_raw_client(Front& front, int flow, const front::Bytes& body, Play play) {
    front.tcp().ask_on_accept(false);
    front.tcp().heartbeats(false);
    RawSocket client = RawSocket::connect(front.port(), false);
    client.send(front::subscribe_request(flow, 0));
    require(front.tcp().wait_subscribed(flow), "a raw client");

    std::atomic<double> heard_at{0};
    const std::jthread reader([&] {
        pin(IO_CPU);
        while (client.receive(front::HEADER_SIZE + body.size())) heard_at = now();
    });
    play(client, heard_at);
    front.tcp().cut();
}

/// The times of orders that are sent once a millisecond, so that every thread that may sleep does.
struct SlowOrders {
    Samples call, to_front, round_trip;

    template <class Send>
    void play(const Front& front, const std::atomic<double>& answered_at, Send send) {
        EVERY_MS.play(round_trip, [&] {
            const double start = now();
            send();
            call.add(now() - start);
            const double time = await(answered_at, start);
            to_front.add(front.arrived_at - start);
            return time;
        });
    }
};

void play_raw_orders(SlowOrders& times) {
    Front front(Front::NOTING_THE_TIME);
    with_raw_client(front, front::DIALOG, front.answer_body, [&](RawSocket& client, const auto& answered_at) {
        front::Bytes request = front::package(front::DIALOG, 0, front.request_body);
        std::uint32_t number = 0;
        times.play(front, answered_at, [&] {
            front::put(request, 4, ++number);
            client.send(request);
        });
    });
}

void sleeping() {
    SlowOrders ours;
    SlowOrders raw;
    for (int round = 0; round < EVERY_MS.rounds; ++round) {
        play_raw_orders(raw);
        Front front(Front::NOTING_THE_TIME);
        const auto customer = log_in(front, '0');
        ours.play(front, customer->answered_at, [&] { customer->insert(); });
    }
    compare("the call, p50", ours.call.percentile(50), raw.call.percentile(50));
    compare("until the front has the order, p50", ours.to_front.percentile(50), raw.to_front.percentile(50), "<= 1.2");
    compare("round trip, p50", ours.round_trip.percentile(50), raw.round_trip.percentile(50), "<= 1.2");
    compare("round trip, p99", ours.round_trip.percentile(99), raw.round_trip.percentile(99));
}

/// From the moment before the front writes a return until `heard` changes.
double return_trip(Front& front, const auto& heard) {
    const auto before = heard.load();
    double start = 0;
    front.tcp().together([&] {  // without the wait for the front's lock
        start = now();
        front.tcp().publish(front::PRIVATE, front.return_body);
    });
    while (heard == before) __builtin_ia32_pause();
    return now() - start;
}

void unasked(const Rhythm& rhythm, const char* what, const char* goal) {
    Samples ours;
    Samples raw;
    for (int round = 0; round < rhythm.rounds; ++round) {
        {
            Front front(Front::NOT);
            with_raw_client(front, front::PRIVATE, front.return_body, [&](RawSocket&, const auto& heard_at) {
                rhythm.play(raw, [&] { return return_trip(front, heard_at); });
            });
        }
        Front front(Front::NOT);
        const auto customer = log_in(front, '0');
        rhythm.play(ours, [&] { return return_trip(front, customer->heard); });
    }
    compare(what, ours.percentile(50), raw.percentile(50), goal);
    compare("p99", ours.percentile(99), raw.percentile(99));
}

void unasked() {
    unasked(EVERY_MS, "return to callback, 1 ms apart, p50", "<= 1.7");
    unasked(SLEEPING, "return to callback, 10 ms apart, p50", "<= 1.6");
}

void time_calls(const Library& library, Samples& times) {
    Front front(Front::NOT, library);
    const auto customer = log_in(front, '2');
    for (int i = 0; i < MILLION; ++i) {
        const double start = now();
        customer->insert();
        times.add(now() - start);
    }
}

void calls() {
    constexpr int ROUNDS = 3;
    Samples times(ROUNDS * MILLION);
    Samples stock(ROUNDS * MILLION);
    for (int round = 0; round < ROUNDS; ++round) {
        time_calls(measured, times);
        if (!is_stock) time_calls(traderapi(), stock);
    }
    print("a million in a row, p50", times.percentile(50), "us", stock_goal("< 0.3"));
    if (!is_stock) compare("against the stock call", times.percentile(50), stock.percentile(50), "<= 1.3");
    print("p99.9", times.percentile(99.9), "us", "< 5");
    print("longest, interrupts included", times.percentile(100), "us");
}

void orders() {
    Samples stored;
    Samples sent;
    Samples raw;
    for (int round = 0; round < 5; ++round) {
        Front front(Front::NOT);
        raw.add(raw_stream(front.tcp(), front.request_body, MILLION));
        const auto customer = log_in(front, '2');
        const std::size_t goal = front.tcp().data_count() + MILLION;
        const double start = now();
        for (int i = 0; i < MILLION; ++i) customer->insert();
        stored.add(MILLION / (now() - start));
        while (front.tcp().data_count() < goal) continue;
        sent.add(MILLION / (now() - start));
    }
    print("stored, best of five", stored.percentile(100), "M/s", stock_goal(">= 1.5"));
    print("arrived, best of five", sent.percentile(100), "M/s");
    print("against the raw socket", sent.percentile(100) / raw.percentile(100), "x", stock_goal(">= 1"));
}

/// Millions a second of `count` packages that `server` holds back, once they are let go. Each adds one to `heard`.
double let_go(front::Server& server, const std::atomic<int>& heard, int count) {
    const int goal = heard + count;
    const double start = now();
    server.mute(false);
    while (heard < goal) std::this_thread::sleep_for(200us);
    return count / (now() - start);
}

/// Millions a second of bare writes of a position. Every return needs one, so this is the most that the machine allows.
double raw_positions(int count) {
    const TemporaryFolder folder;
    const int fd = open((std::filesystem::path(folder.path()) / "raw").c_str(), O_RDWR | O_CREAT, 0600);
    const char position[13] = {};
    const double start = now();
    for (int i = 0; i < count; ++i) require(pwrite(fd, position, sizeof position, 0) > 0, "a position is written");
    const double rate = count / (now() - start);
    close(fd);
    return rate;
}

void stream_returns(const char* what, front::View message, front::Values values, std::atomic<int> Customer::*heard,
                    const char* goal) {
    constexpr int COUNT = 300'000;
    Samples rates;
    Samples raw;
    for (int round = 0; round < 5; ++round) {
        raw.add(raw_positions(COUNT));
        Front front(Front::NOT);
        const auto customer = log_in(front, '2');
        const front::Bytes body = front.body(message, front.record(message).set(values).bytes());
        front.tcp().mute(true);
        for (int i = 0; i < COUNT; ++i) front.tcp().publish(front::PRIVATE, body);
        rates.add(let_go(front.tcp(), *customer.*heard, COUNT));
    }
    print(what, rates.percentile(100), "M/s");
    print("against bare writes of the position", rates.percentile(100) / raw.percentile(100), "x", goal);
}

void returns() {
    stream_returns("into callbacks and the file, best of five", "RtnOrder", {{"OrderStatus", '2'}}, &Customer::heard,
                   ">= 0.75");
    if (is_stock) return;
    stream_returns("combined ones with a trade, best of five", "RtnOrderTrade",
                   {{"OrderStatus", '2'}, {"LastTradeID", "1"}}, &Customer::trades, ">= 0.65");
}

constexpr int ROWS = 100'000;

/// Has the front make the answer to an order query, and hold it back.
void prepare_rows(Front& front, Customer& customer) {
    const front::Record row(front.library.dialect.layout("OrderRow"), "777777");
    front.query().set_rows(front.library.order_query, std::vector<front::Bytes>(ROWS, row.bytes()));
    front.query().tcp().mute(true);
    customer.ask_orders();
    require(eventually([&] { return front.query().tcp().unsent() > row.bytes().size() * ROWS; }), "rows");
}

struct RowRate {
    double best;
    double allocations_a_row;  ///< The front's included.
};

RowRate stream_rows(const Library& library) {
    constexpr int ROUNDS = 5;
    Front front(Front::NOT, library);
    const auto customer = log_in(front, '2');
    Samples rates(ROUNDS);
    allocations = 0;
    for (int round = 0; round < ROUNDS; ++round) {
        prepare_rows(front, *customer);
        counts_allocations = true;
        rates.add(let_go(front.query().tcp(), customer->heard, ROWS));
        counts_allocations = false;
    }
    return {rates.percentile(100), static_cast<double>(allocations) / (ROUNDS * ROWS)};
}

void rows() {
    const RowRate rate = stream_rows(measured);
    print("into callbacks, best of five", rate.best, "M/s", stock_goal(">= 1"));
    if (!is_stock) print("against the stock rate", rate.best / stream_rows(traderapi()).best, "x", ">= 0.6");
    print("allocations a row", rate.allocations_a_row, "", "none");

    Front front(Front::AT_ONCE);
    const auto customer = log_in(front, '2');
    Samples alone;
    Samples beside;
    for (int round = 0; round < 5; ++round) {
        prepare_rows(front, *customer);
        SPINNING.play(alone, [&] { return trip(*customer); });
        const int goal = customer->heard + ROWS;
        front.query().tcp().mute(false);
        while (customer->heard < goal) beside.add(trip(*customer));
    }
    compare("order to answer beside them, p50", beside.percentile(50), alone.percentile(50), stock_goal("<= 1.2"));
}

}  // namespace

int main(int argc, char** argv) {
    keep_the_heap();
    return run_sections(argc, argv,
                        {
                            {"memory", memory},
                            {"spinning", spinning},
                            {"sleeping", sleeping},
                            {"unasked", unasked},
                            {"calls", calls},
                            {"orders", orders},
                            {"returns", returns},
                            {"rows", rows},
                        });
}
