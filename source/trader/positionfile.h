#pragma once

#include <string>
#include <string_view>

namespace KeloBase {

/// Tells the next run of the program how far a flow was delivered. 13 bytes: the trading day as char[9], then the
/// position as int32. Whose position it is stands in an extended attribute; a file without one is anybody's.
///
/// Only one object at a time gets a file, if the file system has locks. For the others, as when it cannot be opened, it
/// reads as 0 and takes nothing: they hear returns again rather than skip any.
class PositionFile {
public:
    PositionFile() = default;
    ~PositionFile() { close(); }
    PositionFile(const PositionFile&) = delete;
    PositionFile& operator=(const PositionFile&) = delete;

    /// Creates the file if need be and makes it `owner`'s. It writes nothing, except 0 over another owner's position.
    void open(const std::string& path, std::string_view trading_day, const std::string& owner);
    void close();

    /// 0 unless the file is whole and of this trading day.
    int read() const;

    /// One write to the system, so the file is right also when the program is killed.
    bool write(int position);

private:
    bool take_over(const std::string& owner);

    struct [[gnu::packed]] Content {
        char trading_day[9];
        int position;
    };
    static_assert(sizeof(Content) == 13);

    int fd_ = 0;
    Content content_{};
};

}  // namespace KeloBase
