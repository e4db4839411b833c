#include "network/socket/interfaces.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "base/descriptor.h"
#include "base/nocancel.h"
#include "base/text.h"

namespace KeloBase {
namespace {

// The system answers questions about interfaces on any socket.
class Inquiry {
public:
    Inquiry() : fd_(own_descriptor(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0))) {}
    ~Inquiry() { close_descriptor(fd_); }
    Inquiry(const Inquiry&) = delete;
    Inquiry& operator=(const Inquiry&) = delete;

    bool ask(unsigned long question, void* answer) const { return fd_ != 0 && ioctl(fd_, question, answer) == 0; }

private:
    int fd_;
};

// The system cuts the list to the buffer without a word, so only a buffer with room left holds all of it.
std::vector<ifreq> read_entries(const Inquiry& inquiry, std::size_t room) {
    for (;; room *= 2) {
        std::vector<ifreq> entries(room);
        ifconf list{};
        list.ifc_len = static_cast<int>(room * sizeof(ifreq));
        list.ifc_req = entries.data();
        if (!inquiry.ask(SIOCGIFCONF, &list)) return {};
        entries.resize(static_cast<std::size_t>(list.ifc_len) / sizeof(ifreq));
        if (entries.size() < room) return entries;
    }
}

std::string address_of(const ifreq& entry) {
    sockaddr_in address;
    std::memcpy(&address, &entry.ifr_addr, sizeof address);
    char text[INET_ADDRSTRLEN];
    return address.sin_family == AF_INET ? inet_ntop(AF_INET, &address.sin_addr, text, sizeof text) : "";
}

std::string hardware_address_of(const std::string& name) {
    ifreq entry{};
    set_text(entry.ifr_name, name);
    if (!Inquiry().ask(SIOCGIFHWADDR, &entry)) return {};
    const auto* bytes = reinterpret_cast<const unsigned char*>(entry.ifr_hwaddr.sa_data);
    char text[18];
    std::snprintf(text, sizeof text, "%02X-%02X-%02X-%02X-%02X-%02X", bytes[0], bytes[1], bytes[2], bytes[3], bytes[4],
                  bytes[5]);
    return text;
}

}  // namespace

std::vector<Interface> list_interfaces(std::size_t expected) {
    const Inquiry inquiry;
    std::vector<Interface> interfaces;
    for (ifreq& entry : read_entries(inquiry, std::max<std::size_t>(expected, 1))) {
        Interface& interface = interfaces.emplace_back();
        interface.name = text_of(entry.ifr_name);
        interface.address = address_of(entry);
        if (!inquiry.ask(SIOCGIFFLAGS, &entry)) continue;
        interface.up = entry.ifr_flags & IFF_UP;
        interface.loopback = entry.ifr_flags & IFF_LOOPBACK;
    }
    return interfaces;
}

std::string get_interface_name(const std::string& local_ip) {
    const std::vector<Interface> all = list_interfaces();
    const auto holder = std::ranges::find(all, local_ip, &Interface::address);
    return holder == all.end() ? "" : holder->name.substr(0, holder->name.find(':'));
}

std::string get_mac_address(const std::string& local_ip, bool print_unusable) {
    const NoCancel no_cancel;
    std::vector<Interface> interfaces = list_interfaces();
    std::reverse(interfaces.begin(), interfaces.end());
    for (const Interface& interface : interfaces) {
        if (interface.address.empty()) {
            if (print_unusable) std::printf("the interface status is DOWN");
        } else if (interface.address != local_ip) {
            if (print_unusable) std::perror(interface.name.c_str());
        } else if (interface.up) {
            return hardware_address_of(interface.name);
        }
    }
    return {};
}

}  // namespace KeloBase
