#include "base/mutex.h"

#include <chrono>
#include <thread>

#include "base/clock.h"
#include "base/spinlock.h"

namespace KeloBase {

void Mutex::lock_contended() {
    for (int turn = 0; turn < 100; ++turn) {
        cpu_relax();
        if (try_lock()) return;
    }
    pthread_mutex_lock(&mutex_);
}

// Polls: the thread sanitizer does not know the timed lock that follows the monotonic clock.
bool Mutex::to_try(long ms) {
    const Micros deadline = Clock::monotonic() + ms * MILLISECOND;
    while (!try_lock()) {
        if (Clock::monotonic() >= deadline) return false;
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    return true;
}

}  // namespace KeloBase
