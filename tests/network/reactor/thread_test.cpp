#include "network/reactor/thread.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <string>

#include "network/reactor/reactor.h"
#include "support/eventually.h"

using namespace KeloBase;

namespace {

struct Worker : Thread {
    using Thread::Thread;

    void init_instance() override {
        id = gettid();
        steps += is_current() ? "init " : "stranger ";
    }
    void handle_unit() override {
        steps += "unit ";
        if (++units % 2 == 0) stop();
    }
    void exit_instance() override { steps += "exit "; }

    int id = 0;
    int units = 0;
    std::string steps;
};

}  // namespace

TEST(Thread, RunsItsStepsInOrderAndCanRunAgain) {
    Worker worker;
    EXPECT_NE(worker.join(), 0);
    for (int life = 0; life < 2; ++life) {
        ASSERT_EQ(worker.create(), 0);
        EXPECT_FALSE(worker.is_current());
        EXPECT_EQ(worker.join(), 0);
        EXPECT_NE(worker.join(), 0);
        EXPECT_EQ(std::exchange(worker.steps, ""), "init unit unit exit ");
    }
}

TEST(Thread, ALaterThreadWithTheSameHandleIsNotTakenForIt) {
    Worker worker;
    worker.create();
    worker.join();
    std::thread([&] { EXPECT_FALSE(worker.is_current()); }).join();
}

// The kernel gives a process's signal to any thread that does not block it.
TEST(Thread, LeavesTheProgramItsSignals) {
    struct : Thread {
        void handle_unit() override {
            pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
            stop();
        }
        sigset_t blocked;
    } thread;
    sigset_t before;
    sigset_t after;
    pthread_sigmask(SIG_BLOCK, nullptr, &before);
    thread.create();
    pthread_sigmask(SIG_BLOCK, nullptr, &after);
    thread.join();
    for (int signal : {SIGTERM, SIGINT, SIGHUP, SIGQUIT, SIGCHLD}) {
        EXPECT_TRUE(sigismember(&thread.blocked, signal)) << signal;
        EXPECT_EQ(sigismember(&after, signal), sigismember(&before, signal)) << signal;
    }
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) EXPECT_FALSE(sigismember(&thread.blocked, fault));
    // Garbage collectors stop threads by some of these.
    for (int signal : {SIGPIPE, SIGPWR, SIGXCPU, SIGUSR1, SIGUSR2, SIGURG, SIGPROF, SIGRTMIN}) {
        EXPECT_FALSE(sigismember(&thread.blocked, signal)) << signal;
    }
}

TEST(Thread, AChildThatItForksIsLeftOnlyTheProgramsOwnBlocks) {
    struct : Thread {
        void handle_unit() override {
            const pid_t child = fork();
            if (child == 0) {
                sigset_t blocked;
                pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
                _exit(sigismember(&blocked, SIGCHLD) && !sigismember(&blocked, SIGTERM) ? 7 : 0);
            }
            waitpid(child, &status, 0);
            stop();
        }
        int status = 0;
    } thread;
    sigset_t own;
    sigset_t before;
    sigemptyset(&own);
    sigaddset(&own, SIGCHLD);
    pthread_sigmask(SIG_BLOCK, &own, &before);
    thread.create();
    thread.join();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    EXPECT_EQ(WEXITSTATUS(thread.status), 7);
}

TEST(Thread, PrintsItsNameIfItHasOne) {
    for (std::size_t length : {0u, 128u, 129u}) {
        Worker worker(std::string(length, 'n').c_str());
        testing::internal::CaptureStdout();
        worker.create();
        worker.join();
        const std::string line = "thread [" + std::string(128, 'n') + "] [" + std::to_string(worker.id) + "]\n";
        EXPECT_EQ(testing::internal::GetCapturedStdout(), length == 0 ? "" : line);
    }
}

TEST(Thread, AFailedCreationLeavesNothingToWaitFor) {
    pthread_attr_t usual;
    pthread_attr_t impossible;
    pthread_getattr_default_np(&usual);
    pthread_getattr_default_np(&impossible);
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 60);
    pthread_setattr_default_np(&impossible);
    Reactor reactor;
    const int result = reactor.create();
    pthread_setattr_default_np(&usual);
    pthread_attr_destroy(&impossible);
    pthread_attr_destroy(&usual);

    ASSERT_NE(result, 0);
    EXPECT_FALSE(reactor.is_running());
    EXPECT_NE(reactor.join(), 0);
    KeloSem sem;
    reactor.append_event(10000, nullptr, &sem, nullptr);
    EXPECT_TRUE(sem.to_try());
    reactor.free_timer(reactor.append_timer(1, SECOND, true, nullptr));
}

TEST(Thread, TellsTheLocalTimeAsOneNumber) {
    std::tm local{};
    local.tm_year = 2031 - 1900;
    local.tm_mon = 1;
    local.tm_mday = 3;
    local.tm_hour = 4;
    local.tm_min = 5;
    local.tm_isdst = -1;
    const Micros shift = std::mktime(&local) * SECOND + 6789 * MILLISECOND - Clock::wall();
    Clock::shift_wall(shift);
    const std::int64_t time = Thread::get_time();
    Clock::shift_wall(-shift);
    EXPECT_GE(time, 2031'02'03'04'05'06'789);
    EXPECT_LT(time, 2031'02'03'04'15'00'000);
}
