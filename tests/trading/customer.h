#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "front/tradingfront.h"
#include "library.h"
#include "support/calllog.h"
#include "support/temporaryfolder.h"

/// A front that speaks the dialect of the library under test.
struct Front : front::TradingFront {
    Front() : TradingFront(library::dialect()) {}
};

/// A customer's program: it owns an interface object, logs in whenever it is connected, and notes every callback.
///
///     Front front;
///     Customer customer;
///     ASSERT_TRUE(customer.log_in(front));
///     customer->ReqOrderInsert(&order, 7);
///     ASSERT_TRUE(customer.wait("OnRspOrderInsert"));
///     EXPECT_EQ(customer.last("OnRspOrderInsert").request_id, 7);
///
/// Any thread, also from the hook, except for `release`.
class Customer : public CallLog {
public:
    using Api = library::Api;
    using Spi = library::Spi;
    using Resume = std::optional<library::KELO_TE_RESUME_TYPE>;  ///< Empty: not subscribed.

    static constexpr int LOGIN_ID = 9000;

    struct Options {
        std::optional<std::string> flow_path = {};  ///< Empty: a temporary directory of its own.
        bool encrypt = false;
        char mode = '0';
        const char* udp_local_address = "127.0.0.1";
        bool ext_route = false;  ///< Without effect in a library that has no ext front.
        Resume private_flow = library::RESUME_FROM_FILE;
        Resume public_flow = library::RESUME_FROM_FILE;
        bool logs_in = true;  ///< From OnFrontConnected, after the hook.
    };

    Customer() : Customer(Options{}) {}
    explicit Customer(const Options& options);
    ~Customer();

    Api* api() const { return api_; }
    Api* operator->() const { return api_; }
    Spi* spi() const { return spi_.get(); }
    const std::string& flow_path() const { return flow_path_; }

    /// RegisterFront and Init.
    void start(std::string addresses);

    /// `start`, then waits for a login answer that tells of success and until the front serves the subscribed flows.
    [[nodiscard]] bool log_in(front::TradingFront& front, const std::string& addresses = "");

    /// One request each, for the account "trader"; they return its result.
    int send_login(int request_id = LOGIN_ID);
    int send_logout(int request_id = 0);
    int send_order(int request_id);  ///< Its OrderRef is the request id too.

    void logs_in(bool on) { logs_in_ = on; }

    /// Release, at most once; the destructor does it otherwise. What was heard can still be read.
    void release();

private:
    class Listener;

    const Options options_;
    std::optional<TemporaryFolder> folder_;
    const std::string flow_path_;
    const std::unique_ptr<Spi> spi_;
    Api* const api_;
    bool released_ = false;
    std::atomic<bool> logs_in_;
};
