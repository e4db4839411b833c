#include "base/msgallocator.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdint>
#include <cstring>
#include <numeric>
#include <optional>
#include <thread>
#include <vector>

#include "base/msgcursor.h"

using namespace KeloBase;

namespace {

using Tags = std::vector<int>;

// Holds four messages of the usual length.
constexpr std::size_t SEGMENT = 100;
constexpr std::size_t USUAL = 20;

// A message is its tag, then the tag's low byte again and again.
void fill(char* room, int tag, std::size_t length) {
    std::memset(room, tag, length);
    std::memcpy(room, &tag, sizeof tag);
}

int tag_of(std::span<const char> message) {
    int tag;
    std::memcpy(&tag, message.data(), sizeof tag);
    const auto whole = [tag](char byte) { return byte == static_cast<char>(tag); };
    return std::ranges::all_of(message.subspan(sizeof tag), whole) ? tag : -1;
}

void put(MsgAllocator& store, int tag, std::size_t length = USUAL) {
    fill(store.alloc(length), tag, length);
    store.commit(length);
}

Tags range(int first, int end) {
    Tags tags(static_cast<std::size_t>(end - first));
    std::iota(tags.begin(), tags.end(), first);
    return tags;
}

void put_range(MsgAllocator& store, int first, int end) {
    for (int tag : range(first, end)) put(store, tag);
}

Tags drain(MsgCursor& cursor) {
    Tags tags;
    for (auto message = cursor.peek(); !message.empty(); message = cursor.peek()) {
        tags.push_back(tag_of(message));
        cursor.pass(message);
    }
    return tags;
}

std::size_t length_of(int tag) { return 4 + static_cast<std::size_t>(tag * 7 % 61); }

}  // namespace

TEST(MsgAllocator, KeepsEveryMessageWhateverTheSegmentSize) {
    for (std::size_t size = 0; size < 200; ++size) {
        MsgAllocator store(size, size, false, 7);
        for (int tag = 7; tag < 50; ++tag) {
            ASSERT_EQ(store.next_number(), tag);
            put(store, tag, length_of(tag));
        }
        ASSERT_EQ(store.get_count(), 50);

        MsgCursor cursor(store);
        for (int number = 50; number >= 7; --number) {
            ASSERT_TRUE(cursor.seek(number)) << size;
            ASSERT_EQ(cursor.position(), number);
            ASSERT_EQ(cursor.backlog(), static_cast<std::size_t>(50 - number));
            ASSERT_EQ(cursor.peek().size(), number < 50 ? length_of(number) : 0) << size;
            ASSERT_EQ(drain(cursor), range(number, 50)) << size;
        }
    }
}

TEST(MsgAllocator, FillsASegmentToItsLastByte) {
    for (std::size_t length : {78u, 79u}) {
        MsgAllocator store(SEGMENT, SEGMENT, false);
        put(store, 0, 10);
        put(store, 1, length);
        EXPECT_EQ(store.get_segment(0) == store.get_segment(1), length == 78);
    }
}

TEST(MsgAllocator, RoomIsInvisibleAndStaysUntilItIsCommitted) {
    MsgAllocator store(SEGMENT, SEGMENT, false);
    MsgCursor cursor(store);
    char* room = store.alloc(60);
    fill(room, 5, 60);
    EXPECT_TRUE(cursor.peek().empty());
    EXPECT_EQ(store.get_count(), 0);
    EXPECT_EQ(store.alloc(60), room);

    store.commit(USUAL);
    EXPECT_EQ(cursor.peek().data(), room);
    EXPECT_EQ(cursor.peek().size(), USUAL);
}

TEST(MsgAllocator, AMessageLargerThanAnySegmentGetsItsOwn) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    std::size_t settled = 0;
    for (int round = 0; round < 50; ++round) {
        put(store, 1, MsgAllocator::LARGEST_SEGMENT + 1);
        put(store, 2);
        put(store, 3, SEGMENT);
        ASSERT_EQ(cursor.peek().size(), MsgAllocator::LARGEST_SEGMENT + 1);
        ASSERT_EQ(drain(cursor), (Tags{1, 2, 3}));
        if (round == 10) settled = store.get_size();
    }
    EXPECT_EQ(store.get_size(), settled);
}

TEST(MsgCursor, AFailedSeekDoesNotMove) {
    MsgAllocator store(SEGMENT, SEGMENT, false, 7);
    put_range(store, 7, 20);
    MsgCursor cursor(store);
    ASSERT_TRUE(cursor.seek(12));
    for (int number : {INT_MIN, -1, 0, 6, 21, INT_MAX}) EXPECT_FALSE(cursor.seek(number)) << number;
    EXPECT_EQ(drain(cursor), range(12, 20));
}

TEST(MsgRecycling, AReaderThatKeepsUpNeedsNoNewMemory) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    for (int tag = 0; tag < 10000; ++tag) {
        put(store, tag);
        ASSERT_EQ(drain(cursor), Tags{tag});
        store.prepare();
    }
    EXPECT_LE(store.get_size(), 3 * SEGMENT);
}

TEST(MsgRecycling, TheMemoryOfABurstGoesBack) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    put_range(store, 0, 10000);
    EXPECT_EQ(drain(cursor), range(0, 10000));
    EXPECT_LT(store.get_size(), 100 * SEGMENT);
}

// The heap returns a first burst's segments by itself, and would keep those of the later ones.
TEST(MsgRecycling, EveryBurstsPagesGoBackToTheSystem) {
    constexpr std::size_t LARGEST = MsgAllocator::LARGEST_SEGMENT;
    const auto page_size = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
    const auto is_resident = [page_size](std::uintptr_t address) {
        unsigned char state = 0;
        return mincore(reinterpret_cast<void*>(address - address % page_size), 1, &state) == 0 && (state & 1);
    };
    MsgAllocator store(LARGEST, LARGEST, true);
    MsgCursor reader(store);
    for (int burst = 0; burst < 3; ++burst) {
        std::vector<std::uintptr_t> middles(300);  // one of each segment
        for (std::uintptr_t& middle : middles) {
            middle = reinterpret_cast<std::uintptr_t>(store.alloc(LARGEST * 3 / 4)) + LARGEST / 2;
            put(store, burst, LARGEST * 3 / 4);
        }
        for (auto message = reader.peek(); !message.empty(); message = reader.peek()) reader.pass(message);
        EXPECT_LT(std::ranges::count_if(middles, is_resident), 150) << "burst " << burst;
    }
}

TEST(MsgRecycling, ALongBacklogIsKeptWholeAndLeavesLittleBehind) {
    constexpr int COUNT = 20'000;
    MsgAllocator store(MsgAllocator::LARGEST_SEGMENT, MsgAllocator::LARGEST_SEGMENT, true);
    MsgCursor reader(store);
    for (int tag = 0; tag < COUNT; ++tag) put(store, tag, 1000);
    EXPECT_EQ(drain(reader), range(0, COUNT));
    EXPECT_LT(store.get_size(), 2 * MsgSegment::MAPPED_SIZE);
}

TEST(MsgRecycling, ARecycledNumberIsNotFound) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    put_range(store, 0, 10);
    drain(cursor);
    put_range(store, 10, 20);

    for (int number = 0; number < 8; ++number) {
        EXPECT_FALSE(cursor.seek(number)) << number;
        EXPECT_EQ(store.get_segment(number), nullptr) << number;
    }
    cursor.rewind();
    EXPECT_EQ(cursor.position(), 8);
    EXPECT_EQ(drain(cursor), range(8, 20));
}

TEST(MsgRecycling, NothingIsGivenUpBesideASecondReader) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor first(store);
    MsgCursor second(store);
    put_range(store, 0, 40);
    drain(first);
    drain(second);
    put_range(store, 40, 80);
    ASSERT_TRUE(first.seek(0));
    EXPECT_EQ(drain(first), range(0, 80));
}

TEST(MsgRecycling, TheLastMessageReadSurvivesTheWriter) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    put_range(store, 0, 4);
    ASSERT_TRUE(cursor.seek(3));
    const auto message = cursor.peek();
    cursor.pass(message);
    put_range(store, 4, 40);
    store.restart(0);
    put_range(store, 40, 80);
    EXPECT_TRUE(cursor.peek_adjacent().empty());
    EXPECT_EQ(tag_of(message), 3);
}

TEST(MsgRuns, OldReadersFinishTheOldRunAndNewOnesDoNotSeeIt) {
    MsgAllocator store(SEGMENT, SEGMENT, false);
    MsgCursor old_reader(store);
    put_range(store, 0, 10);
    store.restart(3);
    store.restart(100);
    EXPECT_EQ(store.get_count(), 100);
    EXPECT_EQ(store.get_run(), 2);
    put_range(store, 100, 110);

    MsgCursor new_reader(store);
    EXPECT_FALSE(new_reader.seek(5));
    EXPECT_EQ(drain(new_reader), range(100, 110));

    Tags both = range(0, 10);
    std::ranges::copy(range(100, 110), std::back_inserter(both));
    EXPECT_EQ(old_reader.backlog(), 20u);
    EXPECT_EQ(drain(old_reader), both);
    EXPECT_EQ(old_reader.position(), 110);
}

TEST(MsgRuns, AMessageBegunBeforeARestartStaysInTheOldRun) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    put(store, 0);
    char* room = store.alloc(USUAL);
    store.restart(0);
    store.restart(0);
    MsgCursor cursor(store);
    EXPECT_EQ(store.next_number(), 1);
    fill(room, 1, USUAL);
    store.commit(USUAL);

    EXPECT_EQ(store.get_count(), 0);
    put(store, 2);
    EXPECT_EQ(drain(cursor), Tags{2});
    EXPECT_EQ(cursor.position(), 1);
}

TEST(MsgRuns, AHeldReaderStopsAtTheEndOfItsRun) {
    MsgAllocator store(SEGMENT, SEGMENT, true);
    MsgCursor cursor(store);
    cursor.hold_after_run(0);
    put_range(store, 0, 6);
    store.restart(0);
    EXPECT_EQ(drain(cursor), range(0, 6));

    // The reader now stands in run 1, which stays empty.
    store.restart(0);
    put_range(store, 20, 26);
    store.restart(0);
    put_range(store, 30, 36);
    for (const auto& [run, expected] : {std::pair{0, Tags{}}, {1, {}}, {2, range(20, 26)}, {3, range(30, 36)}}) {
        cursor.hold_after_run(run);
        EXPECT_EQ(cursor.backlog(), expected.size()) << run;
        EXPECT_EQ(drain(cursor), expected) << run;
        EXPECT_TRUE(cursor.peek_adjacent().empty()) << run;
    }
}

TEST(MsgRuns, ThousandsOfRestartsNeedNoNewMemory) {
    enum Reader { NONE, IDLE, KEEPS_UP, NEW_EACH_RUN };
    const struct {
        Reader reader;
        int messages;
    } cases[] = {{NONE, 0}, {NONE, 6}, {IDLE, 0}, {KEEPS_UP, 0}, {KEEPS_UP, 6}, {NEW_EACH_RUN, 6}};
    for (bool recycle : {false, true}) {
        for (const auto& [reader, messages] : cases) {
            MsgAllocator store(SEGMENT, SEGMENT, recycle);
            std::optional<MsgCursor> cursor;
            if (reader != NONE) cursor.emplace(store);
            for (int run = 0; run < 5000; ++run) {
                put_range(store, 0, messages);
                store.prepare();
                store.restart(0);
                if (reader == NEW_EACH_RUN) cursor.emplace(store);
                if (reader == KEEPS_UP) {
                    ASSERT_EQ(drain(*cursor), range(0, messages));
                }
            }
            EXPECT_LE(store.get_size(), 8 * SEGMENT) << "reader " << reader << ", messages " << messages;
        }
    }
}

TEST(MsgAllocator, ClearDropsWhatReadersHaveNotReadToo) {
    MsgAllocator store(SEGMENT, SEGMENT, false);
    MsgCursor cursor(store);
    for (int base : {50, 0, 7}) {
        put_range(store, 0, 10);
        cursor.peek();
        store.clear(base);
        EXPECT_EQ(store.get_count(), base);
        EXPECT_EQ(store.next_number(), base);
        EXPECT_EQ(cursor.position(), base);
        put_range(store, 20, 30);
        EXPECT_EQ(drain(cursor), range(20, 30));
    }
}

TEST(MsgAllocator, TruncateCutsAtEveryNumberUnderEveryReader) {
    for (int cut = 5; cut <= 17; ++cut) {
        for (int position = 5; position <= 17; ++position) {
            MsgAllocator store(SEGMENT, SEGMENT, false, 5);
            MsgCursor cursor(store);
            put_range(store, 5, 17);
            ASSERT_TRUE(cursor.seek(position));
            cursor.peek();
            ASSERT_FALSE(store.truncate(4));
            ASSERT_FALSE(store.truncate(18));
            ASSERT_TRUE(store.truncate(cut));
            ASSERT_EQ(store.get_count(), cut);

            for (int tag = 100; tag < 110; ++tag) put(store, tag, length_of(tag));
            Tags expected = range(std::min(position, cut), cut);
            std::ranges::copy(range(100, 110), std::back_inserter(expected));
            ASSERT_EQ(drain(cursor), expected) << "cut " << cut << ", reader at " << position;
        }
    }
}

TEST(MsgAllocator, TruncateFindsAReaderThatHasNotLookedSinceARestart) {
    MsgAllocator store(SEGMENT, SEGMENT, false);
    store.restart(0);
    MsgCursor cursor(store);
    store.restart(100);
    put_range(store, 100, 103);
    ASSERT_TRUE(store.truncate(102));
    EXPECT_EQ(drain(cursor), range(100, 102));
}

TEST(MsgThreads, ReadersBesideAWriterGetEveryMessage) {
    constexpr int MESSAGES = 100000;
    for (int readers : {1, 3}) {
        MsgAllocator store(256, 256, true);
        std::list<MsgCursor> cursors;
        for (int i = 0; i < readers; ++i) cursors.emplace_back(store);
        std::atomic<bool> written{false};
        std::vector<std::jthread> threads;
        for (MsgCursor& cursor : cursors) {
            threads.emplace_back([&] {
                int next = 0;
                for (bool last = false; !last; store.prepare()) {
                    last = written;
                    for (int tag : drain(cursor)) ASSERT_EQ(tag, next++);
                }
                EXPECT_EQ(next, MESSAGES);
            });
        }
        for (int tag = 0; tag < MESSAGES; ++tag) put(store, tag, length_of(tag));
        written = true;
    }
}

// As a connection does it: the sender leaves, restarts the flow and comes back, while the customer goes on writing.
TEST(MsgThreads, RestartsUnderAWriterNeverMixUpNumbers) {
    MsgAllocator store(256, 256, true);
    std::atomic<int> written{0};
    std::jthread writer([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            if (store.get_count() > 1000) {
                std::this_thread::yield();
                continue;
            }
            char* room = store.alloc(USUAL);
            fill(room, store.next_number(), USUAL);
            store.commit(USUAL);
            ++written;
        }
    });
    for (int run = 0; run < 5000 || written < 50000; ++run) {
        store.restart(0);
        MsgCursor cursor(store);
        int next = 0;
        for (int look = 0; look < run % 8; ++look) {
            for (int tag : drain(cursor)) ASSERT_EQ(tag, next++);
        }
    }
}

TEST(MsgThreads, AReaderMissesNothingBeforeTheWritersOwnRestart) {
    constexpr int MESSAGES = 100000;
    MsgAllocator store(256, 256, true);
    MsgCursor cursor(store);
    std::atomic<bool> written{false};
    std::jthread writer([&] {
        for (int tag = 0; tag < MESSAGES; ++tag) {
            put(store, tag);
            if (tag % 3 == 0) store.restart(0);
        }
        written = true;
    });
    int next = 0;
    for (bool last = false; !last;) {
        last = written;
        for (int tag : drain(cursor)) ASSERT_EQ(tag, next++);
    }
    EXPECT_EQ(next, MESSAGES);
}

TEST(MsgAllocator, NumbersWrapWhereverInASegmentThatHappens) {
    for (const unsigned last : {unsigned{INT_MAX}, UINT_MAX}) {
        for (unsigned before = 0; before < 10; ++before) {
            SCOPED_TRACE(last - before);
            const auto number = [&](int tag) { return static_cast<int>(last - before + static_cast<unsigned>(tag)); };
            MsgAllocator store(SEGMENT, SEGMENT, false, number(0));
            MsgCursor early(store), late(store);
            put_range(store, 0, 14);
            EXPECT_EQ(store.next_number(), number(14));
            EXPECT_EQ(store.get_count(), number(14));
            for (int tag = 0; tag <= 14; ++tag) {
                ASSERT_TRUE(late.seek(number(tag)));
                EXPECT_EQ(late.backlog(), static_cast<std::size_t>(14 - tag));
                EXPECT_EQ(drain(late), range(tag, 14));
                EXPECT_EQ(late.position(), number(14));
            }
            EXPECT_FALSE(late.seek(number(-1)) || late.seek(number(15)));

            ASSERT_TRUE(store.truncate(number(6)));
            put_range(store, 6, 8);
            EXPECT_EQ(drain(early), range(0, 8));
            EXPECT_EQ(drain(late), range(6, 8));
        }
    }
}
