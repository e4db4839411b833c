#pragma once

#include <atomic>

namespace KeloBase {

/// An object that a reactor drives, on the reactor's thread.
class Handler {
public:
    virtual ~Handler() = default;

    /// An event that was posted for this handler.
    virtual int on_event(int /*code*/, void* /*param*/) { return 0; }

    /// One turn in every pass while the handler is listed and enabled; true when there was work.
    virtual bool on_handle() { return false; }

    /// A timer of this handler is due; false deletes the timer.
    virtual bool on_timer(int /*id*/) { return false; }

private:
    friend class Reactor;
    friend class HandlerInformer;

    std::atomic<bool> disabled_{false};
    std::atomic<bool> informed_{false};  // somebody will enable it when there is work, so it may be disabled when idle
};

}  // namespace KeloBase
