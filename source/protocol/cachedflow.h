#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "base/counter.h"
#include "base/inform.h"
#include "base/msgallocator.h"
#include "base/msgcursor.h"
#include "protocol/producer.h"

namespace KeloBase {

/// Hears of every message that is committed to a flow, on the writer's thread.
class FlowWriteCallback {
public:
    virtual ~FlowWriteCallback() = default;
    virtual void on_write(int number, std::span<const char> message) = 0;
};

/// Hears of every message that a reader takes, on the thread that takes it: for a TCP channel that may be the
/// writer's, inside its commit.
class FlowReadCallback {
public:
    virtual ~FlowReadCallback() = default;
    virtual void on_read(int number, std::span<const char> message) = 0;
};

/// An append-only, numbered sequence of messages in memory: the place where threads meet.
///
/// The owner lets one thread write at a time. Readers on any thread go at their own pace and are woken by every commit;
/// the flow must outlive them. What `MsgAllocator` says of runs, recycling and threads holds here.
class CachedFlow : public Counter {
public:
    class Iterator;

    CachedFlow(std::size_t first_size, std::size_t segment_size, FlowWriteCallback* callback = nullptr, int base = 0,
               bool recycle = false, const char* name = nullptr);

    /// Stored messages plus base: the number that the next message gets.
    int get_count() const override { return store_.get_count(); }
    int get_run() const { return store_.get_run(); }
    const std::string& get_name() const { return name_; }

    /// Room for a message, not cleared; the same room again until it is committed.
    char* alloc(std::size_t length) { return store_.alloc(length); }

    /// The number of the message in that room. Unlike `get_count` it is not changed by a restart meanwhile.
    int next_number() const { return store_.next_number(); }

    /// Publishes the next `length` bytes of the room, wakes the readers and returns the message's number.
    int commit(std::size_t length) {
        const int number = stage(length);
        publish();
        return number;
    }

    /// The same in two steps, of which the second may serve many messages.
    int stage(std::size_t length) {
        const int number = store_.next_number();
        const std::span<char> message = store_.stage(length);
        if (callback_) callback_->on_write(number, message);
        return number;
    }
    void publish() {
        store_.publish();
        producer_.produce();
    }

    void wipe_when_freed() { store_.wipe_when_freed(); }
    void avoid_huge_pages() { store_.avoid_huge_pages(); }
    void prepare() { store_.prepare(); }
    void restart(int base) { store_.restart(base); }
    void clear(int base) { store_.clear(base); }
    bool truncate(int number) { return store_.truncate(number); }

private:
    MsgAllocator store_;
    Producer producer_;
    FlowWriteCallback* const callback_;
    const std::string name_;
};

/// A reader of a flow, woken through `inform` (which may be null) by every commit.
class CachedFlow::Iterator : public MsgCursor {
public:
    explicit Iterator(CachedFlow* flow, Inform* inform = nullptr, FlowReadCallback* callback = nullptr);
    ~Iterator();

    /// Takes the next message; empty when there is none.
    std::span<char> next() { return take(peek()); }

    /// Takes the message that was just peeked at.
    std::span<char> take(std::span<char> peeked) {
        if (peeked.empty()) return peeked;
        if (callback_) callback_->on_read(position(), peeked);
        pass(peeked);
        return peeked;
    }

private:
    CachedFlow* const flow_;
    Inform* const inform_;  // null unless registered
    FlowReadCallback* const callback_;
};

}  // namespace KeloBase
