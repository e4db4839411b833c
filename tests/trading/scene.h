#pragma once

// Steps that the end-to-end tests of several files take.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <iterator>
#include <numeric>

#include "base/clock.h"
#include "trading/customer.h"

using Names = std::vector<std::string_view>;
using Numbers = std::vector<int>;

inline Numbers from_to(int first, int last) {
    Numbers numbers(static_cast<std::size_t>(last - first + 1));
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

/// The request ids of the callbacks with this name.
inline Numbers request_ids(const Customer& customer, std::string_view name) {
    Numbers ids;
    for (const Call& call : customer.calls(name)) ids.push_back(call.request_id);
    return ids;
}

/// Waits until the library has dealt with all that the front has put on the dialog flow. It costs one OnRspError.
[[nodiscard]] inline bool settle(front::TradingFront& front, Customer& customer) {
    const std::size_t before = customer.count("OnRspError");
    front.push("RspError");
    return customer.wait("OnRspError", before + 1);
}

/// Waits until the library sends its requests by this channel. It costs one OnRspError, on the channel's dialog flow.
[[nodiscard]] inline bool move_requests(front::TradingFront& front, front::UdpPeer& peer, Customer& customer) {
    if (!peer.wait_subscribed(front::DIALOG)) return false;
    const std::size_t before = customer.count("OnRspError");
    peer.ask();
    peer.publish(front::DIALOG, front.body("RspError", ""));
    return customer.wait("OnRspError", before + 1);
}

/// The text that registers both fronts; only the first in a library that has no ext front.
inline std::string with_ext(const Front& front, const Front& ext) {
    return library::HAS_EXT_FRONT ? front.address() + '@' + ext.address() : front.address();
}

/// Order returns with the OrderRefs `first` to `last`.
inline void push_orders(front::TradingFront& front, int first, int last) {
    for (int ref = first; ref <= last; ++ref) front.push("RtnOrder", {{"OrderRef", ref}});
}

inline Numbers order_refs(const Customer& customer) {
    Numbers refs;
    for (const Call& call : customer.calls("OnRtnOrder")) {
        refs.push_back(call.as<FIELD(Order)>().OrderRef);
    }
    return refs;
}

/// Waits for the order return with this OrderRef.
[[nodiscard]] inline bool wait_order(const Customer& customer, int ref) {
    return eventually([&] { return std::ranges::count(order_refs(customer), ref) > 0; });
}

/// Repeats `steps` until they fit into one second, so that a rate window forgets nothing meanwhile, and returns what
/// they return. They must begin by emptying the windows.
template <class Steps>
auto within_a_second(Steps steps) {
    for (int attempt = 1;; ++attempt) {
        const KeloBase::Micros start = KeloBase::Clock::monotonic();
        auto result = steps();
        if (KeloBase::Clock::monotonic() - start < KeloBase::SECOND || attempt == 10) return result;
    }
}

/// Calls the entry of an object's virtual table, as a program does that was compiled long ago.
template <class Result = int, class Object, class... Arguments>
__attribute__((no_sanitize("undefined"))) Result call_slot(Object* object, std::size_t slot, Arguments... arguments) {
    Result (**table)(Object*, Arguments...);
    std::memcpy(&table, static_cast<void*>(object), sizeof table);
    return table[slot](object, arguments...);
}

/// A request or a query by its slot.
inline int request(Customer& customer, std::size_t slot, front::Bytes record, int request_id) {
    record.reserve(64);  // on the heap, and so aligned
    return call_slot(customer.api(), slot, static_cast<void*>(record.data()), request_id);
}

/// Holds the callback thread inside the first callback with this name, until `open` or the end of this object.
class Gate {
public:
    Gate(Customer& customer, std::string_view name) {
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

inline front::Bytes position(std::string_view day, int count) {
    return std::string(day) + '\0' + front::bytes_of(count);
}

inline front::Bytes read_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return file ? front::Bytes(std::istreambuf_iterator<char>(file), {}) : "no file";
}
