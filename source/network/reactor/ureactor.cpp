#include "network/reactor/ureactor.h"

namespace KeloBase {

uReactor::~uReactor() {
    stop();
    join();
}

void uReactor::post() {
    if (wait_ == Wait::when_idle) idle_deadline_.store(Clock::monotonic() + IDLE_WINDOW, std::memory_order_relaxed);
    if (wait_ != Wait::never) sem_.post();
}

void uReactor::stop() {
    Thread::stop();
    sem_.post();
}

void uReactor::handle_unit() {
    const auto is_idle = [this] { return idle_deadline_.load(std::memory_order_relaxed) < Clock::monotonic(); };
    if (wait_ == Wait::always || (wait_ == Wait::when_idle && is_idle())) sem_.join();
    if (handler_) handler_->on_handle();
}

}  // namespace KeloBase
