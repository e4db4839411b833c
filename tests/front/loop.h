#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "front/socket.h"

namespace front {

/// Real time: the front does not notice when a test moves the product's clocks.
using Time = std::chrono::steady_clock::time_point;
using Duration = std::chrono::microseconds;

/// How long the wait_ functions wait unless told otherwise.
constexpr std::chrono::milliseconds PATIENCE = std::chrono::seconds(20);

/// How a server's thread runs.
struct Pace {
    bool spin = false;  ///< Poll the newest connection without a pause instead of sleeping in epoll.
    int cpu = -1;       ///< The processor to pin it to, if any.
};

/// The thread and the lock behind one or more servers. Tests have no business here.
class Loop {
public:
    /// Called with the lock held. Not a base class, so that a test may derive from a server that is already running.
    struct Guest {
        std::function<void(int fd)> on_ready;  ///< May be a false alarm.
        std::function<void()> on_spin = [] {};
        std::function<void()> flush = [] {};  ///< The lock is about to be given up: write what was collected.
    };

    /// The lock; may be nested.
    class Guard {
    public:
        explicit Guard(Loop& loop);
        Guard(const Guard&) = delete;
        ~Guard();

    private:
        Loop& loop_;
    };

    explicit Loop(Pace pace = {});
    ~Loop();

    // With the lock held:
    void enter(Guest* guest);
    void leave(Guest* guest);  ///< Drops its descriptors and timers too.
    void watch(Guest* guest, int fd, std::uint32_t epoll_events);
    void forget(int fd);
    void after(Guest* guest, Duration time, std::function<void()> action);

private:
    struct Watch {
        Guest* guest;
        std::uint32_t events;
    };
    struct Timer {
        Guest* guest;
        std::function<void()> action;
    };

    void run(Pace pace);
    void spin();
    void run_timers();
    int milliseconds_to_sleep() const;
    void wake();

    std::recursive_mutex mutex_;
    int depth_ = 0;
    std::atomic<int> waiting_{0};
    std::atomic<bool> running_{true};
    Socket epoll_;
    Socket alarm_;
    std::vector<Guest*> guests_;
    std::map<int, Watch> watches_;
    std::multimap<Time, Timer> timers_;
    std::thread thread_;
};

}  // namespace front
