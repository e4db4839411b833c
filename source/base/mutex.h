#pragma once

#include <pthread.h>

namespace KeloBase {

/// The framework's lock; not recursive. A waiter spins briefly before it sleeps: the locks on an order's road are held
/// for less time than a sleep and a wake-up take.
class Mutex {
public:
    Mutex() = default;
    ~Mutex() { pthread_mutex_destroy(&mutex_); }
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    void lock() {
        if (!try_lock()) lock_contended();
    }
    void unlock() { pthread_mutex_unlock(&mutex_); }

    /// Waits at most `ms` milliseconds; true when it got the lock.
    bool to_try(long ms);

private:
    bool try_lock() { return pthread_mutex_trylock(&mutex_) == 0; }
    void lock_contended();

    pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
};

}  // namespace KeloBase
