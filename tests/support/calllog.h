#pragma once

// What the end-to-end tests of all libraries know of a customer: what it has heard, and how to wait for that.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "front/server.h"
#include "support/eventually.h"

using Names = std::vector<std::string_view>;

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
/// must send something in between. A trader's two seconds of patience with the query port shrink too.
[[nodiscard]] inline bool hurry(const std::function<bool()>& condition,
                                std::chrono::seconds most = std::chrono::seconds(3)) {
    constexpr KeloBase::Micros STEP = 20 * KeloBase::MILLISECOND;
    for (KeloBase::Micros added = 0; added < most.count() * KeloBase::SECOND && !condition(); added += STEP) {
        KeloBase::Clock::advance(STEP);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return eventually(condition);
}

/// Notes every callback. Any thread, also from the hook. A name selects the callbacks of that name, none selects all.
class CallLog {
public:
    using Hook = std::function<void(const Call&)>;

    void hear(const Call& call) {
        std::unique_lock lock(mutex_);
        calls_.push_back(call);
        ++counts_[call.name];
        const std::shared_ptr<Hook> hook = hook_;
        lock.unlock();
        if (hook) (*hook)(call);
    }

    /// Runs inside every callback, after it was noted and with no lock held. What it uses must outlive the Release.
    void on_call(Hook hook) {
        const std::lock_guard lock(mutex_);
        hook_ = hook ? std::make_shared<Hook>(std::move(hook)) : nullptr;
    }

    std::vector<Call> calls(std::string_view name = "") const {
        const std::lock_guard lock(mutex_);
        std::vector<Call> found;
        std::ranges::copy_if(calls_, std::back_inserter(found),
                             [&](const Call& call) { return name.empty() || call.name == name; });
        return found;
    }

    Names names() const {
        const std::lock_guard lock(mutex_);
        Names found;
        for (const Call& call : calls_) found.push_back(call.name);
        return found;
    }

    std::size_t count(std::string_view name = "") const {
        const std::lock_guard lock(mutex_);
        if (name.empty()) return calls_.size();
        const auto found = counts_.find(name);
        return found == counts_.end() ? 0 : found->second;
    }

    /// Throws std::out_of_range when there is none.
    Call last(std::string_view name = "") const {
        const std::lock_guard lock(mutex_);
        for (auto call = calls_.rbegin(); call != calls_.rend(); ++call) {
            if (name.empty() || call->name == name) return *call;
        }
        throw std::out_of_range("never heard: " + std::string(name));
    }

    void forget() {
        const std::lock_guard lock(mutex_);
        calls_.clear();
        counts_.clear();
    }

    /// Until so many were heard in all. The callback may still be running.
    [[nodiscard]] bool wait(std::string_view name, std::size_t number = 1,
                            std::chrono::milliseconds limit = front::PATIENCE) const {
        return eventually([&] { return count(name) >= number; }, limit);
    }

    /// The same with `hurry`, for what hangs on a timer: a new connection, the next front.
    [[nodiscard]] bool wait_hurried(std::string_view name, std::size_t number = 1) const {
        return hurry([&] { return count(name) >= number; });
    }

private:
    mutable std::mutex mutex_;
    std::vector<Call> calls_;
    std::map<std::string_view, std::size_t> counts_;
    std::shared_ptr<Hook> hook_;
};

/// Holds the callback thread inside the first callback with this name, until `open` or the end of this object.
class Gate {
public:
    Gate(CallLog& customer, std::string_view name) {
        customer.on_call([name, state = state_](const Call& call) {
            if (call.name != name || state->reached.exchange(true)) return;
            state->open.wait(false);
        });
    }
    ~Gate() { open(); }

    [[nodiscard]] bool wait_reached() const {
        return eventually([this] { return state_->reached.load(); });
    }

    void open() {
        state_->open = true;
        state_->open.notify_all();
    }

private:
    struct State {
        std::atomic<bool> reached, open;
    };
    const std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// Waits until the library has stored all that a server has sent, also while a callback is held. The server asks for
/// the client's last package again, so that must be one that it can bear twice.
[[nodiscard]] inline bool wait_stored(front::Server& server) {
    const std::vector<front::Package> data = server.data();
    server.ask(front::DIALOG, data.at(data.size() - 1).number - 1);
    return server.wait_data(data.size() + 1);
}
