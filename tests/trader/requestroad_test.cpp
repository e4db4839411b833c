#include "trader/requestroad.h"

#include <gtest/gtest.h>

namespace {

using namespace KeloBase;

TEST(RequestRoad, LeadsToUdpOnlyWhenNothingCanBeOvertakenThere) {
    // An offer, and the front's asking for requests: in capitals while the user is logged in. By TCP a request and an
    // answer. The end of a login.
    const std::pair<const char*, bool> cases[] = {
        {"", false},      {"O", false},     {"OA", true},     {"Oa", false},  {"O+A", false}, {"O+A-", false},
        {"O+A-A", true},  {"O++-A", false}, {"OA+", true},    {"OAO", false}, {"OAe", false}, {"OAea", false},
        {"OAe+A", false}, {"OAe+-A", true}, {"o", false},     {"oa", true},   {"o+A", true},  {"o+a", true},
        {"oea", false},   {"oae+A", false}, {"oaO+A", false},
    };
    for (const auto& [steps, by_udp] : cases) {
        RequestRoad road;
        for (const char* step = steps; *step; ++step) {
            switch (*step) {
            case 'O':
            case 'o': road.on_offer(*step == 'O'); break;
            case 'A':
            case 'a': road.on_asked(*step == 'A'); break;
            case '+': road.on_request(); break;
            case '-': road.on_answer(); break;
            case 'e': road.return_to_tcp(); break;
            }
        }
        EXPECT_EQ(road.is_udp(), by_udp) << steps;
    }
}

}  // namespace
