#include "network/reactor/channelreactor.h"

#include <sched.h>
#include <sys/epoll.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <iterator>
#include <span>
#include <utility>

#include "base/descriptor.h"
#include "base/runtimeerror.h"

namespace KeloBase {

constexpr std::uint64_t PAUSE_WITHOUT_EPOLL_MS = 1;

ChannelReactor::ChannelReactor(const char* name, Micros spin_window, const NetworkProfile& profile)
    : Reactor(name),
      profile_(profile),
      spin_window_(spin_window),
      epoll_fd_(own_descriptor(epoll_create1(EPOLL_CLOEXEC))) {
    if (epoll_fd_ == 0 || inform_channel_.get_fd() == 0) fail();
    watch(&inform_channel_, EPOLL_CTL_ADD, false);
}

ChannelReactor::~ChannelReactor() {
    stop();
    join();
    close_descriptor(epoll_fd_);
}

// To the reader our epoll is one more descriptor, on which it hears nothing yet.
void ChannelReactor::wake_along(ChannelReactor& reader) {
    if (never_sleeps() || reader.never_sleeps() || epoll_fd_ == 0 || reader.epoll_fd_ == 0) return;
    epoll_event event{};
    if (epoll_ctl(reader.epoll_fd_, EPOLL_CTL_ADD, epoll_fd_, &event) == 0) reader_fd_ = reader.epoll_fd_;
}

void ChannelReactor::wake_up(bool now) {
    if (!asleep_ || !(now || is_current())) return;
    if (asleep_.exchange(false) && !is_current()) inform_channel_.send();
}

int ChannelReactor::on_event(int code, void* param) {
    auto* channel = static_cast<Channel*>(param);
    switch (code) {
    case EVENT_APPEND_CHANNEL:
        if (!channels_.add(channel)) break;
        channel->disabled_ = false;
        watch(channel, EPOLL_CTL_ADD, false);
        channel->joined_reactor();
        break;
    case EVENT_DELETE_CHANNEL:
        if (channels_.remove(channel)) watch(channel, EPOLL_CTL_DEL, false);
        cancel_append(EVENT_APPEND_CHANNEL, channel);
        break;
    case EVENT_ENABLE_CHANNEL:
    case EVENT_DISABLE_CHANNEL:
        if (channels_.contains(channel)) channel->disabled_ = code == EVENT_DISABLE_CHANNEL;
        break;
    default: return Reactor::on_event(code, param);
    }
    return 0;
}

// Under a real-time policy a thread that spins keeps its core from the others of its priority, even from one that it
// has just woken.
void ChannelReactor::init_instance() {
    const int policy = never_sleeps() ? SCHED_OTHER : sched_getscheduler(0);
    yields_ = policy == SCHED_FIFO || policy == SCHED_RR;
}

void ChannelReactor::handle_unit() {
    const Micros now = Clock::monotonic();
    spinning_ = never_sleeps() || now <= spin_deadline_;
    const bool drowsy = !spinning_;
    if (drowsy) asleep_ = true;

    const bool worked = run_phases(now);
    bool traffic = send_channels();

    if (drowsy && !worked && !traffic && asleep_ && is_running()) {
        let_reader_listen(true);
        traffic = poll_channels(sleep_time());
        let_reader_listen(false);
    } else if (channels_.empty()) {
        if (!worked) cpu_relax();
    } else if (never_sleeps()) {
        read_channels();
    } else if (Channel* only = channels_.only(); spinning_ && only && only->only_receives()) {
        traffic |= only->recv() > 0;
    } else {
        traffic |= poll_channels(0);
    }

    const bool woken = drowsy && !asleep_.exchange(false);
    if (woken || traffic || worked) {
        spin_deadline_ = Clock::monotonic() + spin_window_;
    } else if (yields_) {
        sched_yield();
    }
}

// A last turn for what was committed just before the stop.
void ChannelReactor::exit_instance() {
    send_channels();
    Reactor::exit_instance();
}

bool ChannelReactor::send_channels() {
    bool busy = false;
    channels_.walk([&](Channel* const& channel) {
        if (channel->disabled_ || channel->awaits_writable_) return;
        const int result = channel->send();
        if (!channel || result == Channel::SEND_BUSY) {
            busy = true;
        } else if (result == Channel::SEND_BLOCKED) {
            watch(channel, EPOLL_CTL_MOD, true);
        } else if (result == Channel::SEND_IDLE) {
            channel->disabled_ = true;
            int read_fd = 0;
            int write_fd = 0;
            channel->get_fd(read_fd, write_fd);
            if (write_fd == 0) return;
            channel->disabled_ = false;
            busy = true;
        }
    });
    return busy;
}

void ChannelReactor::read_channels() {
    channels_.walk([](Channel* channel) { channel->recv(); });
}

bool ChannelReactor::poll_channels(int timeout_ms) {
    epoll_event events[64];
    if (timeout_ms != 0) own_turn_.unlock();
    const int count = epoll_fd_ == 0 ? 0 : epoll_wait(epoll_fd_, events, std::size(events), failed_ ? 0 : timeout_ms);
    const bool broken = count < 0 && errno != EINTR;
    if (timeout_ms != 0) own_turn_.lock();
    if (broken) fail();
    if (failed_) read_channels();  // epoll may not know them all
    if (count <= 0) {
        if (failed_ && timeout_ms != 0) sleep(PAUSE_WITHOUT_EPOLL_MS);
        return false;
    }

    bool traffic = false;
    for (const epoll_event& event : std::span(events, static_cast<std::size_t>(count))) {
        auto* channel = static_cast<Channel*>(event.data.ptr);
        // It left earlier in this batch, or there is none: then another reactor is about to store something.
        if (channel != &inform_channel_ && !channels_.contains(channel)) continue;
        traffic = true;
        if (event.events & EPOLLOUT) watch(channel, EPOLL_CTL_MOD, false);
        if (event.events & (EPOLLIN | EPOLLERR | EPOLLHUP)) channel->recv();
    }
    return traffic;
}

// Only while this reactor sleeps: else a busy feed of which nothing is stored would wake the reader for each datagram.
// A slow one, below some 6,000 a second, still does; that costs the reader up to 1.4 % of a core.
void ChannelReactor::let_reader_listen(bool listens) {
    if (reader_fd_ == 0) return;
    epoll_event event{};
    event.events = listens ? EPOLLIN | EPOLLET : 0;
    epoll_ctl(reader_fd_, EPOLL_CTL_MOD, epoll_fd_, &event);
}

int ChannelReactor::sleep_time() const {
    if (next_timer() == NEVER) return -1;
    const Micros left = next_timer() - Clock::monotonic();
    return static_cast<int>(
        std::clamp<Micros>((left + MILLISECOND - 1) / MILLISECOND, 0, Clock::is_steered() ? 1 : INT_MAX));
}

void ChannelReactor::watch(Channel* channel, int operation, bool writable) {
    channel->awaits_writable_ = false;
    if (never_sleeps() || epoll_fd_ == 0 || channel->get_fd() <= 0) return;
    epoll_event event{};
    event.events = writable ? EPOLLIN | EPOLLOUT : EPOLLIN;
    event.data.ptr = channel;
    if (epoll_ctl(epoll_fd_, operation, channel->get_fd(), &event) == 0) {
        channel->awaits_writable_ = writable;
    } else if (operation != EPOLL_CTL_DEL) {
        fail();
    }
}

void ChannelReactor::fail() {
    if (!std::exchange(failed_, true)) report_runtime_error("Epoll Failed", 1, "../../source/network/channelreactor");
}

}  // namespace KeloBase
