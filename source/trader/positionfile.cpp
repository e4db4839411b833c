#include "trader/positionfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "base/descriptor.h"
#include "base/text.h"

namespace KeloBase {

constexpr char OWNER_ATTRIBUTE[] = "user.kelo.owner";

void PositionFile::open(const std::string& path, std::string_view trading_day, const std::string& owner) {
    close();
    set_text(content_.trading_day, trading_day);
    fd_ =
        own_descriptor(static_cast<int>(TEMP_FAILURE_RETRY(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666))));
    if (fd_ == 0) return;
    const bool held = flock(fd_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (held || !take_over(owner)) close();
}

// The position goes before the name comes, so that no crash leaves one owner's position under another's name.
bool PositionFile::take_over(const std::string& owner) {
    std::string noted(owner.size(), '\0');
    const ssize_t size = fgetxattr(fd_, OWNER_ATTRIBUTE, noted.data(), noted.size());
    if (size == std::ssize(owner) && noted == owner) return true;
    const bool foreign = size >= 0 || errno == ERANGE;
    if (foreign && !write(0)) return false;
    return fsetxattr(fd_, OWNER_ATTRIBUTE, owner.data(), owner.size(), 0) == 0 || !foreign;
}

void PositionFile::close() {
    // A process that the program is just starting still shares the lock, and would keep it for that moment.
    if (fd_ != 0) flock(fd_, LOCK_UN);
    close_descriptor(fd_);
}

int PositionFile::read() const {
    Content saved;
    if (fd_ == 0 || TEMP_FAILURE_RETRY(pread(fd_, &saved, sizeof saved, 0)) != sizeof saved) return 0;
    const bool same_day = bounded_text(saved.trading_day, sizeof saved.trading_day) == text_of(content_.trading_day);
    return same_day && saved.position > 0 ? saved.position : 0;
}

bool PositionFile::write(int position) {
    content_.position = position;
    return fd_ != 0 && TEMP_FAILURE_RETRY(pwrite(fd_, &content_, sizeof content_, 0)) == sizeof content_;
}

}  // namespace KeloBase
