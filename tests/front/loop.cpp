#include "front/loop.h"

#include <sched.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <algorithm>

namespace front {

using std::chrono::steady_clock;

Loop::Guard::Guard(Loop& loop) : loop_(loop) {
    if (!loop_.mutex_.try_lock()) {
        ++loop_.waiting_;
        loop_.mutex_.lock();
        --loop_.waiting_;
    }
    ++loop_.depth_;
}

Loop::Guard::~Guard() {
    if (loop_.depth_ == 1) {
        for (Guest* guest : loop_.guests_) guest->flush();
    }
    --loop_.depth_;
    loop_.mutex_.unlock();
}

Loop::Loop(Pace pace)
    : epoll_(checked(epoll_create1(EPOLL_CLOEXEC), "epoll_create1")),
      alarm_(checked(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC), "eventfd")) {
    watch(nullptr, alarm_.fd(), EPOLLIN);
    thread_ = std::thread([this, pace] { run(pace); });
}

Loop::~Loop() {
    running_ = false;
    wake();
    thread_.join();
}

void Loop::enter(Guest* guest) { guests_.push_back(guest); }

void Loop::leave(Guest* guest) {
    std::erase(guests_, guest);
    std::erase_if(timers_, [&](const auto& timer) { return timer.second.guest == guest; });
    for (auto next = watches_.begin(); next != watches_.end();) {
        const auto [fd, watch] = *next++;
        if (watch.guest == guest) forget(fd);
    }
}

void Loop::watch(Guest* guest, int fd, std::uint32_t epoll_events) {
    const auto [entry, is_new] = watches_.try_emplace(fd, Watch{guest, epoll_events});
    if (!is_new && entry->second.events == epoll_events) return;
    entry->second.events = epoll_events;
    epoll_event event{epoll_events, {.fd = fd}};
    checked(epoll_ctl(epoll_.fd(), is_new ? EPOLL_CTL_ADD : EPOLL_CTL_MOD, fd, &event), "epoll_ctl");
}

void Loop::forget(int fd) {
    if (watches_.erase(fd)) epoll_ctl(epoll_.fd(), EPOLL_CTL_DEL, fd, nullptr);
}

void Loop::after(Guest* guest, Duration time, std::function<void()> action) {
    const auto timer = timers_.emplace(steady_clock::now() + time, Timer{guest, std::move(action)});
    if (timer == timers_.begin()) wake();
}

void Loop::wake() { eventfd_write(alarm_.fd(), 1); }

void Loop::run(Pace pace) {
    if (pace.cpu >= 0) {
        cpu_set_t cpus;
        CPU_ZERO(&cpus);
        CPU_SET(static_cast<std::size_t>(pace.cpu), &cpus);
        checked(sched_setaffinity(0, sizeof cpus, &cpus), "sched_setaffinity");
    }
    int sleep = 0;
    while (running_) {
        if (pace.spin) spin();
        epoll_event events[16];
        const int count = epoll_wait(epoll_.fd(), events, 16, pace.spin ? 0 : sleep);
        while (waiting_ > 0) std::this_thread::yield();

        const Guard guard(*this);
        for (int i = 0; i < count; ++i) {
            const int fd = events[i].data.fd;
            if (fd == alarm_.fd()) {
                eventfd_t ignored;
                eventfd_read(fd, &ignored);
            } else if (const auto entry = watches_.find(fd); entry != watches_.end()) {
                entry->second.guest->on_ready(fd);
            }
        }
        run_timers();
        sleep = milliseconds_to_sleep();
    }
}

// The mutex is not fair, so a busy loop stands back while another thread waits for it.
void Loop::spin() {
    for (int round = 0; round < 64 && waiting_ == 0; ++round) {
        const Guard guard(*this);
        for (std::size_t i = 0; i < guests_.size(); ++i) guests_[i]->on_spin();
    }
}

void Loop::run_timers() {
    const Time now = steady_clock::now();
    while (!timers_.empty() && timers_.begin()->first <= now) timers_.extract(timers_.begin()).mapped().action();
}

int Loop::milliseconds_to_sleep() const {
    if (timers_.empty()) return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(timers_.begin()->first - steady_clock::now());
    return std::max(0, static_cast<int>(left.count()));
}

}  // namespace front
