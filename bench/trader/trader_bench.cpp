// The shared library traderapi, as a customer uses it, beside the raw socket. Give section names to run only those.

#include <fcntl.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <set>
#include <string>

#include "front/tradingfront.h"
#include "measure.h"
#include "rawsocket.h"
#include "support/eventually.h"
#include "support/temporaryfolder.h"
#include "traderapi.h"

using namespace KELOSTOCKAPI;
using namespace bench;

namespace {

constexpr int MILLION = 1'000'000;
constexpr int ORDER_QUERY = 0x1035;

std::set<pid_t> threads() {
    std::set<pid_t> ids;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        ids.insert(std::stoi(task.path().filename()));
    }
    return ids;
}

CKELOVazuInputOrderField an_order() {
    CKELOVazuInputOrderField order{};
    order.ExchangeID = '1';
    std::strcpy(order.InvestorID, "00012345");
    std::strcpy(order.ShareholderID, "A123456789");
    std::strcpy(order.SecurityID, "600000");
    order.LimitPrice = 10.5;
    order.VolumeTotalOriginal = 100;
    return order;
}

/// Answers orders with bytes made beforehand, as the raw pair does, or not at all.
struct Front : front::TradingFront {
    Front(bool spin, bool answers) : TradingFront(front::stock(), {spin, SERVER_CPU}, {false, QUERY_SERVER_CPU}) {
        tcp().record(false);
        query().tcp().record(false);
        on("ReqOrderInsert", [this, answers](const front::Package&) {
            if (answers) tcp().publish(front::DIALOG, answer_body);
        });
    }

    const front::Bytes request_body = body("ReqOrderInsert", front::bytes_of(an_order()));
    const front::Bytes answer_body = body("RspOrderInsert", front::bytes_of(an_order()));
};

/// Logged in when constructed.
class Customer : CKELOVazuTraderSpi {
public:
    Customer(Front& front, bool spin)
        : api(CKELOVazuTraderApi::CreateVazuTraderApi(folder_.path().c_str(), false, spin ? '2' : '0')) {
        const std::set<pid_t> others = threads();
        api->RegisterSpi(this);
        api->RegisterFront(front.address().data());
        api->SubscribePrivateTopic(RESUME_FROM_FILE);
        api->SubscribePublicTopic(RESUME_FROM_FILE);
        api->Init();
        std::vector<int> cpus{QUERY_CPU, IO_CPU, CALLBACK_CPU};  // the threads start in the reverse order
        for (pid_t thread : threads()) {
            if (others.contains(thread)) continue;
            pin(cpus.back(), thread);
            cpus.pop_back();
        }
        require(eventually([this] { return logged_in_.load(); }), "login");
        require(front.tcp().wait_subscribed(front::PRIVATE), "subscription");
    }
    ~Customer() override { api->Release(); }

    void insert() { require(api->ReqOrderInsert(&order_, 1) == 0, "an order is accepted"); }

    /// From the call to its callback.
    double trip() {
        const double start = now();
        insert();
        while (answered_at_ < start) __builtin_ia32_pause();
        return answered_at_ - start;
    }

    void ask_orders() {
        CKELOVazuQryOrderField all{};
        require(api->ReqQryOrder(&all, 1) == 0, "a query is accepted");
    }

private:
    void OnFrontConnected() override {
        CKELOVazuReqUserLoginField login{};
        api->ReqUserLogin(&login, 1);
    }
    void OnRspUserLogin(CKELOVazuRspUserLoginField*, CKELOVazuRspInfoField*, int) override { logged_in_ = true; }
    void OnRspOrderInsert(CKELOVazuInputOrderField*, CKELOVazuRspInfoField*, int) override { answered_at_ = now(); }
    void OnRtnOrder(CKELOVazuOrderField*) override { count(); }
    void OnRspQryOrder(CKELOVazuOrderField* row, CKELOVazuRspInfoField*, int, bool) override {
        if (row) count();
    }
    void count() { heard.store(heard.load(std::memory_order_relaxed) + 1, std::memory_order_release); }

    TemporaryFolder folder_;
    CKELOVazuInputOrderField order_ = an_order();
    std::atomic<bool> logged_in_{false};
    alignas(64) std::atomic<double> answered_at_{0};

public:
    alignas(64) std::atomic<int> heard{0};  ///< returns and rows
    alignas(64) CKELOVazuTraderApi* const api;
};

void memory() {
    Front front(false, true);
    const double before = resident_kib();
    Customer customer(front, false);
    print("resident after login", resident_kib() - before, "KiB", "< 4096");
}

void round_trips(const Rhythm& rhythm, const char* p50_goal, const char* p99_goal) {
    Samples ours;
    Samples raw;
    for (int round = 0; round < rhythm.rounds; ++round) {
        std::optional<Front> front(std::in_place, rhythm.spin, true);
        const std::size_t request_size = front::HEADER_SIZE + front->request_body.size();
        const std::size_t answer_size = front::HEADER_SIZE + front->answer_body.size();
        {
            Customer customer(*front, rhythm.spin);
            rhythm.play(ours, [&] { return customer.trip(); });
        }
        front.reset();
        raw_ping_pong(rhythm, request_size, answer_size, raw);
    }
    compare_round_trips(ours, raw, p50_goal, p99_goal);
}

void calls() {
    Front front(true, false);
    Customer customer(front, true);
    Samples times(MILLION);
    for (int i = 0; i < MILLION; ++i) {
        const double start = now();
        customer.insert();
        times.add(now() - start);
    }
    print("a million in a row, p50", times.percentile(50), "us", "< 0.3");
    print("p99.9", times.percentile(99.9), "us", "< 5");
    print("longest, interrupts included", times.percentile(100), "us");
}

void orders() {
    Samples stored;
    Samples sent;
    Samples raw;
    for (int round = 0; round < 5; ++round) {
        Front front(true, false);
        raw.add(raw_stream(front.tcp(), front.request_body, MILLION));
        Customer customer(front, true);
        const std::size_t goal = front.tcp().data_count() + MILLION;
        const double start = now();
        for (int i = 0; i < MILLION; ++i) customer.insert();
        stored.add(MILLION / (now() - start));
        while (front.tcp().data_count() < goal) continue;
        sent.add(MILLION / (now() - start));
    }
    print("stored, best of five", stored.percentile(100), "M/s", ">= 1.5");
    print("arrived, best of five", sent.percentile(100), "M/s");
    print("against the raw socket", sent.percentile(100) / raw.percentile(100), "x", ">= 1");
}

/// Millions a second of `count` packages that `server` holds back, once they are let go.
double let_go(front::Server& server, Customer& customer, int count) {
    const int goal = customer.heard + count;
    const double start = now();
    server.mute(false);
    while (customer.heard < goal) std::this_thread::sleep_for(std::chrono::microseconds(200));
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

void returns() {
    constexpr int COUNT = 300'000;
    Samples rates;
    Samples raw;
    for (int round = 0; round < 5; ++round) {
        raw.add(raw_positions(COUNT));
        Front front(true, false);
        Customer customer(front, true);
        const front::Bytes body = front.body("RtnOrder", front.record("RtnOrder").set("OrderStatus", '2').bytes());
        front.tcp().mute(true);
        for (int i = 0; i < COUNT; ++i) front.tcp().publish(front::PRIVATE, body);
        rates.add(let_go(front.tcp(), customer, COUNT));
    }
    print("into callbacks and the file, best of five", rates.percentile(100), "M/s", ">= 0.7");
    print("against bare writes of the position", rates.percentile(100) / raw.percentile(100), "x");
}

/// Has the front make the answer to an order query, and hold it back.
void prepare_rows(Front& front, Customer& customer, int count) {
    const front::Bytes row = front::Bytes(6, '7') + front::zeros(sizeof(CKELOVazuOrderField) - 6);
    front.query().set_rows(ORDER_QUERY, std::vector<front::Bytes>(static_cast<std::size_t>(count), row));
    front.query().tcp().mute(true);
    customer.ask_orders();
    require(eventually([&] { return front.query().tcp().unsent() > row.size() * static_cast<std::size_t>(count); }),
            "rows");
}

void rows() {
    constexpr int COUNT = 100'000;
    Front front(true, true);
    Customer customer(front, true);
    Samples rates;
    Samples alone;
    Samples beside;
    for (int round = 0; round < 5; ++round) {
        prepare_rows(front, customer, COUNT);
        rates.add(let_go(front.query().tcp(), customer, COUNT));

        prepare_rows(front, customer, COUNT);
        SPINNING.play(alone, [&] { return customer.trip(); });
        const int goal = customer.heard + COUNT;
        front.query().tcp().mute(false);
        while (customer.heard < goal) beside.add(customer.trip());
    }
    print("into callbacks, best of five", rates.percentile(100), "M/s", ">= 1");
    compare("order to answer beside them, p50", beside.percentile(50), alone.percentile(50), "<= 1.2");
}

}  // namespace

int main(int argc, char** argv) {
    return run_sections(argc, argv,
                        {
                            {"memory", memory},
                            {"spinning", [] { round_trips(SPINNING, "<= 1.25", "<= 1.5"); }},
                            {"sleeping", [] { round_trips(SLEEPING, "<= 1.5", ""); }},
                            {"calls", calls},
                            {"orders", orders},
                            {"returns", returns},
                            {"rows", rows},
                        });
}
