#pragma once

#include <array>
#include <cstddef>

/// The AES block cipher of FIPS-197. Blocks have 16 bytes; `in` and `out` may be the same.
class KAES {
public:
    static constexpr std::size_t BLOCK_SIZE = 16;

    KAES() = default;
    KAES(int key_size, const char* key) { Reset(key_size, key); }
    virtual ~KAES() = default;

    /// Takes the `key_size` bytes at `key`. A size other than 16, 24 or 32 gives false and leaves no key.
    bool Reset(int key_size, const char* key);

    /// Without a key both give false and write nothing.
    bool Cipher(const unsigned char* in, unsigned char* out) const;
    bool InvCipher(const unsigned char* in, unsigned char* out) const;

    /// Encrypts `in` and writes each byte as one of 62 digits and letters, then a terminator: `out` holds 17 bytes.
    /// Returns the number of characters: 16, or 0 without a key.
    int AESAuth(const unsigned char* in, unsigned char* out) const;

private:
    static constexpr std::size_t MAX_ROUNDS = 14;

    bool SetNbNkNr(int key_size);
    void KeyExpansion(const char* key);
    void AddRoundKey(std::array<unsigned char, BLOCK_SIZE>& state, std::size_t round) const;

    std::size_t key_words_ = 0;
    std::size_t rounds_ = 0;  ///< 0 without a key
    std::array<unsigned char, (MAX_ROUNDS + 1) * BLOCK_SIZE> schedule_{};
};
