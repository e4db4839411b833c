#pragma once

#include <utility>

#include "base/iterator.h"
#include "base/list.h"

namespace KeloBase {

/// First in, first out. It owns no values and does not lock.
class Queue {
public:
    /// A `pooled` queue reuses its nodes, so that steady use allocates nothing.
    explicit Queue(bool pooled = false) : list_(pooled) {}

    void push(void* value) { list_.push_back(value); }

    /// Null when the queue is empty.
    void* pop() { return list_.pop_front(); }

    /// Pops everything.
    void empty() { list_.empty(); }

    int get_count() const { return list_.get_count(); }

private:
    friend class QueueIterator;

    List list_;
};

/// Walks from the oldest value to the newest. Only values that it has passed may be popped meanwhile.
class QueueIterator : public IIterator {
public:
    explicit QueueIterator(const Queue* queue) : node_(queue->list_.get_head()) {}

    bool is_end() override { return !node_; }
    void* next() override { return node_ ? std::exchange(node_, node_->next)->value : nullptr; }

private:
    const ListNode* node_;
};

}  // namespace KeloBase
