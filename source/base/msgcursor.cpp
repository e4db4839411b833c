#include "base/msgcursor.h"

#include <algorithm>

#include "base/msgallocator.h"

namespace KeloBase {

MsgCursor::MsgCursor(MsgAllocator& store) : store_(store) {
    MsgAllocator::Lock lock(store_.lock_);
    store_.cursors_.push_back(this);
    stand_on_newest_run();
}

MsgCursor::~MsgCursor() {
    MsgAllocator::Lock lock(store_.lock_);
    std::erase(store_.cursors_, this);
    store_.release(lock, false);
}

bool MsgCursor::seek(int number) {
    MsgAllocator::Lock lock(store_.lock_);
    MsgSegment* segment = store_.find(number);
    if (!segment) return false;
    stand_on(*segment, number);
    store_.release(lock, false);
    return true;
}

void MsgCursor::rewind() {
    MsgAllocator::Lock lock(store_.lock_);
    stand_on_newest_run();
    store_.release(lock, false);
}

std::size_t MsgCursor::backlog() const {
    MsgAllocator::Lock lock(store_.lock_);
    std::size_t count = 0;
    for (const MsgSegment* segment = segment_; segment && segment->run <= last_run_; segment = segment->next) {
        count += segment->fill.load().count - (segment == segment_ ? index_ : 0);
    }
    return count;
}

bool MsgCursor::look() {
    seen_ = segment_->fill;
    base_ = segment_->base;
    run_ = segment_->run;
    return has_seen_more();
}

bool MsgCursor::look_further() {
    for (;;) {
        // The link first: a segment's last message is published before it.
        MsgSegment* next = segment_->next;
        if (look()) return true;
        if (!next) return false;
        MsgAllocator::Lock lock(store_.lock_);
        stand_on(*next, next->base);
        store_.release(lock, true);
    }
}

void MsgCursor::stand_on(MsgSegment& segment, int number) {
    segment_ = &segment;
    base_ = segment.base;
    index_ = messages_between(base_, number);
    offset_ = segment.offset(index_);
    seen_ = {};
}

void MsgCursor::stand_on_newest_run() {
    MsgSegment& first = *std::ranges::find_if(store_.segments_,
                                              [this](const MsgSegment& segment) { return segment.run == store_.run_; });
    stand_on(first, first.base);
}

}  // namespace KeloBase
