#include "base/kelosem.h"

#include <chrono>

namespace KeloBase {

void KeloSem::join() {
    std::unique_lock lock(mutex_);
    posted_.wait(lock, [this] { return count_ > 0; });
    --count_;
}

bool KeloSem::to_timed(int ms) {
    std::unique_lock lock(mutex_);
    if (!posted_.wait_for(lock, std::chrono::milliseconds(ms), [this] { return count_ > 0; })) return false;
    --count_;
    return true;
}

void KeloSem::post() {
    std::lock_guard lock(mutex_);
    ++count_;
    posted_.notify_one();
}

}  // namespace KeloBase
