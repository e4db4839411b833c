#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string_view>

namespace KeloBase {

/// The text in at most `bound` bytes, which need not hold a terminator. Null is the empty text.
inline std::string_view bounded_text(const char* text, std::size_t bound) {
    return text ? std::string_view(text, strnlen(text, bound)) : std::string_view();
}

/// The text of a record's member: at most N - 1 bytes.
template <std::size_t N>
std::string_view text_of(const char (&member)[N]) {
    return bounded_text(member, N - 1);
}

/// Stores at most N - 1 bytes of `text` and fills the rest of the member with zeros.
template <std::size_t N>
void set_text(char (&member)[N], std::string_view text) {
    const std::size_t length = text.copy(member, N - 1);
    std::fill(member + length, member + N, '\0');
}

}  // namespace KeloBase
