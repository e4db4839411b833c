#pragma once

#include <time.h>

#include <atomic>
#include <cstdint>

namespace KeloBase {

using Micros = std::int64_t;

constexpr Micros MILLISECOND = 1000;
constexpr Micros SECOND = 1000 * MILLISECOND;

/// The time of what has not happened yet: every pause since then is over.
constexpr Micros LONG_AGO = INT64_MIN / 2;

/// The two clocks, in microseconds. Any thread.
class Clock {
public:
    /// For every timer, deadline and time-out.
    static Micros monotonic() { return read(CLOCK_MONOTONIC) + monotonic_offset_.load(std::memory_order_relaxed); }

    /// Time since the epoch, for stamps only: it may jump.
    static Micros wall() { return read(CLOCK_REALTIME) + wall_offset_.load(std::memory_order_relaxed); }

    /// For tests: lets time pass at once. Call `advance(0)` before a reactor that must notice goes to sleep.
    static void advance(Micros time) {
        steered_.store(true);
        monotonic_offset_.fetch_add(time);
    }

    /// For tests: sets the wall clock forward or back, as an administrator would.
    static void shift_wall(Micros time) { wall_offset_.fetch_add(time); }

    /// True once `advance` was called: whoever sleeps until a deadline must then look at the clock now and then.
    static bool is_steered() { return steered_.load(std::memory_order_relaxed); }

private:
    static Micros read(clockid_t clock) {
        timespec time;
        clock_gettime(clock, &time);
        return time.tv_sec * SECOND + time.tv_nsec / 1000;
    }

    static inline std::atomic<Micros> monotonic_offset_{0};
    static inline std::atomic<Micros> wall_offset_{0};
    static inline std::atomic<bool> steered_{false};
};

}  // namespace KeloBase
