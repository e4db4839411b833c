#include "utils/passwords.h"

#include <cstring>
#include <mutex>
#include <string>

#include "base/hex.h"
#include "base/text.h"
#include "utils/base64.h"
#include "utils/kaes.h"
#include "utils/sha1.h"

namespace {

constexpr int KEY_SIZE = 16;
constexpr std::size_t BLOCK_SIZE = KAES::BLOCK_SIZE;
constexpr std::size_t MAX_PASSWORD_LENGTH = 128;

std::mutex filler_mutex;
std::array<char, KEY_SIZE> key_filler{};

KAES cipher_for(const char* key_text) {
    std::string key(KeloBase::bounded_text(key_text, KEY_SIZE));
    const std::lock_guard lock(filler_mutex);
    key.append(key_filler.data(), key_filler.size());
    return KAES(KEY_SIZE, key.data());
}

void encrypt(const KAES& cipher, std::string_view text, char* out) {
    std::string hex;
    for (std::size_t at = 0; at < text.size(); at += BLOCK_SIZE) {
        unsigned char block[BLOCK_SIZE] = {};
        text.copy(reinterpret_cast<char*>(block), BLOCK_SIZE, at);
        cipher.Cipher(block, block);
        hex += KeloBase::to_hex(block, BLOCK_SIZE);
    }
    std::strcpy(out, hex.c_str());
}

int digit_value(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    return digit >= 'a' && digit <= 'f' ? digit - 'a' + 10 : 0;
}

void decrypt(const KAES& cipher, std::string_view hex, char* out) {
    for (std::size_t at = 0; at < hex.size(); at += 2 * BLOCK_SIZE, out += BLOCK_SIZE) {
        char digits[2 * BLOCK_SIZE] = {};
        hex.copy(digits, sizeof digits, at);
        unsigned char block[BLOCK_SIZE];
        for (std::size_t i = 0; i < BLOCK_SIZE; ++i) {
            block[i] = static_cast<unsigned char>(digit_value(digits[2 * i]) * 16 + digit_value(digits[2 * i + 1]));
        }
        cipher.InvCipher(block, reinterpret_cast<unsigned char*>(out));
    }
    *out = '\0';
}

}  // namespace

bool hash_str(const char* text, char* out) {
    unsigned char digest[sha1::DIGEST_SIZE];
    sha1::calc(text, static_cast<int>(std::strlen(text)), digest);
    sha1::toHexString(digest, out);
    return true;
}

void sha_encrypt_password(const char* first, const char* second, char* out) {
    if (out) hash_str(std::string(first).append(second).c_str(), out);
}

void set_aes_key_filler(const std::array<char, 16>& filler) {
    const std::lock_guard lock(filler_mutex);
    key_filler = filler;
}

bool aes_encrypt_password(const char* key_text, const char* password, char* out) {
    encrypt(cipher_for(key_text), KeloBase::bounded_text(password, MAX_PASSWORD_LENGTH), out);
    return true;
}

bool aes_encrypt_auth_code(const char* key_text, const char* code, char* out) {
    encrypt(cipher_for(key_text), code, out);
    return true;
}

bool aes_decrypt_password(const char* key_text, const char* hex, char* out) {
    decrypt(cipher_for(key_text), hex, out);
    return true;
}

bool aes_decrypt_auth_code(const char* key_text, const char* hex, char* out) {
    return aes_decrypt_password(key_text, hex, out);
}

bool encode_base64_aes(unsigned char* text, const char* key, unsigned char* work, unsigned char* out) {
    const std::size_t length = std::strlen(reinterpret_cast<const char*>(text));
    const std::size_t padding = BLOCK_SIZE - length % BLOCK_SIZE;
    std::memset(text + length, static_cast<int>(padding), padding);

    const KAES cipher(KEY_SIZE, key);
    for (std::size_t at = 0; at < length + padding; at += BLOCK_SIZE) cipher.Cipher(text + at, work + at);
    base64_encode(work, static_cast<int>(length + padding), reinterpret_cast<char*>(out));
    return true;
}

bool decode_base64_aes(const char* text, const char* key, unsigned char* work, unsigned char* out) {
    const auto length = static_cast<std::size_t>(base64_decode(text, work));
    const KAES cipher(KEY_SIZE, key);
    for (std::size_t at = 0; at + BLOCK_SIZE <= length; at += BLOCK_SIZE) cipher.InvCipher(work + at, out + at);
    return true;
}
