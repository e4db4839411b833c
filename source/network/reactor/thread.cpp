#include "network/reactor/thread.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <thread>

#include "base/text.h"

namespace KeloBase {
namespace {

constexpr std::size_t LONGEST_NAME = 128;

thread_local sigset_t blocked_by_us{};

// The program's own threads may wait for these. All others stay open: language runtimes stop every thread by a signal,
// and a callback that prints into a closed pipe is to end the program.
void leave_signals_to_the_program() {
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGCHLD}) {
        if (!sigismember(&blocked, signal)) sigaddset(&blocked_by_us, signal);
    }
    pthread_sigmask(SIG_BLOCK, &blocked_by_us, nullptr);
}

// A child that is forked in a callback is a program of its own.
void take_signals_in_child() {
    pthread_sigmask(SIG_UNBLOCK, &blocked_by_us, nullptr);
    sigemptyset(&blocked_by_us);
}

[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, take_signals_in_child);

}  // namespace

Thread::Thread(const char* name) : name_(bounded_text(name, LONGEST_NAME)) {}

int Thread::create() {
    running_ = true;
    const int result = pthread_create(&handle_, nullptr, run, this);
    joinable_ = result == 0;
    if (!joinable_) running_ = false;
    return result;
}

int Thread::join() {
    if (!joinable_) return ESRCH;
    const int result = pthread_join(handle_, nullptr);
    joinable_ = result != 0;
    return result;
}

void Thread::sleep(std::uint64_t ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(std::min<std::uint64_t>(ms, INT64_MAX)));
}

std::int64_t Thread::get_time() {
    const Micros now = Clock::wall();
    const std::time_t seconds = now / SECOND;
    std::tm local{};
    localtime_r(&seconds, &local);
    std::int64_t digits = local.tm_year + 1900;
    for (int two : {local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec}) {
        digits = digits * 100 + two;
    }
    return digits * 1000 + now % SECOND / MILLISECOND;
}

int Thread::handle_instance() {
    while (is_running()) handle_unit();
    return 0;
}

void* Thread::run(void* self) {
    auto* thread = static_cast<Thread*>(self);
    thread->self_ = pthread_self();
    leave_signals_to_the_program();
    if (!thread->name_.empty()) std::printf("thread [%s] [%d]\n", thread->name_.c_str(), static_cast<int>(gettid()));
    thread->init_instance();
    thread->handle_instance();
    thread->exit_instance();
    thread->self_ = pthread_t{};
    return nullptr;
}

}  // namespace KeloBase
