#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "base/inform.h"
#include "base/nocancel.h"
#include "base/spinlock.h"
#include "network/reactor/channel.h"
#include "network/reactor/informchannel.h"
#include "network/reactor/networkprofile.h"
#include "network/reactor/reactor.h"

namespace KeloBase {

/// A reactor that also polls channels: in every pass the enabled ones send, then the readable ones receive.
///
/// After work it spins for `spin_window`. Then it raises the `asleep` flag, makes one more pass, and sleeps until its
/// next timer; a wake-up costs a system call exactly when it finds the flag up. So a handler must be given its work
/// through an event or a flow that informs this reactor: nothing is found by waiting.
class ChannelReactor : public Reactor, public Inform {
public:
    /// As a spin window: it never sleeps, and reads every channel in every pass without asking epoll first. That is the
    /// fastest way for a few channels.
    static constexpr Micros FOREVER = INT64_MAX / 2;  // the time can be added

    ChannelReactor(const char* name, Micros spin_window, const NetworkProfile& profile = {});

    /// Before `create`: whatever ends this reactor's sleep ends `reader`'s at the same time, so that the thread which
    /// will read what comes does not get up only after the one that stores it. `reader` must outlive this reactor.
    void wake_along(ChannelReactor& reader);

    /// Does not delete the channels.
    ~ChannelReactor() override;

    const NetworkProfile& get_profile() const { return profile_; }

    /// A channel joins enabled.
    void append_channel(Channel* channel) { append_event(EVENT_APPEND_CHANNEL, channel, nullptr, nullptr); }

    /// Call it before closing the descriptor.
    void delete_channel(Channel* channel) { remove(EVENT_DELETE_CHANNEL, channel); }
    void enable_channel(Channel* channel) { run_soon(EVENT_ENABLE_CHANNEL, channel); }
    void disable_channel(Channel* channel) { run_soon(EVENT_DISABLE_CHANNEL, channel); }

    /// Any thread: the reactor makes another pass and spins. Without `now`, one that sleeps already sleeps on.
    void wake_up(bool now) final;

    /// Any thread: calls the channel's `send_early` if the reactor is sleeping.
    void offer_turn(Channel* channel) {
        if (!asleep_) return;
        const NoCancel no_cancel;
        if (const std::unique_lock turn(turn_, std::try_to_lock); turn) channel->send_early();
    }

    /// On its thread: false in a pass after which it may sleep. While it spins, a channel that looks at its flows in
    /// every pass finds a package sooner than one that must be enabled first.
    bool is_spinning() const { return spinning_; }

protected:
    int on_event(int code, void* param) override;
    void init_instance() override;
    void handle_unit() override;
    void exit_instance() override;
    void notify() final { wake_up(true); }

private:
    bool send_channels();
    void read_channels();
    bool poll_channels(int timeout_ms);
    void let_reader_listen(bool listens);
    int sleep_time() const;
    void watch(Channel* channel, int operation, bool writable);
    void fail();
    bool never_sleeps() const { return spin_window_ == FOREVER; }

    const NetworkProfile profile_;
    const Micros spin_window_;
    InformChannel inform_channel_;
    int epoll_fd_;
    int reader_fd_ = 0;  // the reader's epoll
    bool failed_ = false;
    Micros spin_deadline_ = 0;
    bool spinning_ = false;
    bool yields_ = false;
    WalkList<Channel> channels_;

    // Sequentially consistent, like what the last pass looks at. Writers read it for every package.
    alignas(CACHE_LINE) std::atomic<bool> asleep_{false};
    SpinLock turn_;
    std::unique_lock<SpinLock> own_turn_{turn_};  // the reactor's, at all times but in its sleep
};

/// Given to the readers of the flows that a channel sends: a commit enables the channel and wakes its reactor.
class alignas(CACHE_LINE) ChannelInformer final : public Inform {
public:
    ChannelInformer(ChannelReactor* reactor, Channel* channel) : reactor_(reactor), channel_(channel) {}

    void wake_up(bool now) override {
        reactor_->offer_turn(channel_);
        if (channel_->disabled_) channel_->disabled_ = false;
        reactor_->wake_up(now);
    }

private:
    ChannelReactor* const reactor_;
    Channel* const channel_;
};

/// The same for a handler, which from now on is disabled whenever it finds no work.
class HandlerInformer final : public Inform {
public:
    HandlerInformer(ChannelReactor* reactor, Handler* handler) : reactor_(reactor), handler_(handler) {
        handler_->informed_ = true;
    }

    void wake_up(bool now) override {
        if (handler_->disabled_) handler_->disabled_ = false;
        reactor_->wake_up(now);
    }

private:
    ChannelReactor* const reactor_;
    Handler* const handler_;
};

}  // namespace KeloBase
