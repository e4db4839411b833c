#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "base/blockallocator.h"
#include "base/list.h"
#include "base/queue.h"
#include "base/vector.h"

using namespace KeloBase;

namespace {

char letters[] = "abcdef";

std::string content_of(const List& list) {
    std::string forward, backward;
    for (auto* node = list.get_head(); node; node = node->next) forward += *static_cast<char*>(node->value);
    for (auto* node = list.get_tail(); node; node = node->previous) backward += *static_cast<char*>(node->value);
    EXPECT_EQ(std::string(backward.rbegin(), backward.rend()), forward);
    EXPECT_EQ(list.get_count(), static_cast<int>(forward.size()));
    return forward;
}

}  // namespace

TEST(BlockAllocator, FillsBlocksInOrderAndReusesThemAfterClear) {
    BlockAllocator allocator(10, 20);
    const auto alloc = [&](std::size_t n) { return static_cast<char*>(allocator.alloc(n)); };
    char* first = alloc(6);
    EXPECT_EQ(alloc(4), first + 6);
    allocator.restore(4);
    EXPECT_EQ(alloc(3), first + 6);

    char* second = alloc(2);
    EXPECT_EQ(alloc(1), second + 2) << "the byte left in the first block is given up";
    char* large = alloc(100);
    EXPECT_EQ(std::count(large, large + 100, '\0'), 100);

    allocator.clear();
    EXPECT_EQ(alloc(10), first);
    EXPECT_EQ(alloc(21), large);
}

TEST(Vector, HoldsPointersWithNullInTheGaps) {
    Vector vector(0, 2);
    EXPECT_EQ(vector.set(5, letters), 6);
    EXPECT_EQ(vector.set(2, letters + 1), 6);
    for (int i = -1; i < 8; ++i) EXPECT_EQ(vector.get(i), i == 5 ? letters : i == 2 ? letters + 1 : nullptr) << i;

    vector.count = 0;
    EXPECT_EQ(vector.set(3, letters), 4);
    EXPECT_EQ(vector.get(2), nullptr);
}

TEST(Vector, CopiesElementsAndNeverMovesThem) {
    Vector vector(sizeof(int), 3);
    vector.set(0, nullptr);
    const void* first = vector.get(0);
    for (int i = 1; i < 100; ++i) {
        vector.set_value(i, &i);
        EXPECT_EQ(vector.get(i), nullptr);
        ++vector.count;
    }
    for (int i = 0; i < 100; ++i) EXPECT_EQ(*static_cast<int*>(vector.get(i)), i);
    EXPECT_EQ(vector.get(0), first);
}

TEST(Vector, RefusesANegativeIndex) {
    Vector vector;
    EXPECT_EQ(vector.set(-1, letters), 0);
    EXPECT_FALSE(vector.set_value(-1, letters));
}

TEST(List, KeepsBothDirectionsLinked) {
    for (const bool pooled : {false, true}) {
        List list(pooled);
        ListNode* b = list.push_back(letters + 1);
        list.push_front(letters);
        ListNode* c = list.push_back(letters + 2);
        for (int i = 3; i < 6; ++i) list.push_back(letters + i);
        EXPECT_EQ(list.erase(c), letters + 2);
        EXPECT_EQ(content_of(list), "abdef");

        EXPECT_EQ(list.pop_front(), letters);
        EXPECT_EQ(list.pop_back(), letters + 5);
        list.truncate(b);
        EXPECT_EQ(content_of(list), "b");

        list.truncate(nullptr);
        EXPECT_EQ(list.pop_front(), nullptr);
        EXPECT_EQ(list.pop_back(), nullptr);
        ListNode* again = list.push_front(letters);
        EXPECT_EQ(content_of(list), "a");
        EXPECT_TRUE(!pooled || again == b);
    }
}

TEST(Queue, IsFirstInFirstOut) {
    Queue queue(true);
    for (int i = 0; i < 3; ++i) queue.push(letters + i);
    EXPECT_EQ(queue.pop(), letters);

    QueueIterator iterator(&queue);
    EXPECT_EQ(iterator.next(), letters + 1);
    EXPECT_EQ(iterator.next(), letters + 2);
    EXPECT_TRUE(iterator.is_end());
    EXPECT_EQ(iterator.next(), nullptr);

    queue.empty();
    EXPECT_EQ(queue.pop(), nullptr);
}
