#include "utils/kaes.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

using Byte = unsigned char;
using Word = std::array<Byte, 4>;
using State = std::array<Byte, KAES::BLOCK_SIZE>;  // column after column
using Box = std::array<Byte, 256>;

/// The product in GF(2^8).
constexpr Byte gfmult(Byte value, Byte factor) {
    Byte product = 0;
    for (; factor != 0; factor >>= 1) {
        if (factor & 1) product ^= value;
        value = static_cast<Byte>((value << 1) ^ (value >> 7) * 0x1b);
    }
    return product;
}

/// The inverse in GF(2^8), then the affine map. The powers of 3 are all elements but 0, and 0xf6 is the inverse of 3.
constexpr Box SBOX = [] {
    Box box{0x63};
    Byte value = 1, inverse = 1;
    do {
        box[value] = 0x63;
        for (int bits = 0; bits <= 4; ++bits) box[value] ^= std::rotl(inverse, bits);
        value = gfmult(value, 3);
        inverse = gfmult(inverse, 0xf6);
    } while (value != 1);
    return box;
}();

constexpr Box INVERSE_SBOX = [] {
    Box box{};
    for (std::size_t value = 0; value < box.size(); ++value) box[SBOX[value]] = static_cast<Byte>(value);
    return box;
}();

template <std::size_t N>
void substitute(std::array<Byte, N>& bytes, const Box& box) {
    for (Byte& byte : bytes) byte = box[byte];
}

/// Turns row r to the left by r * `step` places.
void shift_rows(State& state, std::size_t step) {
    const State old = state;
    for (std::size_t i = 0; i < state.size(); ++i) state[i] = old[(i + 4 * step * (i % 4)) % state.size()];
}

/// Multiplies each column by the circulant matrix whose first row is `factors`.
void mix_columns(State& state, const Word& factors) {
    const State old = state;
    for (std::size_t i = 0; i < state.size(); ++i) {
        state[i] = 0;
        for (std::size_t k = 0; k < 4; ++k) state[i] ^= gfmult(old[i / 4 * 4 + (i + k) % 4], factors[k]);
    }
}

void SubWord(Word& word) { substitute(word, SBOX); }
void RotWord(Word& word) { word = {word[1], word[2], word[3], word[0]}; }
void SubBytes(State& state) { substitute(state, SBOX); }
void ShiftRows(State& state) { shift_rows(state, 1); }
void MixColumns(State& state) { mix_columns(state, {0x02, 0x03, 0x01, 0x01}); }
void InvSubBytes(State& state) { substitute(state, INVERSE_SBOX); }
void InvShiftRows(State& state) { shift_rows(state, 3); }
void InvMixColumns(State& state) { mix_columns(state, {0x0e, 0x0b, 0x0d, 0x09}); }

}  // namespace

bool KAES::Reset(int key_size, const char* key) {
    if (!SetNbNkNr(key_size)) return false;
    KeyExpansion(key);
    return true;
}

bool KAES::Cipher(const unsigned char* in, unsigned char* out) const {
    if (rounds_ == 0) return false;
    State state;
    std::memcpy(state.data(), in, BLOCK_SIZE);
    AddRoundKey(state, 0);
    for (std::size_t round = 1; round <= rounds_; ++round) {
        SubBytes(state);
        ShiftRows(state);
        if (round < rounds_) MixColumns(state);
        AddRoundKey(state, round);
    }
    std::memcpy(out, state.data(), BLOCK_SIZE);
    return true;
}

bool KAES::InvCipher(const unsigned char* in, unsigned char* out) const {
    if (rounds_ == 0) return false;
    State state;
    std::memcpy(state.data(), in, BLOCK_SIZE);
    for (std::size_t round = rounds_; round >= 1; --round) {
        AddRoundKey(state, round);
        if (round < rounds_) InvMixColumns(state);
        InvShiftRows(state);
        InvSubBytes(state);
    }
    AddRoundKey(state, 0);
    std::memcpy(out, state.data(), BLOCK_SIZE);
    return true;
}

int KAES::AESAuth(const unsigned char* in, unsigned char* out) const {
    static constexpr Byte CHARACTERS[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const int length = Cipher(in, out) ? int{BLOCK_SIZE} : 0;
    for (int i = 0; i < length; ++i) out[i] = CHARACTERS[out[i] % 62];
    out[length] = 0;
    return length;
}

bool KAES::SetNbNkNr(int key_size) {
    const bool supported = key_size == 16 || key_size == 24 || key_size == 32;
    key_words_ = supported ? static_cast<std::size_t>(key_size) / 4 : 0;
    rounds_ = supported ? key_words_ + 6 : 0;
    return supported;
}

void KAES::KeyExpansion(const char* key) {
    std::memcpy(schedule_.data(), key, 4 * key_words_);
    Byte round_constant = 1;
    for (std::size_t i = key_words_; i < 4 * (rounds_ + 1); ++i) {
        Word word;
        std::copy_n(&schedule_[4 * (i - 1)], 4, word.begin());
        if (i % key_words_ == 0) {
            RotWord(word);
            SubWord(word);
            word[0] ^= round_constant;
            round_constant = gfmult(round_constant, 2);
        } else if (key_words_ == 8 && i % key_words_ == 4) {
            SubWord(word);
        }
        for (std::size_t k = 0; k < 4; ++k) schedule_[4 * i + k] = schedule_[4 * (i - key_words_) + k] ^ word[k];
    }
}

void KAES::AddRoundKey(State& state, std::size_t round) const {
    for (std::size_t i = 0; i < BLOCK_SIZE; ++i) state[i] ^= schedule_[round * BLOCK_SIZE + i];
}
