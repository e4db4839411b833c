#pragma once

#include <fcntl.h>
#include <unistd.h>

namespace KeloBase {

/// Every new descriptor passes through here, because 0 means "none" throughout the framework and what is printed goes
/// to 1 and 2: a failure becomes 0, and a real 0, 1 or 2, which a process gets that has closed its standard streams, is
/// moved to a higher number.
inline int own_descriptor(int result) {
    if (result < 0) return 0;
    if (result > STDERR_FILENO) return result;
    const int moved = fcntl(result, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::close(result);
    return moved < 0 ? 0 : moved;
}

inline void close_descriptor(int& fd) {
    if (fd != 0) ::close(fd);
    fd = 0;
}

}  // namespace KeloBase
