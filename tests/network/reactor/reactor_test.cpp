#include "network/reactor/reactor.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <thread>
#include <vector>

#include "support/eventually.h"

using namespace KeloBase;

namespace {

constexpr Micros HOUR = 3600 * SECOND;

struct Script : Handler {
    int on_event(int code, void* /*param*/) override {
        event(code);
        return 0;
    }
    bool on_handle() override { return turn(); }
    bool on_timer(int id) override { return timer(id); }

    std::function<void(int)> event;
    std::function<bool()> turn;
    std::function<bool(int)> timer;
};

class CountingReactor : public Reactor {
public:
    ~CountingReactor() override {
        stop();
        join();
    }

    // Returns when a whole pass has begun after the call.
    void settle() {
        const int before = passes_;
        EXPECT_TRUE(eventually([&] { return passes_ > before + 1; }));
    }

    // The thread takes no further event until `gate` is posted.
    void hold(KeloSem& gate) {
        KeloSem held;
        holder_.event = [&](int) {
            held.post();
            gate.join();
        };
        append_event(10000, nullptr, nullptr, &holder_);
        held.join();
    }

    std::atomic<int> notices{0};

private:
    void notify() override { ++notices; }
    void handle_unit() override {
        Reactor::handle_unit();
        ++passes_;
    }

    std::atomic<int> passes_{0};
    Script holder_;
};

}  // namespace

TEST(ReactorEvents, OfEachThreadRunInOrderOnTheReactor) {
    constexpr int THREADS = 4;
    constexpr int EVENTS = 10000;
    Reactor reactor;
    std::array<int, THREADS> next{};
    Script handler;
    handler.event = [&](int code) {
        EXPECT_TRUE(reactor.is_current());
        EXPECT_EQ(code / THREADS, next[static_cast<std::size_t>(code % THREADS)]++);
    };
    reactor.create();

    std::vector<std::jthread> threads;
    for (int thread = 0; thread < THREADS; ++thread) {
        threads.emplace_back([&, thread] {
            KeloSem done;
            for (int i = 0; i < EVENTS; ++i) {
                reactor.append_event(i * THREADS + thread, nullptr, i == EVENTS - 1 ? &done : nullptr, &handler);
            }
            done.join();
            EXPECT_EQ(next[static_cast<std::size_t>(thread)], EVENTS);
        });
    }
}

TEST(ReactorEvents, PostedOnTheReactorRunLater) {
    Reactor reactor;
    std::vector<int> codes;
    Script handler;
    handler.event = [&](int code) { codes.push_back(code); };
    reactor.create();

    KeloSem done;
    reactor.call([&] {
        reactor.append_event(1, nullptr, &done, &handler);
        reactor.call([&] { codes.push_back(0); });
    });
    ASSERT_TRUE(done.to_timed(20000));
    EXPECT_EQ(codes, (std::vector{0, 1}));
}

TEST(ReactorEvents, NobodyWaitsForAReactorThatEnds) {
    CountingReactor reactor;
    Script handler;
    handler.event = [](int) { ADD_FAILURE() << "ran after the stop"; };
    KeloSem gate;
    KeloSem done;
    reactor.create();
    reactor.hold(gate);

    Timer* timer = reactor.append_timer(1, 0, true, &handler);
    reactor.append_timer(2, 0, true, &handler);  // left to the destructor
    reactor.append_event(1, nullptr, &done, &handler);
    const int notices = reactor.notices;
    std::jthread remover([&] { reactor.free_timer(timer); });
    EXPECT_TRUE(eventually([&] { return reactor.notices > notices; }));
    reactor.stop();
    gate.post();
    reactor.join();
    EXPECT_TRUE(done.to_try());

    reactor.append_event(2, nullptr, &done, &handler);
    EXPECT_TRUE(done.to_try());
}

TEST(ReactorEvents, CallersThatAnEndingReactorLetsGoRunOneAtATime) {
    constexpr int CALLERS = 4;
    CountingReactor reactor;
    KeloSem gate;
    reactor.create();
    reactor.hold(gate);

    std::atomic<int> inside{0};
    const auto work = [&] {
        EXPECT_EQ(++inside, 1);
        reactor.free_timer(reactor.append_timer(1, HOUR, true, nullptr));
        Thread::sleep(5);
        --inside;
    };
    const int notices = reactor.notices;
    std::vector<std::jthread> callers;
    for (int i = 0; i < CALLERS; ++i) callers.emplace_back([&] { reactor.call(work); });
    EXPECT_TRUE(eventually([&] { return reactor.notices >= notices + CALLERS; }));
    reactor.stop();
    gate.post();
}

TEST(ReactorTimers, FireOnceAPeriodWhileActiveAndWanted) {
    enum Id { REPEATS, ONCE, INACTIVE, SLOW };
    using Counts = std::array<int, 4>;
    Counts fired{};
    Script handler;
    handler.timer = [&](int id) {
        ++fired[static_cast<std::size_t>(id)];
        return id != ONCE;
    };
    CountingReactor reactor;
    reactor.append_timer(REPEATS, 2 * HOUR, true, &handler);
    reactor.append_timer(ONCE, 2 * HOUR, true, &handler);
    Timer* inactive = reactor.append_timer(INACTIVE, 2 * HOUR, false, &handler);
    reactor.append_timer(SLOW, 5 * HOUR, true, &handler);
    reactor.append_timer(9, 2 * HOUR, true, nullptr);
    reactor.create();

    const auto after = [&](Micros time) {
        Clock::advance(time);
        reactor.settle();
        Counts counts;
        reactor.call([&] { counts = fired; });
        return counts;
    };
    EXPECT_EQ(after(HOUR), (Counts{0, 0, 0, 0}));
    EXPECT_EQ(after(HOUR), (Counts{1, 1, 0, 0}));
    reactor.call([&] { inactive->active = true; });
    EXPECT_EQ(after(HOUR), (Counts{1, 1, 0, 0})) << "an inactive timer keeps its beat";
    EXPECT_EQ(after(HOUR), (Counts{2, 1, 1, 0}));
    EXPECT_EQ(after(20 * HOUR), (Counts{3, 1, 2, 1})) << "missed periods are not made up for";
}

TEST(ReactorTimers, DoNotFollowTheWallClock) {
    std::atomic<int> slow{0};
    std::atomic<int> fast{0};
    Script handler;
    handler.timer = [&](int id) { return ++(id == 1 ? slow : fast) > 0; };
    Reactor reactor;
    reactor.append_timer(1, HOUR, true, &handler);
    reactor.append_timer(2, MILLISECOND, true, &handler);
    reactor.create();

    for (Micros jump : {2 * HOUR, -4 * HOUR, 2 * HOUR}) {
        Clock::shift_wall(jump);
        const int before = fast;
        EXPECT_TRUE(eventually([&] { return fast > before + 2; }));
    }
    EXPECT_EQ(slow, 0);
}

TEST(ReactorHandlers, HaveTurnsWhileEnabled) {
    std::atomic<int> turns{0};
    Script handler;
    handler.turn = [&] { return ++turns < 0; };
    CountingReactor reactor;
    reactor.create();

    const auto has_turns = [&] {
        reactor.settle();
        const int before = turns;
        reactor.settle();
        return turns > before;
    };
    reactor.enable_handler(&handler);
    EXPECT_FALSE(has_turns()) << "it is not listed";
    reactor.append_handler(&handler);
    EXPECT_TRUE(has_turns());
    reactor.disable_handler(&handler);
    EXPECT_FALSE(has_turns());
    reactor.enable_handler(&handler);
    EXPECT_TRUE(has_turns());
}
