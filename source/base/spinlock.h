#pragma once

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

// The compiler's own prefetch asks only for a shared copy, unless it is told of a newer processor.
inline void prefetch_for_write(const char* address) {
#ifdef __x86_64__
    asm volatile("prefetchw %0" : : "m"(*address));
#else
    __builtin_prefetch(address, 1);
#endif
}

/// A lock for a few moves. A waiter soon sleeps, since the holder may need its processor.
class SpinLock {
public:
    void lock() {
        if (!try_lock()) lock_contended();
    }

    bool try_lock() { return !held_.exchange(true, std::memory_order_acquire); }
    void unlock() { held_.store(false, std::memory_order_release); }

private:
    void lock_contended();

    std::atomic<bool> held_{false};
};

}  // namespace KeloBase
