#pragma once

#include <atomic>
#include <cassert>
#include <cstddef>
#include <list>
#include <mutex>
#include <span>
#include <vector>

#include "base/msgsegment.h"
#include "base/spinlock.h"

namespace KeloBase {

class MsgCursor;

/// The store under every flow: numbered messages, back to back in a chain of segments. The numbers wrap.
///
/// One writer at a time and any number of `MsgCursor`s work side by side; they take the store's lock only to change
/// segments. Segments that nobody can read any more come back as spares, so a reader that keeps up makes the writer
/// circle through two segments that stay in the cache.
class MsgAllocator {
public:
    /// The sizes given to the constructor are cut to this: a segment must be cheap to make ready.
    static constexpr std::size_t LARGEST_SEGMENT = 128 * 1024;

    /// With `recycle`, what the only reader has left behind is given up. The first message gets the number `base`.
    MsgAllocator(std::size_t first_size, std::size_t segment_size, bool recycle, int base = 0);
    ~MsgAllocator();
    MsgAllocator(const MsgAllocator&) = delete;
    MsgAllocator& operator=(const MsgAllocator&) = delete;

    /// Before the first message, for a store that holds passwords: no segment goes back to the heap as it is.
    void wipe_when_freed() { secret_ = true; }

    /// Before the first message, for a writer that loses what it is late for: a huge page can take the system
    /// milliseconds.
    void avoid_huge_pages() { huge_pages_ = false; }

    /// Writer: room for a message, not cleared. Nothing is visible to readers yet, nor changed by `std::bad_alloc`.
    char* alloc(std::size_t length) {
        if (current_->next.load(std::memory_order_relaxed) || !current_->has_room(fill_, length)) advance(length);
        return current_->data + fill_.used;
    }

    /// Writer: the number that the message in the room of the last `alloc` will get.
    int next_number() const { return number_after(base_, fill_.count); }

    /// Writer: publishes the next `length` bytes of the room as a message and returns it.
    std::span<char> commit(std::size_t length) {
        const std::span<char> message = stage(length);
        publish();
        return message;
    }

    /// Writer: the same in two steps, of which the second may serve many messages. It is the dear one, since it takes
    /// a cache line from a reader that waits. Readers and `get_count` may not see what is only staged.
    std::span<char> stage(std::size_t length) {
        assert(length > 0 && current_->has_room(fill_, length));
        char* message = current_->data + fill_.used;
        current_->claim_ahead(fill_.used, fill_.used + length);
        fill_ = {fill_.count + 1, fill_.used + static_cast<std::uint32_t>(length)};
        current_->set_offset(fill_.count, fill_.used);
        return {message, length};
    }
    void publish() { current_->fill.store(fill_); }

    /// Any thread but the writer's, when it has time: makes a spare segment ready if the writer may soon need one
    /// and there is memory for it.
    void prepare() {
        if (short_of_spares_.load(std::memory_order_relaxed)) try_add_spare();
    }

    /// Any thread: begins a new run, whose numbers start at `base`. Readers finish the older runs first; a message
    /// that the writer has allocated already stays in the old run. An old run is given up when its last reader leaves.
    /// Without readers it needs no memory.
    void restart(int base);

    /// Drops every message; the next one gets the number `base`. Nobody may write or read meanwhile.
    void clear(int base);

    /// Keeps the messages before `number`; false when that is not stored. Nobody may write or read meanwhile.
    bool truncate(int number);

    /// Any thread: the number behind the last message of the newest run.
    int get_count() const;

    /// Any thread: the newest run; the first is 0.
    int get_run() const;

    /// The segment of the newest run that holds message `number`, the last one for the count, else null.
    const MsgSegment* get_segment(int number) const;

    /// Bytes of all segments, spares included.
    std::size_t get_size() const;

private:
    friend class MsgCursor;
    using Segments = std::list<MsgSegment>;
    using Lock = std::unique_lock<SpinLock>;

    static constexpr std::size_t MOST_SPARES = 64;
    static constexpr std::size_t BACKLOG = 1024 * 1024;  // bytes

    void advance(std::size_t length);
    void add_spare();
    void try_add_spare();
    void need_spare(Lock& lock, std::size_t length);
    void link_spare(int base);
    void write_to_tail();
    bool is_in_use(const MsgSegment* segment) const;
    void release(Lock& lock, bool behind_reader);
    void discard(Segments& segments) const;
    void review_spares();
    MsgSegment* find(int number);

    const std::size_t segment_size_;
    const bool recycle_;
    bool secret_ = false;
    bool huge_pages_ = true;
    std::atomic<bool> short_of_spares_{false};

    // The writer's own; `current_` changes under the lock.
    alignas(CACHE_LINE) MsgSegment* current_ = nullptr;
    MsgSegment::Fill fill_;
    int base_ = 0;

    alignas(CACHE_LINE) mutable SpinLock lock_;
    Segments segments_;  // oldest first, never empty
    Segments spares_;
    std::vector<MsgCursor*> cursors_;
    int run_ = 0;
};

}  // namespace KeloBase
