#pragma once

#include <atomic>
#include <utility>

namespace KeloBase {

/// Owns a session that the callback thread makes, once, while the customer's threads may be asking for it.
template <class Session>
class Slot {
public:
    ~Slot() { delete get(); }
    Session* get() const { return session_.load(std::memory_order_acquire); }

    template <class... Arguments>
    Session& emplace(Arguments&&... arguments) {
        return *(session_ = new Session(std::forward<Arguments>(arguments)...));
    }

private:
    std::atomic<Session*> session_{nullptr};
};

}  // namespace KeloBase
