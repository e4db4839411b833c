#include "network/reactor/ureactor.h"

#include <gtest/gtest.h>

#include <map>

#include "network/reactor/zembrixflowwriter.h"
#include "support/bytes.h"
#include "support/eventually.h"
#include "support/textflows.h"

using namespace KeloBase;

namespace {

// Counts its turns and the packages of each text.
struct Drain : Handler {
    explicit Drain(VazuFlow* flow) : reader(flow) {}

    bool on_handle() override {
        for (const std::string& text : read_packages(reader)) {
            ++texts[text];
            ++packages;
        }
        ++turns;
        return true;
    }

    [[nodiscard]] bool comes_to_rest() const {
        return eventually([this] {
            const long before = turns;
            Thread::sleep(20);
            return turns == before;
        });
    }

    VazuFlowReader reader;
    std::map<std::string, int> texts;
    std::atomic<int> packages{0};
    std::atomic<long> turns{0};
};

// A root with the leaf "node".
std::string node_bytes() { return from_hex("00 00 3412 0c00 0c00  00 01 0004 0400 0400") + "node"; }

VazuNode::Header* as_node(std::string& bytes) { return reinterpret_cast<VazuNode::Header*>(bytes.data()); }

}  // namespace

TEST(uReactor, GivesOneTurnForEveryPost) {
    VazuFlow flow(1);
    Drain drain(&flow);
    uReactor reactor(nullptr, 3);
    reactor.set_handler(&drain);
    reactor.create();
    ZembrixFlowWriter writer(&reactor, &flow, false, true);
    const auto rests_after = [&](long turns) {
        return eventually([&] { return drain.turns >= turns; }) && drain.comes_to_rest() && drain.turns == turns;
    };
    EXPECT_TRUE(rests_after(3));

    EXPECT_EQ(put_package(writer, "built"), 0);
    EXPECT_TRUE(rests_after(5));

    std::string node = node_bytes();
    VazuNode::Header too_large{0, VazuNode::COMPOSITE, 1, 5000, 5000};
    EXPECT_EQ(writer.append_node(&too_large, false), -1);
    EXPECT_EQ(writer.append_node(as_node(node), false), 1);
    EXPECT_TRUE(rests_after(7));

    VazuPackage::Header* package = writer.alloc(20);
    node.copy(package->body(), 20);
    EXPECT_EQ(writer.commit(package->size()), 2);
    EXPECT_TRUE(rests_after(8));
    EXPECT_EQ(drain.packages, 3);
}

TEST(uReactor, ThatWaitsWhenIdlePollsAfterAWriteAndThenRests) {
    VazuFlow flow(1);
    Drain drain(&flow);
    uReactor reactor(nullptr, 0, uReactor::Wait::when_idle);
    reactor.set_handler(&drain);
    reactor.create();
    ZembrixFlowWriter writer(&reactor, &flow, false, false);
    ASSERT_TRUE(drain.comes_to_rest());
    EXPECT_EQ(drain.turns, 0);

    // On a crowded machine a window may pass without a turn.
    EXPECT_TRUE(eventually([&] {
        put_package(writer, "a");
        Thread::sleep(1);
        return drain.turns > 2 * flow.get_count() + 100;
    }));
    EXPECT_TRUE(drain.comes_to_rest());
}

TEST(uReactor, ThatNeverWaitsNeedsNoPost) {
    VazuFlow flow(1);
    Drain drain(&flow);
    uReactor reactor(nullptr, 0, uReactor::Wait::never);
    reactor.set_handler(&drain);
    reactor.create();
    EXPECT_TRUE(eventually([&] { return drain.turns > 1000; }));
}

TEST(uReactor, NeedsNoHandlerAndAWriterNoReactor) {
    uReactor reactor(nullptr, 1);
    reactor.create();
    VazuFlow flow(1);
    ZembrixFlowWriter writer(nullptr, &flow, false, false);
    EXPECT_EQ(put_package(writer, "a"), 0);
    reactor.stop();
    EXPECT_EQ(reactor.join(), 0);
}

TEST(ZembrixFlowWriter, KeepsThePackagesOfSeveralThreadsApart) {
    constexpr int EACH = 5000;
    for (uReactor::Wait wait : {uReactor::Wait::always, uReactor::Wait::when_idle, uReactor::Wait::never}) {
        VazuFlow flow(1);
        Drain drain(&flow);
        uReactor reactor(nullptr, 0, wait);
        reactor.set_handler(&drain);
        reactor.create();
        ZembrixFlowWriter writer(&reactor, &flow, false, true);

        std::vector<std::jthread> threads;
        for (std::string text : {"a", "a longer text", "node"}) {
            threads.emplace_back([&writer, text, node = node_bytes()]() mutable {
                for (int i = 0; i < EACH; ++i) {
                    text == "node" ? writer.append_node(as_node(node), false) : put_package(writer, text);
                }
            });
        }
        threads.clear();
        EXPECT_TRUE(eventually([&] { return drain.packages == 3 * EACH; }));
        reactor.stop();
        reactor.join();
        EXPECT_EQ(drain.texts, (std::map<std::string, int>{{"a", EACH}, {"a longer text", EACH}, {"node", EACH}}));
    }
}
