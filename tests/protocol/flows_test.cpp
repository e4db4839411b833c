#include <gtest/gtest.h>

#include <atomic>
#include <list>
#include <thread>

#include "protocol/flowreader.h"
#include "support/bytes.h"
#include "support/textflows.h"

using namespace KeloBase;

namespace {

struct Bell : Inform {
    void wake_up(bool now) override { rings += now; }
    std::atomic<int> rings{0};
};

struct Diary : FlowWriteCallback, FlowReadCallback {
    void on_write(int number, std::span<const char> message) override { note("wrote ", number, message); }
    void on_read(int number, std::span<const char> message) override { note("read ", number, message); }
    void note(const char* what, int number, std::span<const char> message) {
        lines.push_back(what + std::to_string(number) + " " + bytes_at(message.data(), message.size()));
    }
    Texts lines;
};

std::string get(FlowReader& reader, std::size_t most) {
    const auto batch = reader.get(most);
    return {batch.begin(), batch.end()};
}

Texts batches(FlowReader& reader, std::size_t most) {
    Texts texts;
    while (reader.is_available()) texts.push_back(get(reader, most));
    EXPECT_EQ(get(reader, most), "");
    return texts;
}

}  // namespace

TEST(CachedFlow, NumbersFromItsBaseAndTellsItsCallbacks) {
    Diary diary;
    CachedFlow flow(100, 100, &diary, 7);
    FlowReader reader(&flow, nullptr, &diary);
    EXPECT_EQ(flow.get_count(), 7);
    EXPECT_EQ(put_message(flow, "a"), 7);
    EXPECT_EQ(put_message(flow, "bc"), 8);
    EXPECT_EQ(get(reader, 2), "a");
    EXPECT_TRUE(reader.is_available());
    EXPECT_EQ(diary.lines, (Texts{"wrote 7 a", "wrote 8 bc", "read 7 a"}));
}

TEST(CachedFlow, CutsALongName) {
    EXPECT_EQ(CachedFlow(8, 8, nullptr, 0, false, std::string(300, 'n').c_str()).get_name(), std::string(255, 'n'));
}

TEST(CachedFlow, WakesAtMost128ReadersAndNoneThatLeft) {
    CachedFlow flow(100, 100);
    Bell shared;
    Bell late;
    std::list<CachedFlow::Iterator> readers;
    for (int i = 0; i < 128; ++i) readers.emplace_back(&flow, &shared);
    readers.emplace_back(&flow, &late);
    put_message(flow, "a");
    EXPECT_EQ(shared.rings, 128);
    EXPECT_EQ(late.rings, 0);
    EXPECT_EQ(read_messages(readers.back()), Texts{"a"});

    readers.pop_back();
    readers.pop_back();
    readers.pop_back();
    readers.emplace_back(&flow, &late);
    put_message(flow, "b");
    EXPECT_EQ(shared.rings, 128 + 126);
    EXPECT_EQ(late.rings, 1);
}

TEST(CachedFlow, ReadersComeAndGoUnderAWriter) {
    CachedFlow flow(256, 256, nullptr, 0, true);
    std::jthread writer([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            if (put_message(flow, "message") > 100) flow.restart(0);
        }
    });
    for (int round = 0; round < 2000; ++round) {
        const auto bell = std::make_unique<Bell>();
        CachedFlow::Iterator reader(&flow, bell.get());
        const auto message = reader.next();
        ASSERT_TRUE(message.empty() || bytes_at(message.data(), message.size()) == "message");
    }
}

TEST(FlowReader, JoinsWholeMessagesUpToTheSizeWanted) {
    const struct {
        std::size_t segment;
        std::size_t most;
        Texts expected;
    } cases[] = {
        {100, 6, {"abbccc"}},         {100, 5, {"abb", "ccc"}},     {100, 3, {"abb", "ccc"}},
        {100, 2, {"a", "bb", "ccc"}}, {100, 0, {"a", "bb", "ccc"}}, {15, 100, {"abb", "ccc"}},
    };
    for (const auto& [segment, most, expected] : cases) {
        CachedFlow flow(segment, segment);
        for (const char* text : {"a", "bb", "ccc"}) put_message(flow, text);
        FlowReader reader(&flow);
        EXPECT_EQ(batches(reader, most), expected) << "segment " << segment << ", most " << most;
    }
}

TEST(FlowReader, PartialWritesOfEverySizeLoseNothing) {
    for (std::size_t taken = 1; taken < 50; ++taken) {
        CachedFlow flow(64, 64, nullptr, 0, true);
        FlowReader reader(&flow);
        std::string written;
        std::string sent;
        for (int turn = 0; turn < 200 || reader.is_available(); ++turn) {
            if (turn < 200) {
                written += std::to_string(turn * turn);
                put_message(flow, std::to_string(turn * turn));
            }
            if (turn % 50 == 0) flow.restart(0);
            const std::string batch = get(reader, 40);
            const std::size_t size = turn % 7 == 0 ? std::min(taken, batch.size()) : 0;
            sent += batch.substr(0, size);
            reader.restore(batch.size() - size);
            ASSERT_EQ(reader.is_clean(), size == batch.size());
        }
        ASSERT_EQ(sent, written) << taken;
    }
}

TEST(FlowReader, SeekAndResetDropWhatWasGivenBack) {
    CachedFlow flow(100, 100, nullptr, 7);
    for (const char* text : {"a", "b", "c"}) put_message(flow, text);
    FlowReader reader(&flow);
    reader.restore(get(reader, 100).size() - 1);
    EXPECT_FALSE(reader.seek(11));
    EXPECT_EQ(get(reader, 100), "bc");

    reader.restore(2);
    EXPECT_TRUE(reader.seek(9));
    EXPECT_EQ(get(reader, 100), "c");
    reader.restore(1);
    reader.reset();
    EXPECT_EQ(batches(reader, 100), Texts{"abc"});
}

TEST(VazuFlowWriter, StampsFlowIdAndSequenceNumberAndStartsAnewAfterCreate) {
    VazuFlow flow(2, 100, 100, nullptr, 41, false);
    VazuFlowWriter writer(&flow);
    CachedFlow::Iterator stored(&flow);
    EXPECT_EQ(put_package(writer, "a"), 41);

    // A package that was begun keeps its place and its number.
    writer.alloc_node(5);
    flow.create();
    EXPECT_EQ(writer.commit_node(), 42);
    writer.alloc_node(6);
    EXPECT_EQ(writer.commit_node(), 0);
    EXPECT_EQ(flow.get_count(), 1);

    EXPECT_EQ(read_messages(stored),
              (Texts{from_hex("1100 0200 2a000000  00 00 3412 0900 0900  00 01 0004 0100 0100 61"),
                     from_hex("0800 0200 2b000000  00 00 0500 0000 0000"),
                     from_hex("0800 0200 01000000  00 00 0600 0000 0000")}));
}

TEST(VazuFlowWriter, APackageThatIsNotCommittedLeavesNoTrace) {
    VazuFlow flow(1);
    VazuFlowWriter writer(&flow);
    VazuFlowReader reader(&flow);
    VazuNode* root = writer.alloc_node(1);
    EXPECT_EQ(root->append(1, 4081), nullptr);
    EXPECT_NE(root->append(1, 4080), nullptr);
    EXPECT_EQ(reader.read(), nullptr);

    EXPECT_EQ(put_package(writer, "second"), 0);
    EXPECT_EQ(read_packages(reader), Texts{"second"});
    EXPECT_EQ(reader.position(), 1);
}

TEST(VazuFlowWriter, AppendsANodeByReferenceOnlyWhenAskedAndAllowed) {
    enum Outcome { COPY, REFERENCE, REFUSED };
    const struct {
        bool allowed;
        bool asked;
        std::uint16_t leaf;
        Outcome outcome;
    } cases[] = {
        {false, true, 4080, COPY},
        {true, false, 1, COPY},
        {true, true, 4081, REFERENCE},
        {true, false, 4081, REFUSED},
    };
    for (const auto& each : cases) {
        std::string memory(5000, 'x');
        VazuNode builder;
        builder.begin(reinterpret_cast<VazuNode::Header*>(memory.data()), 1, 4900);
        builder.append(1, each.leaf);
        VazuNode::Header* node = builder.end();

        VazuFlow flow(1);
        VazuFlowReader reader(&flow);
        const int result = VazuFlowWriter(&flow, each.allowed).append_node(node, each.asked);
        const VazuNode::Header* root = reader.read();
        EXPECT_EQ(result, each.outcome == REFUSED ? -1 : 0);
        ASSERT_EQ(root == nullptr, each.outcome == REFUSED);
        if (!root) continue;
        EXPECT_EQ(root == node, each.outcome == REFERENCE);
        EXPECT_EQ(bytes_at(root, root->size()), bytes_at(node, node->size()));
    }
}
