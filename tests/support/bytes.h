#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// The bytes that pairs of hexadecimal digits stand for; blanks between pairs are for the eye.
inline std::string from_hex(std::string_view digits) {
    std::string bytes;
    for (std::size_t at = 0; (at = digits.find_first_not_of(' ', at)) != digits.npos; at += 2) {
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(at, 2)), nullptr, 16));
    }
    return bytes;
}

inline std::string bytes_at(const void* start, std::size_t size) { return {static_cast<const char*>(start), size}; }
