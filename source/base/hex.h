#pragma once

#include <cstddef>
#include <string>

namespace KeloBase {

/// Two lowercase digits a byte, the high one first.
inline std::string to_hex(const void* data, std::size_t size) {
    static constexpr char DIGITS[] = "0123456789abcdef";
    std::string hex;
    for (std::size_t i = 0; i < size; ++i) {
        const unsigned char byte = static_cast<const unsigned char*>(data)[i];
        hex += DIGITS[byte >> 4];
        hex += DIGITS[byte & 15];
    }
    return hex;
}

}  // namespace KeloBase
