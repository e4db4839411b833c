#include "base/spinlock.h"

#include <chrono>
#include <thread>

#include "base/nocancel.h"

namespace KeloBase {

constexpr int SPINS = 200;
constexpr int YIELDS = 200;  // long enough for a holder that makes a few system calls
constexpr std::chrono::microseconds NAP{50};

// A yield is not enough: it never lets a thread of lower priority run.
void SpinLock::lock_contended() {
    for (int turn = 0; held_.load(std::memory_order_relaxed) || !try_lock();) {
        if (turn == SPINS + YIELDS) {
            const NoCancel no_cancel;
            std::this_thread::sleep_for(NAP);
        } else if (++turn > SPINS) {
            std::this_thread::yield();
        } else {
            cpu_relax();
        }
    }
}

}  // namespace KeloBase
