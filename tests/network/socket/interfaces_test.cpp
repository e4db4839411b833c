#include "network/socket/interfaces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

namespace KeloBase {
namespace {

TEST(Interfaces, AllAreFoundWhateverTheFirstBufferHolds) {
    const std::vector<Interface> all = list_interfaces(4096);
    EXPECT_EQ(std::ranges::count(all, Interface{"lo", "127.0.0.1", true, true}), 1);
    for (std::size_t expected = 0; expected <= all.size(); ++expected) EXPECT_EQ(list_interfaces(expected), all);
}

TEST(Interfaces, TheMacAddressIsTheOneThatTheSystemShows) {
    EXPECT_EQ(get_mac_address("127.0.0.1"), "00-00-00-00-00-00");
    EXPECT_EQ(get_mac_address("127.0.0.2"), "");
    EXPECT_EQ(get_mac_address(""), "");

    const std::vector<Interface> all = list_interfaces();
    for (const Interface& interface : all) {
        std::string shown;
        std::ifstream("/sys/class/net/" + interface.name + "/address") >> shown;
        const bool unique = std::ranges::count(all, interface.address, &Interface::address) == 1;
        if (!interface.up || !unique || shown.size() != 17) continue;
        for (char& c : shown) c = c == ':' ? '-' : static_cast<char>(std::toupper(c));
        EXPECT_EQ(get_mac_address(interface.address), shown);
    }
}

TEST(Interfaces, AnAddressTellsItsInterface) {
    EXPECT_EQ(get_interface_name("127.0.0.1"), "lo");
    EXPECT_EQ(get_interface_name("127.0.0.2"), "");
}

TEST(Interfaces, ThoseThatArePassedOverArePrintedOnlyOnRequest) {
    for (bool print : {false, true}) {
        testing::internal::CaptureStderr();
        get_mac_address("127.0.0.2", print);
        const std::string lines = testing::internal::GetCapturedStderr();
        EXPECT_EQ(std::ranges::count(lines, '\n'), print ? std::ssize(list_interfaces()) : 0);
        EXPECT_EQ(lines.find("lo: ") != std::string::npos, print);
    }
}

}  // namespace
}  // namespace KeloBase
