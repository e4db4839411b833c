#pragma once

#include <climits>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/msgsegment.h"

namespace KeloBase {

class MsgAllocator;

/// A reader's place in a `MsgAllocator`, which must outlive it. One thread at a time.
/// A message stays valid until the next `peek` or `seek`; an empty one means that there is none.
class MsgCursor {
public:
    /// Stands before the oldest stored message of the newest run.
    explicit MsgCursor(MsgAllocator& store);
    ~MsgCursor();
    MsgCursor(const MsgCursor&) = delete;
    MsgCursor& operator=(const MsgCursor&) = delete;

    /// The next message.
    std::span<char> peek() { return has_seen_more() || look_further() ? message() : std::span<char>(); }

    /// The next message if it lies right behind the last one in memory. Earlier messages stay valid.
    std::span<char> peek_adjacent() { return has_seen_more() || look() ? message() : std::span<char>(); }

    /// Moves behind the message that was just peeked at.
    void pass(std::span<char> peeked) {
        ++index_;
        offset_ += static_cast<std::uint32_t>(peeked.size());
    }

    /// Stands before message `number` of the newest run; false, and no move, when that is neither stored nor next.
    bool seek(int number);

    /// Stands before the oldest stored message of the newest run.
    void rewind();

    /// The number of the next message.
    int position() const { return number_after(base_, index_); }

    /// How many messages could be read now.
    std::size_t backlog() const;

    /// Messages of later runs stay unread until this is called again.
    void hold_after_run(int run) { last_run_ = run; }

private:
    friend class MsgAllocator;

    bool has_seen_more() const { return index_ < seen_.count; }
    bool look();
    bool look_further();
    void stand_on(MsgSegment& segment, int number);
    void stand_on_newest_run();

    std::span<char> message() const {
        if (run_ > last_run_) return {};
        const std::uint32_t end = index_ + 1 == seen_.count ? seen_.used : segment_->offset(index_ + 1);
        return {segment_->data + offset_, end - offset_};
    }

    MsgAllocator& store_;
    MsgSegment* segment_ = nullptr;  // changes under the store's lock
    std::uint32_t index_ = 0;
    std::uint32_t offset_ = 0;
    int last_run_ = INT_MAX;

    // The segment as last seen: a reader that is behind leaves the writer's cache line alone.
    MsgSegment::Fill seen_;
    int base_ = 0;
    int run_ = 0;
};

}  // namespace KeloBase
