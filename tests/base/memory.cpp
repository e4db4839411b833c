// A program of its own, since it replaces operator new.

#include <gtest/gtest.h>

#include "base/msgallocator.h"
#include "base/msgcursor.h"
#include "support/heap.h"

namespace KeloBase {
namespace {

constexpr std::size_t SEGMENT = 100;
constexpr std::string_view MESSAGE = "a password, and forty bytes in all......";

void put(MsgAllocator& store) { store.commit(MESSAGE.copy(store.alloc(MESSAGE.size()), MESSAGE.size())); }

int drain(MsgCursor& cursor) {
    int count = 0;
    for (auto message = cursor.peek(); !message.empty(); message = cursor.peek(), ++count) cursor.pass(message);
    return count;
}

struct WithoutMemory : testing::Test {
    ~WithoutMemory() override { heap::out_of_arrays = false; }

    void fill_up() {
        heap::out_of_arrays = true;
        for (int i = 0; i < 4; ++i) put(store);
        EXPECT_THROW(put(store), std::bad_alloc);
    }

    MsgAllocator store{SEGMENT, SEGMENT, true};
};

TEST_F(WithoutMemory, AStoreGoesOnWhenItsReaderDoes) {
    MsgCursor reader(store);
    fill_up();
    store.prepare();
    EXPECT_EQ(drain(reader), 4);
    put(store);
    EXPECT_EQ(drain(reader), 1);
    EXPECT_EQ(store.get_count(), 5);
}

TEST_F(WithoutMemory, AStoreWithoutAReaderCanStartAnewAgainAndAgain) {
    fill_up();
    for (int run = 1; run < 4; ++run) {
        store.restart(0);
        store.restart(0);
        put(store);
        MsgCursor reader(store);
        EXPECT_EQ(drain(reader), 1);
    }
}

TEST(Secrets, NeverGoBackToTheHeap) {
    for (const bool secret : {false, true}) {
        heap::secret = MESSAGE;
        heap::secrets_freed = 0;
        {
            MsgAllocator store(SEGMENT, SEGMENT, true);
            if (secret) store.wipe_when_freed();
            MsgCursor reader(store);
            for (int i = 0; i < 200; ++i) put(store);
            drain(reader);  // more segments than are kept as spares
            for (int i = 0; i < 20; ++i) put(store);
            store.restart(0);
            put(store);
        }
        heap::secret = {};
        EXPECT_EQ(heap::secrets_freed, secret ? 0 : 100);
    }
}

}  // namespace
}  // namespace KeloBase
