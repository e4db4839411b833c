#pragma once

#include <atomic>

#include "base/clock.h"
#include "base/kelosem.h"
#include "network/reactor/handler.h"
#include "network/reactor/thread.h"

namespace KeloBase {

/// The smallest worker: a thread that gives one handler a turn whenever a writer has posted its semaphore.
class uReactor final : public Thread {
public:
    static constexpr Micros IDLE_WINDOW = 10 * MILLISECOND;

    /// When the thread waits for a post before a turn.
    enum class Wait {
        always,     ///< one turn for every post
        when_idle,  ///< only once the last post is `IDLE_WINDOW` old
        never,
    };

    /// The semaphore starts with `count` posts.
    uReactor(const char* name, int count, Wait wait = Wait::always) : Thread(name), wait_(wait), sem_(count) {}
    ~uReactor() override;

    /// Before `create`. Only its `on_handle` is called.
    void set_handler(Handler* handler) { handler_ = handler; }

    /// Any thread: there is work.
    void post();

    /// Also ends a wait, after which the handler has a last turn.
    void stop() override;

private:
    void handle_unit() override;

    const Wait wait_;
    std::atomic<Micros> idle_deadline_{0};
    Handler* handler_ = nullptr;
    KeloSem sem_;
};

}  // namespace KeloBase
