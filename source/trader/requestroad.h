#pragma once

namespace KeloBase {

/// Which way the requests of one connection go: by TCP, or by the UDP channel that its front has offered.
///
/// They move there when the front asks for them, but only when no request by TCP is unanswered: else a cancel could
/// overtake its order.
class RequestRoad {
public:
    bool is_udp() const { return udp_; }

    // ---- The requests by TCP. A notice is no answer.

    void on_request() { ++unanswered_; }
    bool expects_answer() const { return unanswered_ > 0; }
    void on_answer() { --unanswered_; }

    // ---- The channel

    /// Before the login there is no order to overtake.
    void on_asked(bool logged_in) {
        if (!logged_in || unanswered_ == 0) udp_ = true;
    }

    /// At the end of a login, and of the channel.
    void return_to_tcp() { udp_ = false; }

private:
    bool udp_ = false;
    int unanswered_ = 0;
};

}  // namespace KeloBase
