#pragma once

#include <optional>

#include "base/clock.h"

namespace KeloBase {

/// Which logins are dropped when a callback sends them after its connection has gone.
///
/// A customer who was held up logs in again on the next connection, which must not get two. But where the front closes
/// connections that bring no login, one whose callbacks always take longer would never get in. So a late login passes
/// once they have been late for ten seconds. For a connection that is closed at once everybody is late: that counts for
/// nothing.
///
/// Connections are known by ascending numbers.
class LateLogins {
public:
    void on_connected(Micros now) { connected_at_ = now; }

    void on_disconnected(int connection, Micros now) {
        if (now - connected_at_ >= SECOND) last_long_ = connection;
    }

    /// A login was written, late or not.
    void on_login() {
        last_long_ = -1;
        late_since_.reset();
    }

    /// For one that was meant for `connection`.
    bool drops(int connection, Micros now) {
        if (connection > last_long_) return true;
        if (!late_since_) late_since_ = now;
        return now - *late_since_ < 10 * SECOND;
    }

private:
    Micros connected_at_ = 0;
    int last_long_ = -1;  // the last connection that was not closed at once, since a login was written
    std::optional<Micros> late_since_;
};

}  // namespace KeloBase
