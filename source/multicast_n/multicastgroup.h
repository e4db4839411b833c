#pragma once

#include <string>

#include "base/clock.h"

namespace KeloBase {

/// A receiver takes every datagram of this length for a heartbeat.
constexpr int MULTICAST_HEARTBEAT_LENGTH = 2;
constexpr char MULTICAST_HEARTBEAT_DATA[MULTICAST_HEARTBEAT_LENGTH] = {0x7E, 0x5E};

/// Every handler looks after its channel once a second.
constexpr int MULTICAST_TIMER_ID = 10000;
constexpr Micros MULTICAST_TIMER_PERIOD = SECOND;

/// Where a group is, as registered with a handler. A null text is an empty one.
struct MulticastGroup {
    MulticastGroup() = default;
    MulticastGroup(const char* host_text, int port_number, const char* source_text, const char* interface_text)
        : host(or_empty(host_text)),
          port(port_number),
          source(or_empty(source_text)),
          interface(or_empty(interface_text)) {}

    std::string host;
    int port = 0;
    std::string source;
    std::string interface;

private:
    static const char* or_empty(const char* text) { return text ? text : ""; }
};

}  // namespace KeloBase
