#include "utils/sha1.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

#include "base/hex.h"

namespace sha1 {

namespace {

constexpr std::size_t BLOCK_SIZE = 64;

using State = std::array<std::uint32_t, 5>;

void add_block(State& state, const unsigned char* block) {
    std::uint32_t w[80] = {};
    for (std::size_t i = 0; i < BLOCK_SIZE; ++i) w[i / 4] = w[i / 4] << 8 | block[i];
    for (int t = 16; t < 80; ++t) w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);

    State v = state;
    for (int t = 0; t < 80; ++t) {
        const auto [a, b, c, d, e] = v;
        const std::uint32_t mixed = t < 20   ? ((b & c) | (~b & d)) + 0x5a827999
                                    : t < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                                    : t < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc
                                             : (b ^ c ^ d) + 0xca62c1d6;
        v = {std::rotl(a, 5) + mixed + e + w[t], a, std::rotl(b, 30), c, d};
    }
    for (std::size_t i = 0; i < state.size(); ++i) state[i] += v[i];
}

}  // namespace

void calc(const void* data, int length, unsigned char* digest) {
    State state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
    const auto* bytes = static_cast<const unsigned char*>(data);
    auto rest = static_cast<std::size_t>(std::max(length, 0));
    const std::uint64_t bits = std::uint64_t{rest} * 8;
    for (; rest >= BLOCK_SIZE; rest -= BLOCK_SIZE, bytes += BLOCK_SIZE) add_block(state, bytes);

    // The rest, a one bit, zeros and the length fill one block or two.
    unsigned char tail[2 * BLOCK_SIZE] = {};
    std::copy_n(bytes, rest, tail);
    tail[rest] = 0x80;
    const std::size_t end = rest + sizeof bits < BLOCK_SIZE ? BLOCK_SIZE : 2 * BLOCK_SIZE;
    for (std::size_t i = 0; i < sizeof bits; ++i) tail[end - 1 - i] = static_cast<unsigned char>(bits >> (8 * i));
    for (std::size_t at = 0; at < end; at += BLOCK_SIZE) add_block(state, tail + at);

    for (std::size_t i = 0; i < DIGEST_SIZE; ++i)
        digest[i] = static_cast<unsigned char>(state[i / 4] >> (24 - i % 4 * 8));
}

void toHexString(const unsigned char* digest, char* hex) {
    std::strcpy(hex, KeloBase::to_hex(digest, DIGEST_SIZE).c_str());
}

}  // namespace sha1
