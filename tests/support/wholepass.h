#pragma once

#include "base/kelosem.h"
#include "network/reactor/reactor.h"

/// Returns when the reactor has made a whole pass: due timers have fired, and it has sent and read once.
inline void whole_pass(KeloBase::Reactor& reactor) {
    struct : KeloBase::Handler {
        bool on_timer(int /*id*/) override {
            fired.post();
            return false;
        }
        KeloBase::KeloSem fired;
    } witness;
    reactor.append_timer(0, 0, true, &witness);
    witness.fired.join();
    reactor.call([] {});
}
