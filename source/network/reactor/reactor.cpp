#include "network/reactor/reactor.h"

#include <algorithm>

namespace KeloBase {

Reactor::~Reactor() {
    Reactor::stop();
    join();
    lose_thread();
    while (const auto event = events_.pop()) {
        if (!event->handler && event->code == EVENT_APPEND_TIMER) delete static_cast<Timer*>(event->param);
    }
    timers_.walk([](Timer* timer) { delete timer; });
}

int Reactor::create() {
    events_.set_closed(false);
    alive_ = true;
    const int result = Thread::create();
    if (result != 0) lose_thread();
    return result;
}

void Reactor::stop() {
    Thread::stop();
    notify();
}

void Reactor::exit_instance() { lose_thread(); }

void Reactor::lose_thread() {
    alive_ = false;
    events_.set_closed(true);
}

void Reactor::append_event(int code, void* param, KeloSem* sem, Handler* handler) {
    events_.push({code, param, sem, handler});
    notify();
}

void Reactor::call(const std::function<void()>& work) {
    if (is_current()) return work();
    if (alive_) {
        bool done = false;
        std::function<void()> errand = [&] {
            work();
            done = true;
        };
        KeloSem sem;
        append_event(EVENT_CALL, &errand, &sem, nullptr);
        sem.join();
        if (done) return;
    }
    std::lock_guard lock(stand_in_);
    work();
}

Timer* Reactor::append_timer(int id, Micros interval, bool active, Handler* handler) {
    auto* timer = new Timer{id, handler, interval, active, Clock::monotonic() + interval};
    append_event(EVENT_APPEND_TIMER, timer, nullptr, nullptr);
    return timer;
}

void Reactor::remove(int code, void* object) {
    if (object) call([=, this] { on_event(code, object); });
}

void Reactor::run_soon(int code, void* object) {
    if (is_current()) {
        on_event(code, object);
        notify();
    } else {
        append_event(code, object, nullptr, nullptr);
    }
}

bool Reactor::cancel_append(int code, const void* object) {
    return events_.cancel(
        [=](const Event& event) { return !event.handler && event.code == code && event.param == object; });
}

int Reactor::on_event(int code, void* param) {
    auto* timer = static_cast<Timer*>(param);
    auto* handler = static_cast<Handler*>(param);
    switch (code) {
    case EVENT_CALL: (*static_cast<std::function<void()>*>(param))(); break;
    case EVENT_APPEND_TIMER:
        timers_.add(timer);
        next_timer_ = std::min(next_timer_, timer->next);
        break;
    case EVENT_FREE_TIMER:
        if (timers_.remove(timer) || cancel_append(EVENT_APPEND_TIMER, timer)) delete timer;
        break;
    case EVENT_APPEND_HANDLER: handlers_.add(handler); break;
    case EVENT_FREE_HANDLER:
        handlers_.remove(handler);
        cancel_append(EVENT_APPEND_HANDLER, handler);
        break;
    case EVENT_ENABLE_HANDLER:
    case EVENT_DISABLE_HANDLER:
        if (handlers_.contains(handler)) handler->disabled_ = code == EVENT_DISABLE_HANDLER;
        break;
    default: return -1;
    }
    return 0;
}

void Reactor::handle_unit() {
    if (!run_phases(Clock::monotonic())) sleep(1);
}

bool Reactor::run_phases(Micros now) {
    bool worked = run_events();
    worked |= run_timers(now);
    worked |= run_handlers();
    return worked;
}

bool Reactor::run_events() {
    bool worked = false;
    while (is_running()) {
        const auto event = events_.pop();
        if (!event) break;
        if (event->handler) {
            event->handler->on_event(event->code, event->param);
        } else {
            on_event(event->code, event->param);
        }
        if (event->sem) event->sem->post();
        worked = true;
    }
    return worked;
}

bool Reactor::run_timers(Micros now) {
    if (now < next_timer_) return false;
    bool worked = false;
    next_timer_ = NEVER;
    timers_.walk([&](Timer* const& timer) {
        if (timer->next <= now) {
            worked = true;
            timer->next = now + timer->interval;
            const int id = timer->id;
            const bool keep = !timer->active || (timer->handler ? timer->handler->on_timer(id) : on_timer(id));
            if (!keep) free_timer(timer);
        }
        if (timer) next_timer_ = std::min(next_timer_, timer->next);
    });
    return worked;
}

bool Reactor::run_handlers() {
    bool worked = false;
    handlers_.walk([&](Handler* const& handler) {
        if (handler->disabled_) return;
        if (handler->on_handle()) {
            worked = true;
        } else if (handler && handler->informed_) {
            // Work that came between the turn and the flag has enabled nobody: look once more.
            handler->disabled_ = true;
            if (!handler->on_handle()) return;
            worked = true;
            if (handler) handler->disabled_ = false;
        }
    });
    return worked;
}

}  // namespace KeloBase
