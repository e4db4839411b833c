#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace KeloBase {

/// One local IPv4 address. An interface with several addresses appears once for each.
struct Interface {
    std::string name;
    std::string address;  ///< dotted; empty when the system names none
    bool up = false;
    bool loopback = false;

    bool operator==(const Interface&) const = default;
};

/// All of them, however many more than `expected`, in the system's order; none when the system cannot be asked.
std::vector<Interface> list_interfaces(std::size_t expected = 32);

/// The interface that holds `local_ip`, without an alias's label; empty when there is none.
std::string get_interface_name(const std::string& local_ip);

/// The hardware address, as "02-FC-00-00-00-01", of the interface that is up and holds `local_ip`; empty when there is
/// none. With `print_unusable` the console is told of every interface that is passed over on the way.
std::string get_mac_address(const std::string& local_ip, bool print_unusable = false);

}  // namespace KeloBase
