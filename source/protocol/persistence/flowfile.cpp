#include "protocol/persistence/flowfile.h"

#include <sys/uio.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <vector>

namespace KeloBase {

FlowFile::FlowFile(const std::string& path, Mode mode)
    : file_(std::fopen(path.c_str(), mode == Mode::load ? "r+be" : "a+be")) {}

bool FlowFile::load(std::size_t least, std::size_t most, const std::function<bool(std::span<const char>)>& take) {
    const auto file = std::move(file_);
    if (!file) return false;

    std::vector<char> record(most);
    std::size_t whole = 0;
    for (std::uint16_t length; std::fread(&length, sizeof length, 1, file.get()) == 1;) {
        if (length < least || length > most) return false;
        if (std::fread(record.data(), 1, length, file.get()) < length) break;
        if (!take({record.data(), length})) return false;
        whole += sizeof length + length;
    }
    return !std::ferror(file.get()) && ftruncate(fileno(file.get()), static_cast<off_t>(whole)) == 0;
}

// Past the stream's buffer, which would keep a record that failed and write it later.
bool FlowFile::append(std::span<const char> record) {
    if (!file_ || record.size() > UINT16_MAX) return false;
    const int fd = fileno(file_.get());
    auto length = static_cast<std::uint16_t>(record.size());
    const iovec parts[] = {{&length, sizeof length}, {const_cast<char*>(record.data()), length}};
    const ssize_t written = TEMP_FAILURE_RETRY(writev(fd, parts, 2));
    if (written == static_cast<ssize_t>(sizeof length + length)) return true;

    // Nothing may ever stand behind a torn record.
    if (written > 0 && ftruncate(fd, lseek(fd, 0, SEEK_END) - written) != 0) file_.reset();
    return false;
}

}  // namespace KeloBase
