#pragma once

#include <utility>

namespace KeloBase {

/// Which way the requests of one connection go: by TCP, or by the UDP channel that its front has offered.
///
/// They move there when the front asks for them, but only when no request by TCP is unanswered: else a cancel could
/// overtake its order. And as each login brings a new offer, the next login's first requests keep off the old channel.
class RequestRoad {
public:
    bool is_udp() const { return udp_; }

    // ---- The requests by TCP. A notice is no answer.

    void on_request() { ++unanswered_; }
    bool expects_answer() const { return unanswered_ > 0; }
    void on_answer() { --unanswered_; }

    // ---- The channel

    /// One that is offered while nobody is logged in may carry the returns, and only waiting requests show that it
    /// passes one way. So it takes them at once.
    void on_offer(bool logged_in) {
        udp_ = false;
        takes_at_once_ = !logged_in;
    }

    void on_asked(bool logged_in) {
        if (std::exchange(takes_at_once_, false) || (logged_in && unanswered_ == 0)) udp_ = true;
    }

    /// At the end of a login, and of the channel.
    void return_to_tcp() { udp_ = takes_at_once_ = false; }

private:
    bool udp_ = false;
    bool takes_at_once_ = false;
    int unanswered_ = 0;
};

}  // namespace KeloBase
