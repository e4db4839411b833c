#include "client/latelogins.h"

#include <gtest/gtest.h>

namespace {

using namespace KeloBase;

TEST(LateLogins, AreDroppedUnlessTheCustomerIsAlwaysLate) {
    // Half a second each: a connection comes "(" and goes ")", a login for the last one is late "!" or in time "+".
    // Then one is late.
    const std::pair<const char*, bool> cases[] = {
        {"(.........)(.........)", true},    // held up once
        {"(.)!(.)...............", true},    // late for less than ten seconds
        {"(.)!(.)................", false},  // for so long
        {"(.)!(.)+...............", true},   // not any more
        {"(.)!(.)+!....................", true},
        {"()!()!()!()!()!()!()!()!()", true},  // as all are when the front closes connections at once
        {"(.)!()!()!()!()!()!()!()", true},
        {"()!()!()!()!()!()!()!(.)", true},
    };
    for (const auto& [steps, dropped] : cases) {
        LateLogins logins;
        Micros now = 0;
        int connection = 0;
        for (const char* step = steps; *step; ++step, now += SECOND / 2) {
            switch (*step) {
            case '(': logins.on_connected(now); break;
            case ')': logins.on_disconnected(++connection, now); break;
            case '!': logins.drops(connection, now); break;
            case '+': logins.on_login(); break;
            }
        }
        EXPECT_EQ(logins.drops(connection, now), dropped) << steps;
    }
}

}  // namespace
