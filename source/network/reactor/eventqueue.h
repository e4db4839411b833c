#pragma once

#include <atomic>
#include <list>
#include <mutex>
#include <optional>

#include "base/kelosem.h"
#include "base/spinlock.h"

namespace KeloBase {

class Handler;

struct Event {
    int code = 0;
    void* param = nullptr;
    KeloSem* sem = nullptr;  ///< posted when the event has run, or when it is certain that it never will
    Handler* handler = nullptr;
};

/// Carries events from any thread to a reactor, in order. Its nodes are reused, so posting soon allocates nothing.
class EventQueue {
public:
    void push(const Event& event) {
        std::unique_lock lock(lock_);
        if (closed_ && event.sem) {
            lock.unlock();
            event.sem->post();
            return;
        }
        if (free_.empty()) free_.emplace_back();
        queued_.splice(queued_.end(), free_, free_.begin());
        queued_.back() = event;
        filled_ = true;
    }

    std::optional<Event> pop() {
        if (!filled_) return std::nullopt;
        std::lock_guard lock(lock_);
        std::optional<Event> event;
        if (!queued_.empty()) {
            event = queued_.front();
            free_.splice(free_.begin(), queued_, queued_.begin());
        }
        filled_ = !queued_.empty();
        return event;
    }

    /// Takes out the events that `matches`; true when there was one.
    template <class Matches>
    bool cancel(Matches matches) {
        std::list<Event> cancelled;
        std::unique_lock lock(lock_);
        for (auto next = queued_.begin(); next != queued_.end();) {
            const auto event = next++;
            if (matches(*event)) cancelled.splice(cancelled.end(), queued_, event);
        }
        lock.unlock();
        for (const Event& event : cancelled) {
            if (event.sem) event.sem->post();
        }
        return !cancelled.empty();
    }

    /// While closed, nobody will pop: events that somebody waits for are cancelled, now and when they are pushed.
    void set_closed(bool closed) {
        {
            std::lock_guard lock(lock_);
            closed_ = closed;
        }
        if (closed) cancel([](const Event& event) { return event.sem != nullptr; });
    }

private:
    std::atomic<bool> filled_{false};  // sequentially consistent, against the reactor's going to sleep
    SpinLock lock_;
    bool closed_ = false;
    std::list<Event> queued_;
    std::list<Event> free_;
};

}  // namespace KeloBase
