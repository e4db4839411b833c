#pragma once

// The numbers of a flow's messages have 32 bits and wrap. Of two numbers the later one is that which lies less than
// half the circle ahead. Only a trader's requests and returns are also compared directly: they start at 0 each day, and
// no day gets that far.

#include <cstdint>

namespace KeloBase {

constexpr int number_after(int number, std::uint32_t messages) {
    return static_cast<int>(static_cast<std::uint32_t>(number) + messages);
}

/// Counted forwards only: a `to` before `from` is nearly the whole circle away.
constexpr std::uint32_t messages_between(int from, int to) {
    return static_cast<std::uint32_t>(to) - static_cast<std::uint32_t>(from);
}

constexpr bool is_before(int number, int other) { return static_cast<int>(messages_between(other, number)) < 0; }

}  // namespace KeloBase
