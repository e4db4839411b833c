#pragma once

#include <atomic>

namespace KeloBase {

/// A descriptor that a `ChannelReactor` polls. All but `send_early` and the scramble flag is for its thread.
class Channel {
public:
    /// What `send` returns.
    enum SendResult : int {
        SEND_NONE = 1,      ///< nothing now; ask again in the next pass
        SEND_BUSY = 0,      ///< it sent something or has more: the reactor does not sleep
        SEND_BLOCKED = -1,  ///< call again when the descriptor may be writable
        SEND_IDLE = -2,     ///< disable the channel until a `ChannelInformer` or `enable_channel` enables it
    };

    virtual ~Channel() = default;

    /// The descriptor is readable or has failed, or the reactor just tries.
    virtual int recv() = 0;

    /// True for a channel that never sends, and whose `recv` is positive when something came. A spinning reactor that
    /// has no other just tries it in every pass, which takes one system call off the way of what comes.
    virtual bool only_receives() const { return false; }

    /// Once in every pass while the channel is enabled.
    virtual int send() = 0;

    /// The one call that comes on another thread: on the one that has just committed, while the reactor sleeps and is
    /// kept from waking. It may write to the descriptor, which saves the package the wait for a sleeping thread, but
    /// must leave all else to the `send` that follows: no closing, no notification, no use of the reactor, no
    /// allocation.
    virtual void send_early() {}

    /// `write_fd` is the descriptor while something waits to be sent, else 0. The reactor asks after disabling the
    /// channel, so that no commit slips between `send` and the flag.
    virtual void get_fd(int& read_fd, int& write_fd) = 0;

    /// 0 when there is none.
    virtual int get_fd() = 0;

    /// The reactor has taken the channel in and polls it.
    virtual void joined_reactor() {}

    void set_encrypt(bool encrypt) { encrypt_.store(encrypt, std::memory_order_relaxed); }
    bool get_encrypt() const { return encrypt_.load(std::memory_order_relaxed); }

private:
    friend class ChannelReactor;
    friend class ChannelInformer;

    std::atomic<bool> disabled_{false};  // sequentially consistent, like a flow's count
    std::atomic<bool> encrypt_{false};
    bool awaits_writable_ = false;
};

}  // namespace KeloBase
