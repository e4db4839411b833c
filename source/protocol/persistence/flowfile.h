#pragma once

#include <cstddef>
#include <cstdio>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace KeloBase {

/// A file of records, each a 16-bit length and that many bytes: the form in which flows are kept on disk.
class FlowFile {
public:
    enum class Mode { load, append };

    /// To append, a missing file is made.
    FlowFile(const std::string& path, Mode mode);

    bool is_open() const { return file_ != nullptr; }

    /// Hands every record to `take`, cuts off a last one that was not written to its end, and closes the file.
    /// False when the file is not open, cannot be read, or is damaged: it has a record outside `least`..`most` bytes or
    /// one that `take` refuses. The file is then left as it is, since what follows the damage may still be rescued.
    bool load(std::size_t least, std::size_t most, const std::function<bool(std::span<const char>)>& take);

    /// Hands a whole record to the system, or leaves the file as it was and returns false.
    bool append(std::span<const char> record);

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    std::unique_ptr<std::FILE, Close> file_;
};

}  // namespace KeloBase
