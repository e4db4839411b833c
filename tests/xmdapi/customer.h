#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "front/group.h"
#include "front/marketfront.h"
#include "support/calllog.h"
#include "xmdapi.h"

/// Securities are written as the exchange's byte, a colon and the code: "1:600000". A market is "1:".
using Codes = std::vector<std::string>;

inline const std::string SUCCESS = "ZEQ:\xD5\xFD\xC8\xB7";

/// A customer's program: it owns an interface object, logs in whenever it is connected, and notes every callback.
/// Any thread, also from the hook, except for `release`.
class Customer : public CallLog {
public:
    using Api = KELOLEV1API::CKELOVazuXMdApi;
    using Spi = KELOLEV1API::CKELOVazuXMdSpi;

    static constexpr char TCP = '1';
    static constexpr char MULTICAST = '2';

    explicit Customer(char mode = TCP, char derive_mode = TCP);
    ~Customer() { release(); }

    Api* api() const { return api_; }
    Api* operator->() const { return api_; }
    Spi* spi() const { return spi_.get(); }

    void logs_in(bool on) { logs_in_ = on; }

    /// Release, at most once; the destructor does it otherwise. What was heard can still be read.
    void release();

    /// RegisterFront or RegisterMulticast, and Init.
    void start(std::string fronts);
    void start(const front::Group& group, std::string source = "");
    void derive_from(std::string servers) { api_->RegisterDeriveServer(servers.data()); }
    void derive_from(const front::Group& group);

    /// `start`, then waits for a login answer that tells of success, and forgets what was heard.
    [[nodiscard]] bool log_in(const front::MarketFront& front);
    [[nodiscard]] bool log_in(const front::Group& group, const std::string& source = "");

    /// Waits for a login after a loss.
    [[nodiscard]] bool wait_login(std::size_t number = 1) const { return wait_hurried("OnRspUserLogin", number); }

    // One request each; they return its result.
    int send_login(int request_id = 1);
    int send_logout(int request_id = 0);

    /// By the kind's name; a kind that goes by market takes no codes.
    int subscribe(front::View kind, char exchange_id = '1', const Codes& codes = {"600000"});
    int unsubscribe(front::View kind, char exchange_id = '1', const Codes& codes = {"600000"});

    /// The securities or markets of the returns of a kind, as heard.
    Codes heard(front::View kind) const;

private:
    class Listener;

    int request(front::View kind, std::size_t slot_offset, char exchange_id, Codes codes);

    const std::unique_ptr<Spi> spi_;
    Api* const api_;
    bool released_ = false;
    std::atomic<bool> logs_in_{true};
};

// ---- Steps and records that the tests of several files need

inline std::string operator+(const char* prefix, front::View name) { return prefix + std::string(name); }

const front::MarketKind& kind_named(front::View name);

/// The record of a kind for "1:600000", otherwise zero.
front::Record record_for(front::View kind, front::View security);

/// The codes "0" and upwards, each behind `prefix`.
Codes numbered(std::size_t count, const std::string& prefix = "");

/// A record at its worst: no byte is zero, in gaps and at the ends of texts neither.
front::Record dirty(front::View record, unsigned seed = 1);

/// Zero in the last byte of each text, and otherwise as it is.
front::Bytes terminated(const front::Record& record);

/// As copied member by member: zero also in the gaps and behind the end of each text.
front::Bytes cleaned(const front::Record& record);

/// Waits until the customer has heard all that a front or a derive server has sent, and returns that; it is forgotten
/// afterwards.
std::vector<Call> take_calls(front::MarketFront& server, Customer& customer, bool is_derive_server = false);

/// Waits for `condition`, and skips the library's second of patience whenever the server has no connection, by
/// `most` in all. With ten seconds or more, a connection that the server is slow to accept may be lost again.
[[nodiscard]] bool reconnecting(front::MarketFront& server, const std::function<bool()>& condition,
                                std::chrono::seconds most = std::chrono::seconds(3));

/// Sends the group a record of the kind for each security and returns those that reach the customer, who is subscribed
/// to the exchange 'Z' for this and forgets what was heard before.
Codes passing(front::Group& group, Customer& customer, front::View kind, const Codes& securities);

/// Waits until the derive group is heard, of which no callback tells. It uses the exchange 'Z' too.
[[nodiscard]] bool wait_joined(front::Group& derive_group, Customer& customer);
