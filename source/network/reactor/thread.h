#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <string>

#include "base/clock.h"

namespace KeloBase {

/// One thread of the system. Its owner calls `create`, and `stop` and `join` before deleting it.
class Thread {
public:
    /// A thread with a name prints it when it starts.
    explicit Thread(const char* name = nullptr);
    virtual ~Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// 0, or the system's error number.
    virtual int create();

    /// Any thread: asks the loop to end.
    virtual void stop() { running_ = false; }

    /// Waits for the thread's end; for one caller only. 0, or an error number when there is no thread to wait for.
    int join();

    bool is_running() const { return running_; }
    bool is_current() const { return pthread_equal(self_.load(std::memory_order_relaxed), pthread_self()); }

    /// Between `create` and `join`.
    pthread_t get_handle() const { return handle_; }

    static void sleep(std::uint64_t ms);

    /// The wall clock, for stamps. Whatever waits uses `Clock::monotonic`.
    static std::uint64_t get_clock() { return static_cast<std::uint64_t>(Clock::wall()); }

    /// Local time as the decimal number YYYYMMDDhhmmssmmm.
    static std::int64_t get_time();

protected:
    // On the thread, in this order.
    virtual void init_instance() {}
    virtual int handle_instance();
    virtual void exit_instance() {}

    /// Called again and again by the default `handle_instance` until `stop`.
    virtual void handle_unit() {}

private:
    static void* run(void* self);

    std::atomic<bool> running_{false};
    std::atomic<pthread_t> self_{};  // written by the thread itself, and cleared before the system can reuse the id
    pthread_t handle_{};
    bool joinable_ = false;
    const std::string name_;
};

}  // namespace KeloBase
