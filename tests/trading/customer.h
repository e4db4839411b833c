#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "front/tradingfront.h"
#include "library.h"
#include "support/eventually.h"
#include "support/temporaryfolder.h"

/// A front that speaks the dialect of the library under test.
struct Front : front::TradingFront {
    Front() : TradingFront(library::dialect()) {}
};

/// One callback, as the customer heard it.
struct Call {
    std::string_view name;  ///< "OnRtnOrder"
    front::Bytes record;    ///< Empty for a null pointer, and where the callback has no record.
    int error_id = 0;       ///< For OnFrontDisconnected, the reason.
    std::string error_text;
    int request_id = 0;
    bool is_last = false;

    template <class Record>
    Record as() const {
        return front::get<Record>(record);
    }
};

/// Waits like `eventually`, while the library's time runs about twenty times as fast, until `most` has been added.
/// Fronts keep real time, and ten seconds without a package close a connection with -12: a test that adds so much
/// must send something in between. The login's two seconds of patience with the query port shrink too.
[[nodiscard]] bool hurry(const std::function<bool()>& condition, std::chrono::seconds most = std::chrono::seconds(3));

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
class Customer {
public:
    using Api = library::Api;
    using Spi = library::Spi;
    using Resume = std::optional<library::KELO_TE_RESUME_TYPE>;  ///< Empty: not subscribed.
    using Hook = std::function<void(const Call&)>;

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

    /// Runs inside every callback, after it was noted and with no lock held. What it uses must outlive `release`.
    void on_call(Hook hook);

    /// Release, at most once; the destructor does it otherwise. What was heard can still be read.
    void release();

    // What was heard: under one name, or all.

    std::vector<Call> calls(std::string_view name = "") const;
    std::vector<std::string_view> names() const;
    std::size_t count(std::string_view name = "") const;
    Call last(std::string_view name = "") const;  ///< Throws std::out_of_range when there is none.
    void forget();

    /// Until so many were heard in all. The callback may still be running.
    [[nodiscard]] bool wait(std::string_view name, std::size_t count = 1,
                            std::chrono::milliseconds limit = front::PATIENCE) const;

    /// The same with `hurry`, for what hangs on a timer: a new connection, the next front.
    [[nodiscard]] bool wait_hurried(std::string_view name, std::size_t count = 1) const;

private:
    class Listener;

    void hear(const Call& call);

    const Options options_;
    std::optional<TemporaryFolder> folder_;
    const std::string flow_path_;
    const std::unique_ptr<Spi> spi_;
    Api* const api_;
    bool released_ = false;
    std::atomic<bool> logs_in_;

    mutable std::mutex mutex_;
    std::vector<Call> calls_;
    std::map<std::string_view, std::size_t> counts_;
    std::shared_ptr<Hook> hook_;
};
