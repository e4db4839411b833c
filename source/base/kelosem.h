#pragma once

#include <condition_variable>
#include <mutex>

namespace KeloBase {

/// A counting semaphore. Signals do not end its waits, and a waiter may delete it as soon as its wait returns.
class KeloSem {
public:
    explicit KeloSem(int initial = 0) : count_(initial) {}

    /// Waits until it can take a unit.
    void join();

    /// Takes a unit if there is one.
    bool to_try() { return to_timed(0); }

    /// Waits at most `ms` milliseconds; true when it took a unit.
    bool to_timed(int ms);

    void post();

private:
    std::mutex mutex_;
    std::condition_variable posted_;
    int count_;
};

}  // namespace KeloBase
