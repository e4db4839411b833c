#pragma once

#include <string.h>

#include <cstddef>
#include <cstring>
#include <memory>
#include <span>

#include "protocol/vazupackage.h"

namespace KeloBase {

/// Cuts a byte stream into packages.
///
///     framer.filled(read_into(framer.room()));
///     while (VazuPackage::Header* package = framer.next()) ...
///     if (framer.is_broken()) ...
class PackageFramer {
public:
    /// `capacity` must exceed `MAX_PACKAGE_SIZE`.
    explicit PackageFramer(std::size_t capacity)
        : buffer_(std::make_unique_for_overwrite<char[]>(capacity)), capacity_(capacity) {}
    ~PackageFramer() { explicit_bzero(buffer_.get(), capacity_); }  // an answer can repeat a password

    /// Where the next bytes go; never empty once `next` returned null. Ends the life of the packages handed out.
    std::span<char> room() {
        end_ -= begin_;
        std::memmove(buffer_.get(), buffer_.get() + begin_, end_);
        begin_ = 0;
        return {buffer_.get() + end_, capacity_ - end_};
    }

    void filled(std::size_t size) { end_ += size; }

    /// The next whole package, as it came; null when there is none yet, or the stream is broken.
    VazuPackage::Header* next() {
        VazuPackage::Header* package = header();
        if (!package || is_broken() || package->size() > end_ - begin_) return nullptr;
        begin_ += package->size();
        return package;
    }

    /// True when the next header announces more than a package can hold.
    bool is_broken() const { return header() && header()->length > MAX_PACKAGE_BODY_SIZE; }

    void reset() { begin_ = end_ = 0; }

private:
    VazuPackage::Header* header() const {
        if (end_ - begin_ < sizeof(VazuPackage::Header)) return nullptr;
        return reinterpret_cast<VazuPackage::Header*>(buffer_.get() + begin_);
    }

    std::unique_ptr<char[]> buffer_;
    std::size_t capacity_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
};

}  // namespace KeloBase
