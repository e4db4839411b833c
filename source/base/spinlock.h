#pragma once

#include <sched.h>

#include <atomic>
#include <cstddef>

namespace KeloBase {

/// What two threads write at the same time stands this far apart.
constexpr std::size_t CACHE_LINE = 64;

/// Tells the processor that this thread is spinning.
inline void cpu_relax() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}

/// A lock for a few moves. A waiter soon gives up its processor, since the holder may have lost its own.
class SpinLock {
public:
    void lock() {
        while (held_.exchange(true, std::memory_order_acquire)) {
            for (int turn = 0; held_.load(std::memory_order_relaxed); ++turn) {
                if (turn < SPINS) {
                    cpu_relax();
                } else {
                    sched_yield();
                }
            }
        }
    }

    bool try_lock() { return !held_.exchange(true, std::memory_order_acquire); }
    void unlock() { held_.store(false, std::memory_order_release); }

private:
    static constexpr int SPINS = 200;

    std::atomic<bool> held_{false};
};

}  // namespace KeloBase
