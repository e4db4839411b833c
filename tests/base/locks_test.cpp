#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "base/kelosem.h"
#include "base/mutex.h"
#include "base/spinlock.h"
#include "support/asleep.h"
#include "support/eventually.h"

using namespace KeloBase;

TEST(KeloSem, CountsUnits) {
    KeloSem sem(1);
    sem.post();
    EXPECT_TRUE(sem.to_try());
    EXPECT_TRUE(sem.to_timed(1));
    EXPECT_FALSE(sem.to_try());
    EXPECT_FALSE(sem.to_timed(1));
}

TEST(KeloSem, ASignalDoesNotEndTheWait) {
    struct sigaction action {};
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);

    KeloSem sem;
    std::atomic<bool> returned{false};
    std::thread waiter([&] {
        sem.join();
        returned = true;
    });
    for (int i = 0; i < 50; ++i) {
        pthread_kill(waiter.native_handle(), SIGUSR1);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    EXPECT_FALSE(returned);
    sem.post();
    waiter.join();
}

TEST(Mutex, TimedLockGivesUpWhileHeld) {
    Mutex mutex;
    mutex.lock();
    std::thread([&] { EXPECT_FALSE(mutex.to_try(2)); }).join();
    mutex.unlock();
    ASSERT_TRUE(mutex.to_try(2));
    mutex.unlock();
}

// A waiter with real-time priority would otherwise keep the holder from its processor.
TEST(SpinLock, AWaiterComesToSleepAndCannotBeCancelledThere) {
    SpinLock lock;
    std::unique_lock held(lock);
    std::atomic<pid_t> waiter{0};
    bool got_it = false;
    std::thread thread([&] {
        waiter = gettid();
        pthread_cancel(pthread_self());
        std::lock_guard mine(lock);
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
        got_it = true;
    });
    int naps = 0;
    EXPECT_TRUE(eventually([&] { return waiter != 0 && is_asleep(waiter) && ++naps == 20; }));
    held.unlock();
    thread.join();
    EXPECT_TRUE(got_it);
}
