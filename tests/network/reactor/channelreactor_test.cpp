#include "network/reactor/channelreactor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <functional>
#include <optional>
#include <random>

#include "support/eventually.h"
#include "support/textflows.h"

using namespace KeloBase;

namespace {

constexpr Micros HOUR = 3600 * SECOND;

class WatchedReactor;
thread_local WatchedReactor* reactor_of_this_thread = nullptr;
thread_local int wake_ups_written = 0;

// Shows its passes and its sleep.
class WatchedReactor : public ChannelReactor {
public:
    explicit WatchedReactor(Micros spin_window) : ChannelReactor(nullptr, spin_window) {}
    ~WatchedReactor() override {
        stop();
        join();
    }

    [[nodiscard]] bool falls_asleep() {
        call([] {});
        return eventually([this] { return sleep_ms != 0; });
    }

    [[nodiscard]] bool stays_awake() {
        const int sleeps_before = sleeps;
        const long goal = passes + 1000;
        return eventually([&] { return passes > goal || sleeps != sleeps_before; }) && sleeps == sleeps_before;
    }

    std::atomic<long> passes{0};
    std::atomic<int> sleeps{0};
    std::atomic<int> sleep_ms{0};  // the time-out of the wait that is under way
    std::atomic<int> yields{0};

private:
    void init_instance() override {
        ChannelReactor::init_instance();
        reactor_of_this_thread = this;
    }
    void handle_unit() override {
        ChannelReactor::handle_unit();
        passes.store(passes + 1, std::memory_order_relaxed);
    }
};

// One end of a socket pair. It is idle and reads what comes unless it is told otherwise.
struct PairChannel : Channel {
    PairChannel() { socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends); }
    ~PairChannel() override {
        for (int& end : ends) close_descriptor(end);
    }

    int recv() override {
        ++recvs;
        drain(ends[0]);
        return 0;
    }
    int send() override {
        ++sends;
        return on_send();
    }
    int get_fd() override { return ends[0]; }
    void get_fd(int& read_fd, int& write_fd) override {
        read_fd = ends[0];
        write_fd = 0;
    }

    static void drain(int fd) {
        for (char bytes[4096]; read(fd, bytes, sizeof bytes) > 0;) {
        }
    }
    void make_readable() { EXPECT_EQ(write(ends[1], "x", 1), 1); }

    int ends[2] = {};
    std::atomic<int> recvs{0};
    std::atomic<int> sends{0};
    std::function<int()> on_send = [] { return SEND_IDLE; };
};

// Takes the messages of a flow, as a channel or as a handler, and is disabled whenever it finds none.
class Consumer : public Channel, public Handler {
public:
    enum Role { CHANNEL, HANDLER };

    Consumer(ChannelReactor& reactor, CachedFlow& flow, Role role)
        : reactor_(reactor),
          channel_informer_(&reactor, this),
          handler_informer_(&reactor, this),
          reader_(&flow, role == CHANNEL ? static_cast<Inform*>(&channel_informer_) : &handler_informer_) {
        role == CHANNEL ? reactor.append_channel(this) : reactor.append_handler(this);
    }
    ~Consumer() override {
        reactor_.delete_channel(this);
        reactor_.free_handler(this);
    }

    std::atomic<int> taken{0};
    std::function<void()> after_finding_nothing = [] {};

private:
    bool on_handle() override {
        const bool found = !reader_.next().empty();
        found ? void(++taken) : after_finding_nothing();
        return found;
    }
    int send() override { return on_handle() ? SEND_BUSY : SEND_IDLE; }
    int recv() override { return 0; }
    int get_fd() override { return descriptor_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override {
        read_fd = get_fd();
        write_fd = reader_.peek().empty() ? 0 : read_fd;
    }

    ChannelReactor& reactor_;
    InformChannel descriptor_;
    ChannelInformer channel_informer_;
    HandlerInformer handler_informer_;
    CachedFlow::Iterator reader_;
};

std::ptrdiff_t open_descriptors() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

}  // namespace

// These stand in front of the system's, to show what a reactor asks of it.

extern "C" int epoll_wait(int epoll, epoll_event* events, int most, int timeout_ms) {
    WatchedReactor* sleeper = timeout_ms != 0 ? reactor_of_this_thread : nullptr;
    if (sleeper) {
        ++sleeper->sleeps;
        sleeper->sleep_ms = timeout_ms;
    }
    const int count = epoll_pwait(epoll, events, most, timeout_ms, nullptr);
    if (sleeper) sleeper->sleep_ms = 0;
    return count;
}

extern "C" int sched_yield() noexcept {
    if (reactor_of_this_thread) ++reactor_of_this_thread->yields;
    return static_cast<int>(syscall(SYS_sched_yield));
}

extern "C" int eventfd_write(int fd, eventfd_t value) {
    ++wake_ups_written;
    return write(fd, &value, sizeof value) < 0 ? -1 : 0;
}

TEST(SendContract, AnIdleChannelOnlyReceivesUntilItIsEnabled) {
    PairChannel channel;
    WatchedReactor reactor(0);
    reactor.create();
    reactor.append_channel(&channel);
    ASSERT_TRUE(reactor.falls_asleep());
    channel.make_readable();
    ASSERT_TRUE(eventually([&] { return channel.recvs == 1; }));
    ASSERT_TRUE(reactor.falls_asleep());
    EXPECT_EQ(channel.sends, 1);

    reactor.enable_channel(&channel);
    ASSERT_TRUE(reactor.falls_asleep());
    EXPECT_EQ(channel.sends, 2);
}

TEST(SendContract, ABusyChannelKeepsTheReactorAwakeUntilItIsDisabled) {
    PairChannel channel;
    channel.on_send = [] { return Channel::SEND_BUSY; };
    WatchedReactor reactor(0);
    reactor.append_channel(&channel);
    reactor.create();
    EXPECT_TRUE(reactor.stays_awake());
    reactor.disable_channel(&channel);
    EXPECT_TRUE(reactor.falls_asleep());
}

TEST(SendContract, ABlockedChannelIsCalledAgainWhenItIsWritable) {
    PairChannel channel;
    for (const char bytes[4096] = {}; write(channel.ends[0], bytes, sizeof bytes) > 0;) {
    }
    channel.on_send = [&] { return channel.sends == 1 ? Channel::SEND_BLOCKED : Channel::SEND_IDLE; };
    WatchedReactor reactor(0);
    reactor.create();
    reactor.append_channel(&channel);
    ASSERT_TRUE(reactor.falls_asleep());
    channel.make_readable();
    ASSERT_TRUE(eventually([&] { return channel.recvs == 1; }));
    ASSERT_TRUE(reactor.falls_asleep());
    EXPECT_EQ(channel.sends, 1);

    PairChannel::drain(channel.ends[1]);
    ASSERT_TRUE(eventually([&] { return channel.sends == 2; }));
    ASSERT_TRUE(reactor.falls_asleep());
    const int sleeps = reactor.sleeps;
    Thread::sleep(10);
    EXPECT_LE(reactor.sleeps, sleeps + 1) << "writability still wakes it";
}

TEST(SendContract, AHangUpWithoutDataCountsAsReadable) {
    PairChannel channel;
    for (int& end : channel.ends) close_descriptor(end);
    ASSERT_EQ(pipe2(channel.ends, O_NONBLOCK), 0);
    WatchedReactor reactor(0);
    reactor.create();
    reactor.append_channel(&channel);
    close_descriptor(channel.ends[1]);
    EXPECT_TRUE(eventually([&] { return channel.recvs > 0; }));
}

TEST(ReactorSleep, LastsUntilTheNextTimer) {
    struct : Handler {
        bool on_timer(int /*id*/) override { return ++fired < 3; }
        std::atomic<int> fired{0};
    } handler;
    WatchedReactor reactor(0);
    reactor.create();
    ASSERT_TRUE(reactor.falls_asleep());
    EXPECT_TRUE(eventually([&] { return reactor.sleep_ms == -1; }));

    reactor.append_timer(1, HOUR, true, nullptr);
    reactor.append_timer(2, 2 * MILLISECOND, true, &handler);
    ASSERT_TRUE(eventually([&] { return handler.fired == 3; }));
    const int longest = Clock::is_steered() ? 1 : 3600'000;
    EXPECT_TRUE(eventually([&] { return reactor.sleep_ms > longest / 2 && reactor.sleep_ms <= longest; }));
}

TEST(ReactorSleep, AWakeUpIsWrittenOnlyToAReactorThatSleeps) {
    WatchedReactor reactor(HOUR);
    reactor.create();
    ASSERT_TRUE(eventually([&] { return reactor.sleep_ms != 0; }));
    for (int round = 0; round < 3; ++round) {
        wake_ups_written = 0;
        reactor.wake_up(false);
        EXPECT_EQ(wake_ups_written, 0);
        for (int i = 0; i < 1000; ++i) reactor.wake_up(true);
        reactor.call([] {});
        EXPECT_TRUE(reactor.stays_awake());
        reactor.wake_up(true);
        EXPECT_EQ(wake_ups_written, 1);

        // The spin window does not grow when the wall clock is set back.
        Clock::shift_wall(-10 * HOUR);
        Clock::advance(2 * HOUR);
        const bool asleep = eventually([&] { return reactor.sleep_ms != 0; });
        Clock::shift_wall(10 * HOUR);
        ASSERT_TRUE(asleep);
    }
}

TEST(ReactorSleep, NeverComesWhileItSpinsForever) {
    PairChannel channel;
    WatchedReactor reactor(WatchedReactor::FOREVER);
    wake_ups_written = 0;
    reactor.create();
    reactor.append_channel(&channel);
    EXPECT_TRUE(reactor.stays_awake());
    reactor.call([] {});
    EXPECT_EQ(reactor.sleeps, 0);
    EXPECT_EQ(wake_ups_written, 0);
}

TEST(ReactorSleep, WhoMaySleepYieldsUnderARealTimePolicyWhileItSpins) {
    const struct {
        int policy, priority;  // inherited from this thread, which thus gets its turns even on a single core
        Micros spin_window;
        bool yields;
    } cases[] = {
        {SCHED_RR, 1, HOUR, true}, {SCHED_RR, 1, WatchedReactor::FOREVER, false}, {SCHED_OTHER, 0, HOUR, false}};
    for (const auto& [policy, priority, spin_window, yields] : cases) {
        const sched_param parameters{priority};
        if (sched_setscheduler(0, policy, &parameters) != 0) GTEST_SKIP() << "the system does not allow it";
        WatchedReactor reactor(spin_window);
        reactor.create();
        reactor.call([] {});
        EXPECT_TRUE(reactor.stays_awake());
        EXPECT_EQ(reactor.yields > 900, yields) << policy << " " << spin_window;
    }
}

TEST(ReactorSleep, ATimerOpensTheSpinWindow) {
    struct : Handler {
        bool on_timer(int /*id*/) override { return !(fired = true); }
        std::atomic<bool> fired{false};
    } handler;
    Clock::advance(0);
    WatchedReactor reactor(HOUR);
    reactor.append_timer(1, 10 * HOUR, true, &handler);
    reactor.create();
    ASSERT_TRUE(eventually([&] { return reactor.passes > 0; }));
    Clock::advance(2 * HOUR);
    ASSERT_TRUE(eventually([&] { return reactor.sleeps > 0; }));

    Clock::advance(10 * HOUR);
    ASSERT_TRUE(eventually([&] { return handler.fired.load(); }));
    EXPECT_TRUE(reactor.stays_awake());
}

// The reader has nothing to read here, so only the descriptor can have woken it.
TEST(ReactorSleep, EndsTogetherWithTheReadersBeforeAnythingIsStored) {
    struct : PairChannel {
        int recv() override {
            if (recvs == 0) woken_with_us = eventually([&] { return reader.load()->passes > passes; });
            return PairChannel::recv();
        }
        std::atomic<WatchedReactor*> reader{nullptr};
        std::atomic<long> passes{0};  // of the reader, before
        bool woken_with_us = false;
    } channel;
    WatchedReactor reader(0);
    reader.create();
    std::optional<WatchedReactor> reactor(std::in_place, HOUR);
    reactor->wake_along(reader);
    reactor->append_channel(&channel);
    reactor->create();
    ASSERT_TRUE(eventually([&] { return reactor->passes > 0; }));
    Clock::advance(2 * HOUR);
    ASSERT_TRUE(eventually([&] { return reactor->sleep_ms != 0; }) && reader.falls_asleep());

    channel.reader = &reader;
    channel.passes = reader.passes.load();
    channel.make_readable();
    ASSERT_TRUE(eventually([&] { return channel.recvs == 1; }));
    EXPECT_TRUE(channel.woken_with_us);

    ASSERT_TRUE(reactor->stays_awake() && reader.falls_asleep());
    const int sleeps = reader.sleeps;
    EXPECT_TRUE(eventually([&] {
        channel.make_readable();
        return channel.recvs > 100;
    }));
    reactor.reset();
    EXPECT_EQ(reader.sleeps, sleeps) << "woken by a reactor that was awake";
}

TEST(ReactorSleep, ASignalIsNoFailure) {
    std::signal(SIGPROF, [](int) {});
    WatchedReactor reactor(0);
    reactor.create();
    ASSERT_TRUE(reactor.falls_asleep());
    const int sleeps = reactor.sleeps;
    EXPECT_TRUE(eventually([&] {
        pthread_kill(reactor.get_handle(), SIGPROF);
        return reactor.sleeps > sleeps + 3;
    }));
}

TEST(WakeUps, ACommitRightBeforeTheDisablingIsFound) {
    for (Consumer::Role role : {Consumer::CHANNEL, Consumer::HANDLER}) {
        CachedFlow flow(100, 100);
        WatchedReactor reactor(0);
        Consumer consumer(reactor, flow, role);
        consumer.after_finding_nothing = [&] {
            if (flow.get_count() == 0) put_message(flow, "late");
        };
        reactor.create();
        EXPECT_TRUE(eventually([&] { return consumer.taken == 1; })) << role;
        EXPECT_TRUE(reactor.falls_asleep());
    }
}

// Every message is awaited before the next is written, so nothing covers up a wake-up that is lost.
TEST(WakeUps, NoneIsLostBetweenTwoThreads) {
#ifdef NDEBUG
    constexpr int SCALE = 20;
#else
    constexpr int SCALE = 1;
#endif
    const struct {
        const char* against;
        Consumer::Role role;
        Micros spin_window;
        int rounds;
    } cases[] = {
        {"disabling a channel", Consumer::CHANNEL, ChannelReactor::FOREVER, 150'000 * SCALE},
        {"disabling a handler", Consumer::HANDLER, ChannelReactor::FOREVER, 150'000 * SCALE},
        {"falling asleep", Consumer::CHANNEL, 0, 10'000 * SCALE},
    };
    for (const auto& [against, role, spin_window, rounds] : cases) {
        CachedFlow flow(4096, 4096, nullptr, 0, true);
        ChannelReactor reactor(nullptr, spin_window);
        Consumer consumer(reactor, flow, role);
        reactor.create();

        std::minstd_rand random;
        const Micros enough = Clock::monotonic() + 10 * SECOND;  // a crowded machine makes fewer rounds
        for (int round = 1; round <= rounds && Clock::monotonic() < enough; ++round) {
            for (auto pause = random() % (spin_window == 0 ? 128 : 32); pause > 0; --pause) cpu_relax();
            put_message(flow, "order");
            const auto is_taken = [&] { return consumer.taken == round; };
            for (int turn = 0; turn < 10000 && !is_taken(); ++turn) cpu_relax();
            ASSERT_TRUE(eventually(is_taken)) << "round " << round << " against " << against;
        }
    }
}

TEST(ReactorDescriptors, AreGivenBack) {
    const auto before = open_descriptors();
    for (bool started : {false, true}) {
        ChannelReactor reactor(nullptr, 150);
        if (started) reactor.create();
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(ReactorDescriptors, OneThatEpollRefusesStillSendsAndReceives) {
    PairChannel channel;
    close_descriptor(channel.ends[0]);
    channel.ends[0] = open("/dev/null", O_RDONLY);
    channel.on_send = [] { return Channel::SEND_BLOCKED; };
    testing::internal::CaptureStderr();
    {
        ChannelReactor reactor(nullptr, 0);
        reactor.append_channel(&channel);
        reactor.create();
        EXPECT_TRUE(eventually([&] { return channel.sends > 2 && channel.recvs > 2; }));
    }
    EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("RuntimeError:Epoll Failed"));
}

TEST(ReactorDescriptors, WhenNoneAreLeftItSaysSoOnceAndPausesBetweenPasses) {
    for (rlim_t left : {0u, 1u}) {
        std::optional<WatchedReactor> reactor(std::in_place, 0);  // lets a sanitizer learn the type beforehand
        reactor.reset();
        testing::internal::CaptureStderr();
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        const int lowest_free = dup(2);
        close(lowest_free);
        const rlimit tight{static_cast<rlim_t>(lowest_free) + left, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &tight);
        reactor.emplace(0);
        setrlimit(RLIMIT_NOFILE, &usual);

        const Micros start = Clock::monotonic();
        reactor->create();
        EXPECT_TRUE(eventually([&] { return reactor->passes > 10; }));
        const long passes = reactor->passes;
        EXPECT_LE(passes, (Clock::monotonic() - start) / MILLISECOND + 1) << "it spins";
        reactor->call([&] { EXPECT_TRUE(reactor->is_current()); });
        reactor.reset();

        const std::string errors = testing::internal::GetCapturedStderr();
        EXPECT_TRUE(errors.starts_with("RuntimeError:")) << errors;
        EXPECT_EQ(std::ranges::count(errors, '\n'), 1) << errors;
    }
}
