#pragma once

// Steps that the end-to-end tests of several files take.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <future>
#include <iterator>
#include <numeric>
#include <thread>

#include "base/clock.h"
#include "support/slots.h"
#include "trading/customer.h"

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

/// Waits until the library, whose requests are answered, sends the next ones by this channel. It costs two OnRspErrors,
/// the second on the channel's dialog flow.
[[nodiscard]] inline bool move_requests(front::TradingFront& front, front::UdpPeer& peer, Customer& customer) {
    if (!peer.wait_subscribed(front::DIALOG) || !settle(front, customer)) return false;
    const std::size_t before = customer.count("OnRspError");
    peer.ask();
    peer.publish(front::DIALOG, front.body("RspError", ""));
    return customer.wait("OnRspError", before + 1);
}

/// The text that registers both fronts; only the first in a library that has no ext front.
inline std::string with_ext(const Front& front, const Front& ext) {
    return library::HAS_EXT_FRONT ? front.address() + '@' + ext.address() : front.address();
}

/// While the thread lives, for twenty seconds at most, the library's time all but stands still: however slow this
/// machine is, a front gets through before the library's patience ends.
inline std::jthread hold_time() {
    return std::jthread([](std::stop_token stop) {
        for (int step = 0; step < 2000 && !stop.stop_requested(); ++step) {
            const auto start = std::chrono::steady_clock::now();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            KeloBase::Clock::advance((start - std::chrono::steady_clock::now()) / std::chrono::microseconds(1));
        }
    });
}

/// Releases the customer of a deaf front, which reads only when that has begun. True when the library stays until the
/// front has closed, and does not wait any longer.
[[nodiscard]] inline bool release_before_reading(Customer& customer, front::Server& front) {
    const std::jthread brake = hold_time();
    std::future<bool> closed = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        front.deafen(false);
        return front.wait_closed(std::chrono::seconds(10));
    });
    customer.release();
    const bool stayed = front.connected() == 0;
    return closed.get() && stayed;
}

/// Order returns with the OrderRefs `first` to `last`: combined ones without a trade, where there are such.
inline void push_orders(front::TradingFront& front, int first, int last) {
    const front::View message = library::dialect().order_return().name;
    for (int ref = first; ref <= last; ++ref) front.push(message, {{"OrderRef", ref}});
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

/// A request or a query by its slot.
inline int request(Customer& customer, std::size_t slot, front::Bytes record, int request_id) {
    record.reserve(64);  // on the heap, and so aligned
    return call_slot(customer.api(), slot, static_cast<void*>(record.data()), request_id);
}

inline front::Bytes position(std::string_view day, int count) {
    return std::string(day) + '\0' + front::bytes_of(count);
}

inline front::Bytes read_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return file ? front::Bytes(std::istreambuf_iterator<char>(file), {}) : "no file";
}
