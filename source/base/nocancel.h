#pragma once

#include <pthread.h>

namespace KeloBase {

/// While it lives, `pthread_cancel` has no effect on this thread; it takes effect at a later cancellation point.
///
/// Neither a request method nor a fork may be such a point. So this stands around every system call that a customer's
/// thread can reach from one, and only there: most requests make none.
class NoCancel {
public:
    NoCancel() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
    ~NoCancel() { pthread_setcancelstate(before_, nullptr); }
    NoCancel(const NoCancel&) = delete;
    NoCancel& operator=(const NoCancel&) = delete;

private:
    int before_;
};

}  // namespace KeloBase
