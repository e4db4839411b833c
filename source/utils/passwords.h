#pragma once

#include <array>

// Passwords and authorisation codes in the forms in which other programs store them: SHA-1 without salt, AES-128 in ECB
// mode. Any thread. The results of type bool are always true.

/// The SHA-1 digest of `text` as 40 lowercase digits and a terminator.
bool hash_str(const char* text, char* out);

/// `hash_str` of `first` followed by `second`. Does nothing when `out` is null.
void sha_encrypt_password(const char* first, const char* second, char* out);

/// The key of the next four functions is their `key_text` followed by `filler`, cut to 16 bytes.
/// Until it is set, the filler is all zeros.
void set_aes_key_filler(const std::array<char, 16>& filler);

/// Write 32 lowercase digits for every 16 characters begun, then a terminator. A password is cut to 128 characters.
bool aes_encrypt_password(const char* key_text, const char* password, char* out);
bool aes_encrypt_auth_code(const char* key_text, const char* code, char* out);

/// Write 16 bytes for every 32 digits begun, then a terminator. A missing digit, or any other character, counts as 0.
bool aes_decrypt_password(const char* key_text, const char* hex, char* out);
bool aes_decrypt_auth_code(const char* key_text, const char* hex, char* out);

/// Pads the terminated `text` in place (PKCS#7, up to 16 bytes from its terminator on), encrypts it into `work` with
/// the 16 bytes at `key`, and writes `work` to `out` in base64.
bool encode_base64_aes(unsigned char* text, const char* key, unsigned char* work, unsigned char* out);

/// The way back: `work` takes what `base64_decode` writes, `out` its whole blocks decrypted. The padding stays, and
/// `out` gets no terminator.
bool decode_base64_aes(const char* text, const char* key, unsigned char* work, unsigned char* out);
