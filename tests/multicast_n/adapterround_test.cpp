#include "multicast_n/adapterround.h"

#include <gtest/gtest.h>

namespace KeloBase {
namespace {

using Texts = std::vector<std::string>;

TEST(AdapterRound, GoesRoundInTheOrderOfTheTextsFromTheSecond) {
    const struct {
        Texts adapters, named, chosen;
    } cases[] = {
        {{"192.168.1.10", "127.0.0.1"}, {"", "", ""}, {"192.168.1.10", "127.0.0.1", "192.168.1.10"}},
        {{"9.0.0.1", "127.0.0.1", "", "10.1.1.5", "127.0.0.1"}, {"", "", ""}, {"127.0.0.1", "9.0.0.1", "10.1.1.5"}},
        {{"10.1.1.5"}, {"", "10.1.1.6"}, {"10.1.1.5", "10.1.1.5"}},
        {{"1.1.1.1", "2.2.2.2", "3.3.3.3"}, {"3.3.3.3", "3.3.3.3", "4.4.4.4"}, {"3.3.3.3", "3.3.3.3", "1.1.1.1"}},
    };
    for (const auto& each : cases) {
        AdapterRound round(each.adapters);
        Texts chosen;
        for (const std::string& interface : each.named) chosen.push_back(round.choose(interface));
        EXPECT_EQ(chosen, each.chosen);
    }
    EXPECT_EQ(AdapterRound({""}).choose(""), nullptr);
}

}  // namespace
}  // namespace KeloBase
