#pragma once

#include <utility>

namespace KeloBase {

struct ListNode {
    void* value;
    ListNode* previous;
    ListNode* next;
};

/// A doubly linked list. It owns no values and does not lock.
class List {
public:
    /// A `pooled` list reuses its nodes, so that steady use allocates nothing.
    explicit List(bool pooled = false) : pooled_(pooled) {}
    ~List() {
        empty();
        while (spare_) delete std::exchange(spare_, spare_->next);
    }
    List(const List&) = delete;
    List& operator=(const List&) = delete;

    /// The node lives until it is erased.
    ListNode* push_front(void* value) { return link(value, nullptr, head_); }
    ListNode* push_back(void* value) { return link(value, tail_, nullptr); }

    /// Returns the node's value.
    void* erase(ListNode* node) {
        (node->previous ? node->previous->next : head_) = node->next;
        (node->next ? node->next->previous : tail_) = node->previous;
        --count_;
        void* value = node->value;
        if (pooled_) {
            node->next = std::exchange(spare_, node);
        } else {
            delete node;
        }
        return value;
    }

    /// Null when the list is empty.
    void* pop_front() { return head_ ? erase(head_) : nullptr; }
    void* pop_back() { return tail_ ? erase(tail_) : nullptr; }

    /// Erases everything behind `node`; with null, every node.
    void truncate(ListNode* node) {
        while (tail_ && tail_ != node) erase(tail_);
    }

    /// Erases every node.
    void empty() { truncate(nullptr); }

    int get_count() const { return count_; }
    ListNode* get_head() const { return head_; }
    ListNode* get_tail() const { return tail_; }

private:
    ListNode* link(void* value, ListNode* previous, ListNode* next) {
        ListNode* node = spare_ ? std::exchange(spare_, spare_->next) : new ListNode;
        *node = {value, previous, next};
        (previous ? previous->next : head_) = node;
        (next ? next->previous : tail_) = node;
        ++count_;
        return node;
    }

    const bool pooled_;
    ListNode* spare_ = nullptr;  // returned nodes, chained by their `next`
    int count_ = 0;
    ListNode* head_ = nullptr;
    ListNode* tail_ = nullptr;
};

}  // namespace KeloBase
