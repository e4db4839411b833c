#include "base/msgallocator.h"

#include <string.h>

#include <algorithm>
#include <new>

#include "base/msgcursor.h"

namespace KeloBase {
namespace {

std::size_t usable(std::size_t size) {
    return std::clamp(size, MsgSegment::size_for(0), MsgAllocator::LARGEST_SEGMENT);
}

}  // namespace

MsgAllocator::MsgAllocator(std::size_t first_size, std::size_t segment_size, bool recycle, int base)
    : segment_size_(usable(segment_size)), recycle_(recycle) {
    MsgSegment& first = segments_.emplace_back(usable(first_size));
    first.touch();
    first.base = base;
    write_to_tail();
    add_spare();
}

MsgAllocator::~MsgAllocator() {
    discard(segments_);
    discard(spares_);
}

void MsgAllocator::restart(int base) {
    Lock lock(lock_);
    if (&segments_.back() == current_) {
        // The oldest segment is about to be given up in any case.
        if (spares_.empty() && !is_in_use(&segments_.front())) {
            spares_.splice(spares_.end(), segments_, segments_.begin());
        }
        need_spare(lock, 0);
    }
    ++run_;
    MsgSegment& tail = segments_.back();
    if (&tail == current_) {
        link_spare(base);
    } else {
        // The writer never entered the previous run, so restarts without messages cost nothing.
        tail.base = base;
        tail.run = run_;
    }
    release(lock, false);
}

void MsgAllocator::clear(int base) {
    restart(base);
    Lock lock(lock_);
    write_to_tail();
    for (MsgCursor* cursor : cursors_) cursor->stand_on(*current_, base);
    release(lock, false);
}

bool MsgAllocator::truncate(int number) {
    Lock lock(lock_);
    MsgSegment* last = find(number);
    if (!last) return false;
    for (MsgCursor* cursor : cursors_) {
        MsgSegment& segment = *cursor->segment_;
        if (segment.run != run_) continue;
        const int position = number_after(segment.base, cursor->index_);  // a restart may have moved the base
        const bool kept = is_before(position, number);
        cursor->stand_on(kept ? segment : *last, kept ? position : number);
    }
    while (&segments_.back() != last) spares_.splice(spares_.begin(), segments_, std::prev(segments_.end()));
    const std::uint32_t count = messages_between(last->base, number);
    last->fill = {count, last->offset(count)};
    last->next = nullptr;
    write_to_tail();
    return true;
}

int MsgAllocator::get_count() const {
    Lock lock(lock_);
    return segments_.back().end();
}

int MsgAllocator::get_run() const {
    Lock lock(lock_);
    return run_;
}

const MsgSegment* MsgAllocator::get_segment(int number) const {
    Lock lock(lock_);
    return const_cast<MsgAllocator*>(this)->find(number);
}

std::size_t MsgAllocator::get_size() const {
    Lock lock(lock_);
    std::size_t size = 0;
    for (const Segments* list : {&segments_, &spares_}) {
        for (const MsgSegment& segment : *list) size += segment.size;
    }
    return size;
}

void MsgAllocator::advance(std::size_t length) {
    publish();
    Lock lock(lock_);
    if (!segments_.back().has_room(segments_.back().fill, length)) need_spare(lock, length);
    write_to_tail();
    if (!current_->has_room(fill_, length)) {
        link_spare(current_->end());
        write_to_tail();
    }
    release(lock, false);
}

void MsgAllocator::add_spare() {
    Segments fresh;
    fresh.emplace_back(segment_size_).touch();
    Lock lock(lock_);
    spares_.splice(spares_.end(), fresh);
    review_spares();
}

void MsgAllocator::try_add_spare() {
    try {
        add_spare();
    } catch (const std::bad_alloc&) {
        // The writer tries again when it needs one, and has somebody to tell.
    }
}

// Afterwards the first spare can hold `length` bytes. One that has to be made here is not touched: the writer then pays
// for it page by page instead of all at once. Behind a backlog, where a message waits long in any case, it is a mapped
// one.
void MsgAllocator::need_spare(Lock& lock, std::size_t length) {
    const std::size_t size = MsgSegment::size_for(length);
    const auto spare =
        std::ranges::find_if(spares_, [size](const MsgSegment& segment) { return segment.size >= size; });
    if (spare != spares_.end()) {
        spares_.splice(spares_.begin(), spares_, spare);
        return;
    }
    const bool backlog = segments_.size() * segment_size_ >= BACKLOG;
    lock.unlock();
    Segments fresh;
    fresh.emplace_back(std::max(size, backlog ? MsgSegment::MAPPED_SIZE : segment_size_), huge_pages_);
    lock.lock();
    spares_.splice(spares_.begin(), fresh);
}

void MsgAllocator::link_spare(int base) {
    MsgSegment& tail = segments_.back();
    MsgSegment& spare = spares_.front();
    spare.fill = MsgSegment::Fill{};
    spare.next = nullptr;
    spare.base = base;
    spare.run = run_;
    segments_.splice(segments_.end(), spares_, spares_.begin());
    tail.next = &spare;
}

void MsgAllocator::write_to_tail() {
    current_ = &segments_.back();
    fill_ = current_->fill;
    base_ = current_->base;
}

bool MsgAllocator::is_in_use(const MsgSegment* segment) const {
    const auto stands_on_it = [segment](const MsgCursor* cursor) { return cursor->segment_ == segment; };
    return segment == current_ || std::ranges::any_of(cursors_, stands_on_it);
}

// Gives up the oldest segments as far as nobody needs them, and the lock.
void MsgAllocator::release(Lock& lock, bool behind_reader) {
    const bool read_already = behind_reader && recycle_ && cursors_.size() == 1;
    Segments surplus;
    while (segments_.size() > 1) {
        const MsgSegment* oldest = &segments_.front();
        if (is_in_use(oldest) || (oldest->run == run_ && !read_already)) break;
        Segments& heap = spares_.size() < MOST_SPARES && !oldest->is_mapped() ? spares_ : surplus;
        heap.splice(heap.begin(), segments_, segments_.begin());
    }
    review_spares();
    lock.unlock();
    discard(surplus);
}

// All of a segment, since behind its messages may lie those of an earlier use.
void MsgAllocator::discard(Segments& segments) const {
    for (; !segments.empty(); segments.pop_front()) {
        MsgSegment& segment = segments.front();
        if (secret_ && !segment.is_mapped()) explicit_bzero(segment.data, segment.size);
    }
}

// The longer the chain, the faster it is taken to grow.
void MsgAllocator::review_spares() {
    short_of_spares_.store(spares_.size() < std::min(segments_.size(), MOST_SPARES), std::memory_order_relaxed);
}

MsgSegment* MsgAllocator::find(int number) {
    for (auto segment = segments_.rbegin(); segment != segments_.rend() && segment->run == run_; ++segment) {
        if (messages_between(segment->base, number) <= segment->fill.load().count) return &*segment;
    }
    return nullptr;
}

}  // namespace KeloBase
