#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>

#include "base/clock.h"
#include "base/kelosem.h"
#include "network/reactor/eventqueue.h"
#include "network/reactor/handler.h"
#include "network/reactor/thread.h"
#include "network/reactor/walklist.h"

namespace KeloBase {

/// Belongs to its reactor. On the reactor's thread the owner may switch `active`; an inactive timer keeps its beat.
struct Timer {
    int id;
    Handler* handler;
    Micros interval;
    bool active;
    Micros next;
};

enum ReactorEvent : int {
    EVENT_CALL = 0,
    EVENT_APPEND_TIMER,
    EVENT_FREE_TIMER,
    EVENT_APPEND_HANDLER,
    EVENT_FREE_HANDLER,
    EVENT_ENABLE_HANDLER,
    EVENT_DISABLE_HANDLER,
    EVENT_APPEND_CHANNEL,
    EVENT_DELETE_CHANNEL,
    EVENT_ENABLE_CHANNEL,
    EVENT_DISABLE_CHANNEL,
};

/// A thread that runs events, then timers, then handlers, in one loop. What belongs to a reactor is touched only on
/// its thread; the public operations are the way in from any other.
///
/// An append takes effect in the next event phase. A removal is done when it returns, wherever it is called: it cancels
/// an append that is still queued, is safe from inside the object's own call, and ignores what is not listed.
class Reactor : public Thread {
public:
    static constexpr Micros NEVER = INT64_MAX;

    explicit Reactor(const char* name = nullptr) : Thread(name) {}

    /// Deletes the timers, not the handlers.
    ~Reactor() override;

    int create() override;
    void stop() override;

    /// Queues `handler->on_event(code, param)`, or this reactor's own for a null handler. `sem` may be null; it is
    /// posted after the event, or instead of it when the reactor has ended.
    void append_event(int code, void* param, KeloSem* sem, Handler* handler);

    /// Runs `work` on the reactor's thread and waits for it. Runs it at once when called there, and on the caller when
    /// there is no such thread (any more); callers then take turns.
    void call(const std::function<void()>& work);

    /// True where the reactor's objects may be touched: on its thread, or anywhere while it has none.
    bool is_inside() const { return is_current() || !alive_; }

    Timer* append_timer(int id, Micros interval, bool active, Handler* handler);

    /// On its thread: from `next` on the timer has its beat again; with `NEVER` it rests.
    void set_timer(Timer* timer, Micros next) {
        timer->next = next;
        next_timer_ = std::min(next_timer_, next);
    }

    /// Deletes the timer, which never fires again. Null is allowed.
    void free_timer(Timer* timer) { remove(EVENT_FREE_TIMER, timer); }

    void append_handler(Handler* handler) { append_event(EVENT_APPEND_HANDLER, handler, nullptr, nullptr); }
    void free_handler(Handler* handler) { remove(EVENT_FREE_HANDLER, handler); }
    void enable_handler(Handler* handler) { run_soon(EVENT_ENABLE_HANDLER, handler); }
    void disable_handler(Handler* handler) { run_soon(EVENT_DISABLE_HANDLER, handler); }

protected:
    /// 0, or -1 for a code that it does not know.
    virtual int on_event(int code, void* param);

    /// For timers without a handler; false deletes the timer.
    virtual bool on_timer(int /*id*/) { return false; }

    /// Any thread: there is a new event, or the loop must end.
    virtual void notify() {}

    void handle_unit() override;
    void exit_instance() override;

    /// The three phases of a pass; true when there was work.
    bool run_phases(Micros now);

    /// No timer is due before this.
    Micros next_timer() const { return next_timer_; }

    void remove(int code, void* object);
    void run_soon(int code, void* object);
    bool cancel_append(int code, const void* object);

private:
    bool run_events();
    bool run_timers(Micros now);
    bool run_handlers();
    void lose_thread();

    EventQueue events_;
    std::atomic<bool> alive_{false};
    std::recursive_mutex stand_in_;  // held by the caller that works in place of the missing thread
    WalkList<Timer> timers_;
    WalkList<Handler> handlers_;
    Micros next_timer_ = NEVER;
};

}  // namespace KeloBase
