#include "trader/requestroad.h"

#include <gtest/gtest.h>

namespace {

using namespace KeloBase;

TEST(RequestRoad, LeadsToUdpOnlyWhenNothingCanBeOvertakenThere) {
    // The front asks for requests: in capitals while the user is logged in. By TCP a request and an answer. The end of
    // a login or channel.
    const std::pair<const char*, bool> cases[] = {
        {"", false}, {"A", true},  {"+A", false}, {"+A-", false}, {"+A-A", true},  {"++-A", false}, {"A+A", true},
        {"a", true}, {"+a", true}, {"a+A", true}, {"Ae", false},  {"Ae+A", false}, {"Ae+-A", true}, {"ae", false},
    };
    for (const auto& [steps, by_udp] : cases) {
        RequestRoad road;
        for (const char* step = steps; *step; ++step) {
            switch (*step) {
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
