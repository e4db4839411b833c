#pragma once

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

    void on_offer(bool logged_in) {
        udp_ = false;
        precedes_login_ = !logged_in;
    }

    /// While nobody is logged in there is no order to overtake; but the channel must be meant for the next login.
    void on_asked(bool logged_in) {
        if (logged_in ? unanswered_ == 0 : precedes_login_) udp_ = true;
    }

    /// At the end of a login, and of the channel.
    void return_to_tcp() { udp_ = precedes_login_ = false; }

private:
    bool udp_ = false;
    bool precedes_login_ = false;
    int unanswered_ = 0;
};

}  // namespace KeloBase
