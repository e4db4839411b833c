#pragma once

#include <string>
#include <string_view>

namespace KeloBase {

/// Tells the next run of the program how far a flow was delivered. 13 bytes: the trading day as char[9], then the
/// position as int32.
///
/// Only one object at a time gets a file. For the others, as when it cannot be opened, it reads as 0 and takes nothing:
/// they hear returns again rather than skip any.
class PositionFile {
public:
    PositionFile() = default;
    ~PositionFile() { close(); }
    PositionFile(const PositionFile&) = delete;
    PositionFile& operator=(const PositionFile&) = delete;

    /// Creates the file if need be, and writes nothing.
    void open(const std::string& path, std::string_view trading_day);
    void close();

    /// 0 unless the file is whole and of this trading day.
    int read() const;

    /// One write to the system, so the file is right also when the program is killed.
    void write(int position);

private:
    struct [[gnu::packed]] Content {
        char trading_day[9];
        int position;
    };
    static_assert(sizeof(Content) == 13);

    int fd_ = 0;
    Content content_{};
};

}  // namespace KeloBase
