#pragma once

#include <fcntl.h>
#include <unistd.h>

namespace KeloBase {

/// Every new descriptor passes through here, because 0 means "none" throughout the framework: a failure becomes 0, and
/// a real 0, which a process with a closed standard input gets, is moved to a higher number.
inline int own_descriptor(int result) {
    if (result != 0) return result < 0 ? 0 : result;
    const int moved = fcntl(0, F_DUPFD_CLOEXEC, 3);
    ::close(0);
    return moved < 0 ? 0 : moved;
}

inline void close_descriptor(int& fd) {
    if (fd != 0) ::close(fd);
    fd = 0;
}

}  // namespace KeloBase
