#pragma once

#include <sys/eventfd.h>

#include "base/descriptor.h"
#include "base/nocancel.h"
#include "network/reactor/channel.h"

namespace KeloBase {

/// The eventfd by which other threads end a reactor's sleep.
class InformChannel final : public Channel {
public:
    InformChannel() : fd_(own_descriptor(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC))) {}
    ~InformChannel() override { close_descriptor(fd_); }

    /// Any thread: the wake-up.
    int send() override {
        const NoCancel no_cancel;
        if (fd_ != 0) eventfd_write(fd_, 1);
        return 0;
    }

    int recv() override {
        eventfd_t count;
        eventfd_read(fd_, &count);
        return 0;
    }

    int get_fd() override { return fd_; }
    void get_fd(int& read_fd, int& write_fd) override {
        read_fd = fd_;
        write_fd = 0;
    }

private:
    int fd_;
};

}  // namespace KeloBase
