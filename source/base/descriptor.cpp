#include "base/descriptor.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>

#include "base/nocancel.h"

namespace KeloBase {
namespace {

constexpr int MOST_WATCHED = 1 << 16;
std::atomic<bool> is_ours[MOST_WATCHED];

void watch(int fd, bool ours) {
    if (fd < MOST_WATCHED) is_ours[fd] = ours;
}

// The marks go too: the child may close all that it got, open files of its own under these numbers, and fork again.
void let_go_in_child() {
    const NoCancel no_cancel;
    const int nowhere = ::open("/dev/null", O_RDWR | O_CLOEXEC);
    for (int fd = 0; fd < MOST_WATCHED; ++fd) {
        if (!is_ours[fd]) continue;
        is_ours[fd] = false;
        if (dup3(nowhere, fd, O_CLOEXEC) < 0) ::close(fd);
    }
    if (nowhere >= 0) ::close(nowhere);
}

[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, let_go_in_child);

}  // namespace

int own_descriptor(int result) {
    if (result < 0) return 0;
    if (result <= STDERR_FILENO) {
        const int moved = fcntl(result, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
        ::close(result);
        if (moved < 0) return 0;
        result = moved;
    }
    watch(result, true);
    return result;
}

void close_descriptor(int& fd) {
    if (fd != 0) {
        watch(fd, false);
        ::close(fd);
    }
    fd = 0;
}

}  // namespace KeloBase
