#include "utils/base64.h"

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::uint32_t value_of(char character) {
    const std::size_t value = ALPHABET.find(character);
    return value != ALPHABET.npos ? static_cast<std::uint32_t>(value) : 0;
}

}  // namespace

void base64_encode(const unsigned char* data, int length, char* out) {
    for (; length > 0; length -= 3) {
        const int bytes = std::min(length, 3);
        std::uint32_t bits = 0;
        for (int i = 0; i < 3; ++i) bits = bits << 8 | (i < bytes ? *data++ : 0u);
        for (int i = 0; i < 4; ++i) *out++ = i <= bytes ? ALPHABET[bits >> (18 - 6 * i) & 63] : '=';
    }
    *out = '\0';
}

int base64_decode(const char* text, unsigned char* out) {
    const std::string_view all = text;
    int count = 0;
    for (std::size_t at = 0; at < all.size(); at += 4) {
        std::string_view group = all.substr(at, 4);
        group = group.substr(0, group.find('='));
        std::uint32_t bits = 0;
        for (std::size_t i = 0; i < group.size(); ++i) bits |= value_of(group[i]) << (18 - 6 * i);
        for (std::size_t i = 1; i < group.size(); ++i) out[count++] = static_cast<unsigned char>(bits >> (24 - 8 * i));
    }
    out[count] = 0;
    return count;
}
