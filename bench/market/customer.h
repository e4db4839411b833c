#pragma once

#include <atomic>
#include <functional>
#include <set>
#include <string>
#include <thread>

#include "front/group.h"
#include "front/marketfront.h"
#include "measure.h"
#include "support/eventually.h"
#include "xmdapi.h"

namespace bench {

using Quote = KELOLEV1API::CKELOVazuMarketDataField;

constexpr char EXCHANGE = '1';
constexpr int SECURITIES = 5'000;

inline std::string code_of(long long security) { return std::to_string(600'000 + security); }

/// What the library and the raw programs call. A quote's Volume is its number, its Turnover the time when it left.
class Listener : public KELOLEV1API::CKELOVazuXMdSpi {
public:
    [[gnu::noinline]] void OnRtnMarketData(Quote* quote) override {
        if (quote->Turnover != 0) latencies->add(now() - quote->Turnover);
        if (quote->Volume <= last_) ++disordered;
        last_ = quote->Volume;
        if (quote->Volume == sleep_at) std::this_thread::sleep_for(std::chrono::milliseconds(100));
        while (held) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        heard.store(heard.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    }

    /// Waits until it has heard `count` in all, or nothing for a while. Returns how many are missing.
    long long missing_of(long long count) const {
        for (long long seen = heard; seen < count; seen = heard) {
            if (!eventually([&] { return heard != seen; }, std::chrono::milliseconds(300))) break;
        }
        return count - heard;
    }

    alignas(64) std::atomic<long long> heard{0};
    std::atomic<long long> disordered{0};
    std::atomic<long long> sleep_at{-1};
    std::atomic<bool> held{false};
    Samples* latencies = nullptr;

private:
    long long last_ = 0;
};

/// Logged in and subscribed to the whole exchange when constructed, and again after every loss.
class Customer : public Listener {
public:
    explicit Customer(const front::Group& group) : api(create('2')) {
        std::string interface = front::LOOPBACK;
        api->RegisterMulticast(group.address().data(), interface.data(), interface.data());
        start([&] { group.send_heartbeat(); });
    }

    explicit Customer(const front::MarketFront& front) : api(create('1')) {
        api->RegisterFront(front.address().data());
        start([] {});
    }

    ~Customer() override { api->Release(); }

    KELOLEV1API::CKELOVazuXMdApi* const api;
    std::set<pid_t> own_threads;
    pid_t io_thread = 0;
    std::atomic<int> subscriptions{0};  ///< answered ones
    std::atomic<bool> connected{false};

private:
    static KELOLEV1API::CKELOVazuXMdApi* create(char mode) {
        return KELOLEV1API::CKELOVazuXMdApi::CreateVazuXMdApi(mode, '1');
    }

    void start(const std::function<void()>& meanwhile) {
        const std::set<pid_t> others = threads();
        api->RegisterSpi(this);
        pin(IO_CPU);  // its threads inherit that, and the callback thread moves on
        api->Init(nullptr);
        pin(CUSTOMER_CPU);
        require(eventually([&] { return meanwhile(), subscriptions > 0; }), "login");
        for (const pid_t thread : threads()) {
            if (others.contains(thread)) continue;
            own_threads.insert(thread);
            if (thread != callback_thread_) io_thread = thread;
        }
    }

    void OnFrontConnected() override {
        pin(CALLBACK_CPU);
        connected = true;
        callback_thread_ = gettid();
        KELOLEV1API::CKELOVazuReqUserLoginField login{};
        api->ReqUserLogin(&login, 1);
    }
    void OnFrontDisconnected(int) override { connected = false; }
    void OnRspUserLogin(KELOLEV1API::CKELOVazuRspUserLoginField*, KELOLEV1API::CKELOVazuRspInfoField*, int) override {
        char* everything = nullptr;
        api->SubscribeMarketData(&everything, 1, EXCHANGE);
    }
    void OnRspSubMarketData(KELOLEV1API::CKELOVazuSpecificSecurityField*,
                            KELOLEV1API::CKELOVazuRspInfoField*) override {
        ++subscriptions;
    }

    std::atomic<pid_t> callback_thread_{0};
};

}  // namespace bench
