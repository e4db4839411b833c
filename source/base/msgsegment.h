#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/flownumber.h"
#include "base/spinlock.h"

namespace KeloBase {

/// One piece of a `MsgAllocator`'s memory. Messages grow upward from its start, back to back; their 32-bit end offsets
/// grow downward from its end.
struct MsgSegment {
    /// Published as one value, so that a reader that keeps up never has to look at the index.
    struct alignas(8) Fill {
        std::uint32_t count = 0;
        std::uint32_t used = 0;
    };

    static constexpr std::size_t ENTRY = sizeof(std::uint32_t);

    /// Bytes that a segment needs for one message of `length` bytes.
    static constexpr std::size_t size_for(std::size_t length) { return length + 2 * ENTRY; }

    /// From this size on, the memory comes straight from the system and goes back there: nothing stays behind in the
    /// heap.
    static constexpr std::size_t MAPPED_SIZE = 2 * 1024 * 1024;

    /// With `huge_pages`, mapped memory comes in those where the system has them: one fault in place of 512.
    explicit MsgSegment(std::size_t bytes, bool huge_pages = true);
    ~MsgSegment();

    bool is_mapped() const { return size >= MAPPED_SIZE; }

    /// Makes the system supply the pages now, not one by one under the writer.
    void touch() { std::memset(data, 0, size); }

    /// For the writer of the bytes from `from` to `to`: claims as many further on from the caches of the readers that
    /// had them last, so that no later message waits for that.
    void claim_ahead(std::size_t from, std::size_t to) const {
        constexpr std::size_t AHEAD = 2048;
        for (std::size_t at = from + AHEAD; at < std::min(to + AHEAD, size); at += CACHE_LINE) {
            prefetch_for_write(data + at);
        }
    }

    bool has_room(Fill now, std::size_t length) const {
        return now.used + ENTRY * now.count + size_for(length) <= size;
    }

    /// Where message `index` of this segment starts, and the one before it ends.
    std::uint32_t offset(std::uint32_t index) const {
        std::uint32_t value;
        std::memcpy(&value, entry(index), ENTRY);
        return value;
    }
    void set_offset(std::uint32_t index, std::uint32_t value) { std::memcpy(entry(index), &value, ENTRY); }

    /// The number behind the last message.
    int end() const { return number_after(base, fill.load().count); }

    const std::size_t size;
    char* const data;

    // Sequentially consistent, like the flags by which a reader goes to sleep: either the reader sees the message, or
    // the writer sees the flag.
    alignas(CACHE_LINE) std::atomic<Fill> fill;
    std::atomic<MsgSegment*> next{nullptr};
    std::atomic<int> base{0};  ///< the number of the first message
    std::atomic<int> run{0};   ///< see `MsgAllocator::restart`

private:
    char* entry(std::uint32_t index) const { return data + size - ENTRY * (index + 1); }
};

}  // namespace KeloBase
