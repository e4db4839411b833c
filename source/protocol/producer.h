#pragma once

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <vector>

#include "base/inform.h"
#include "base/spinlock.h"

namespace KeloBase {

/// The consumers that a flow wakes at every commit. Any thread.
class Producer {
public:
    static constexpr std::size_t MOST_CONSUMERS = 128;

    /// False when there are too many already.
    bool increase(Inform* consumer) {
        std::lock_guard lock(lock_);
        if (consumers_.size() == MOST_CONSUMERS) return false;
        consumers_.push_back(consumer);
        return true;
    }

    /// Undoes one successful `increase`. No wake-up through it is under way afterwards.
    void reduce(Inform* consumer) {
        std::lock_guard lock(lock_);
        consumers_.erase(std::ranges::find(consumers_, consumer));
    }

    void produce() {
        std::lock_guard lock(lock_);
        for (Inform* consumer : consumers_) consumer->wake_up(true);
    }

private:
    SpinLock lock_;
    std::vector<Inform*> consumers_;
};

}  // namespace KeloBase
