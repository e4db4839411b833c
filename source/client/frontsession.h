#pragma once

#include <atomic>

#include "client/clientsession.h"
#include "client/latelogins.h"
#include "client/terminal.h"

namespace KeloBase {

/// A connection that the callback thread hears of, and on which a user logs in. That thread hears late: by then the
/// connection may be gone and the next one up, so the session keeps count of which one is meant.
///
/// For the callback thread, except for `is_logged_in`.
class FrontSession : public ClientSession {
public:
    /// What the session tells, as the distance from `Events::first_code`.
    enum Event : int {
        CONNECTED,      ///< parameter: the connection's run of the dialog flow
        LOST,           ///< parameter: the reason; a close that was asked for is not told
        WRONG_CONNECT,  ///< a connect has failed
    };

    /// Where it tells.
    struct Events {
        ChannelReactor* reactor;
        Handler* handler;
        int first_code;

        void post(Event event, int param) const;
    };

    /// The callback thread has heard of this connection, or with -1 of its loss.
    void acknowledge(int connection);

    /// True while the connection that it heard of last is up: only then do its answers still mean anything.
    bool is_in_step();

    /// The user is logged in from a `log_in` in step until `log_out` or the end of the connection.
    void log_in();
    void log_out();
    bool is_logged_in() const { return logged_in_; }

    /// Tries `front` at once, unless the session is stopped, connected or connecting: then false. A later `start` goes
    /// to the first address again.
    bool switch_addr(const Endpoint& front);

protected:
    FrontSession(ChannelReactor* reactor, Endpoint front, bool encrypt, Events events);

    // Under the mutex.
    bool in_step() const { return is_connected() && connection_ == acknowledged_; }

    /// True for a login, or the question before one, that is to be dropped: it comes in a callback before the news that
    /// its connection is lost.
    bool drops_late();

    LateLogins late_logins_;

    /// With `print_unusable` the search for the MAC address tells of other interfaces on the console.
    Terminal get_terminal(bool print_unusable) const;

    /// On the reactor's thread, before the callback thread is told: writes what must travel first on a connection.
    virtual void greet() {}

    void on_down(int reason) override;

private:
    void on_started() final;
    void on_up() final;
    void on_wrong_open() final;
    void on_wrong_connect() final;

    const Events events_;

    // Under the mutex.
    std::atomic<bool> logged_in_{false};
    int connection_ = -1;
    int acknowledged_ = -1;
    Endpoint local_;
};

}  // namespace KeloBase
