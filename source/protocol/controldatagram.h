#pragma once

#include <cstdint>

#include "protocol/vazupackage.h"

namespace KeloBase {

/// What a UDP subscriber tells a publisher; it is known by its size. The header's sequence number is the count of
/// packages that the subscriber holds. All zero, its header alone is a heartbeat.
struct [[gnu::packed]] ControlDatagram {
    static constexpr std::uint16_t BODY_SIZE = 5;
    static constexpr std::uint8_t SUBSCRIBE = 0xFF;
    static constexpr std::uint8_t ACK = 0xFE;

    VazuPackage::Header header;
    std::uint8_t kind;
    std::uint32_t subscriber;
};

static_assert(sizeof(ControlDatagram) == sizeof(VazuPackage::Header) + ControlDatagram::BODY_SIZE);

/// How many packages apart two positions in a flow still count as near: a subscriber asks again at once across such a
/// gap, and a publisher serves both from one reader.
constexpr int UDP_WINDOW = 2999;

}  // namespace KeloBase
