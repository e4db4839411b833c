#include "trader/positionfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/text.h"
#include "network/reactor/descriptor.h"

namespace KeloBase {

void PositionFile::open(const std::string& path, std::string_view trading_day) {
    close();
    set_text(content_.trading_day, trading_day);
    fd_ =
        own_descriptor(static_cast<int>(TEMP_FAILURE_RETRY(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666))));
    if (fd_ != 0 && flock(fd_, LOCK_EX | LOCK_NB) != 0) close();
}

void PositionFile::close() {
    // A child that the customer has forked shares the lock, and would keep it.
    if (fd_ != 0) flock(fd_, LOCK_UN);
    close_descriptor(fd_);
}

int PositionFile::read() const {
    Content saved;
    if (fd_ == 0 || TEMP_FAILURE_RETRY(pread(fd_, &saved, sizeof saved, 0)) != sizeof saved) return 0;
    const bool same_day = bounded_text(saved.trading_day, sizeof saved.trading_day) == text_of(content_.trading_day);
    return same_day && saved.position > 0 ? saved.position : 0;
}

void PositionFile::write(int position) {
    content_.position = position;
    if (fd_ != 0) TEMP_FAILURE_RETRY(pwrite(fd_, &content_, sizeof content_, 0));
}

}  // namespace KeloBase
