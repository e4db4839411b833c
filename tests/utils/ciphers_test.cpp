#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "base/hex.h"
#include "utils/base64.h"
#include "utils/kaes.h"
#include "utils/passwords.h"

using KeloBase::to_hex;

namespace {

constexpr char KEY[] = "0123456789abcdef";
constexpr unsigned char FIPS_BLOCK[] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                                        0x88, 0x99, 0xaa, 0xbb, 0xcc, 0xdd, 0xee, 0xff};

KAES fips_cipher(int key_size) {
    char key[32];
    std::iota(key, key + 32, '\0');
    return KAES(key_size, key);
}

unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

/// What `function` writes to a buffer that was not empty.
std::string result_of(bool (*function)(const char*, const char*, char*), const char* key, const std::string& text) {
    std::string out(1000, '?');
    EXPECT_TRUE(function(key, text.c_str(), out.data()));
    return out.c_str();
}

/// The text has no byte behind its terminator, for the sanitizer.
std::string decoded(const std::string& text) {
    const std::vector<char> exact(text.c_str(), text.c_str() + text.size() + 1);
    std::string out(100, '?');
    const auto length = static_cast<std::size_t>(base64_decode(exact.data(), bytes(out)));
    EXPECT_EQ(out[length], '\0');
    return out.substr(0, length);
}

}  // namespace

TEST(KAES, Fips197Vectors) {
    const std::pair<int, const char*> cases[] = {{16, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                                                 {24, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                                                 {32, "8ea2b7ca516745bfeafc49904b496089"}};
    for (const auto& [key_size, expected] : cases) {
        unsigned char block[16];
        fips_cipher(key_size).Cipher(FIPS_BLOCK, block);
        EXPECT_EQ(to_hex(block, 16), expected);
        fips_cipher(key_size).InvCipher(block, block);
        EXPECT_EQ(to_hex(block, 16), to_hex(FIPS_BLOCK, 16));
    }
}

TEST(KAES, AuthWritesDigitsAndLetters) {
    std::string out(17, '?');
    EXPECT_EQ(fips_cipher(16).AESAuth(FIPS_BLOCK, bytes(out)), 16);
    EXPECT_STREQ(out.c_str(), "HaCuIZ4MujX4OUbs");
}

TEST(KAES, DoesNothingWithoutAKey) {
    KAES cipher = fips_cipher(16);
    unsigned char block[17];
    EXPECT_FALSE(cipher.Reset(15, KEY));
    EXPECT_FALSE(cipher.Cipher(FIPS_BLOCK, block));
    EXPECT_FALSE(cipher.InvCipher(FIPS_BLOCK, block));
    EXPECT_EQ(cipher.AESAuth(FIPS_BLOCK, block), 0);
}

TEST(Sha1, Fips180VectorsAndPaddingBoundaries) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
        {std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
        {std::string(55, 'a'), "c1c8bbdc22796e28c0e15163d20899b65621d65a"},
        {std::string(63, 'a'), "03f09f5b158a7a8cdad920bddc29b81c18a551f5"},
        {std::string(64, 'a'), "0098ba824b5c16427bd7a1122a5a442a25ec644d"},
    };
    for (const auto& [text, digest] : cases) {
        char whole[41], joined[41];
        hash_str(text.c_str(), whole);
        EXPECT_STREQ(whole, digest);
        sha_encrypt_password(text.substr(0, text.size() / 2).c_str(), text.c_str() + text.size() / 2, joined);
        EXPECT_STREQ(joined, digest);
    }
    sha_encrypt_password("a", "b", nullptr);
}

TEST(Base64, Rfc4648Vectors) {
    std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foob", "Zm9vYg=="},
        {"fooba", "Zm9vYmE="},
        {"foobar", "Zm9vYmFy"},
        {"\x14\xfb\x9c\x03\xd9\x7e", "FPucA9l+"},
        {"\xff\xff\xfe", "///+"},
    };
    for (auto& [plain, coded] : cases) {
        char out[20];
        base64_encode(bytes(plain), static_cast<int>(plain.size()), out);
        EXPECT_EQ(out, coded);
        EXPECT_EQ(decoded(coded), plain);
        EXPECT_EQ(decoded(coded.substr(0, coded.find('='))), plain);
    }
}

TEST(Base64, SurvivesWhatIsNoBase64) {
    EXPECT_EQ(decoded("Zm9vY"), "foo");
    EXPECT_EQ(decoded("\x80\xff\xa1!"), std::string(3, '\0'));
}

TEST(Passwords, AreEncryptedBlockByBlock) {
    const std::string hex = "201ea6a8fe6276be85aa67b20015ee4936cc761535be1cd3c8b044f9b31c543f";
    EXPECT_EQ(result_of(aes_encrypt_password, KEY, "seventeen letters"), hex);
    EXPECT_EQ(result_of(aes_encrypt_auth_code, "0123456789abcdef and more", "seventeen letters"), hex);
    EXPECT_EQ(result_of(aes_decrypt_password, KEY, hex), "seventeen letters");
    EXPECT_EQ(result_of(aes_encrypt_password, KEY, ""), "");
    EXPECT_EQ(result_of(aes_decrypt_password, KEY, ""), "");

    const std::string text(200, '\xd5');
    EXPECT_EQ(result_of(aes_decrypt_password, KEY, result_of(aes_encrypt_password, KEY, text)), text.substr(0, 128));
    EXPECT_EQ(result_of(aes_decrypt_auth_code, KEY, result_of(aes_encrypt_auth_code, KEY, text)), text);
}

TEST(Passwords, MissingAndForeignDigitsCountAsZero) {
    EXPECT_EQ(result_of(aes_decrypt_password, KEY,
                        "1F\xff"
                        "a0123456789abcdef"),
              result_of(aes_decrypt_password, KEY, "100a0123456789abcdef000000000000"));
}

TEST(Passwords, TheFillerCompletesShortKeys) {
    EXPECT_EQ(result_of(aes_encrypt_password, "key", "secret"), "1cc520c515048c216b5a810bf9def0ea");
    const std::string hex = result_of(aes_encrypt_password, KEY, "secret");
    set_aes_key_filler({'d', 'e', 'f', 'g'});
    EXPECT_EQ(result_of(aes_encrypt_password, KEY, "secret"), hex);
    EXPECT_EQ(result_of(aes_encrypt_password, "0123456789abc", "secret"), hex);
    EXPECT_EQ(result_of(aes_decrypt_auth_code, "0123456789abc", hex), "secret");
    set_aes_key_filler({});
}

TEST(Passwords, Base64FormPadsAndLeavesThePadding) {
    const std::pair<std::string, const char*> cases[] = {
        {"abc", "HSWCHD4xHuotTdhjOiXBtQ=="}, {"sixteen letters.", "jOL8YcTlOZ+5a9OSv060ODdyIuBhqSTFkc2cJ+oWPtQ="}};
    for (const auto& [plain, coded] : cases) {
        std::string text = plain + std::string(16, '\0'), work(64, '?'), out(64, '?');
        encode_base64_aes(bytes(text), KEY, bytes(work), bytes(out));
        EXPECT_STREQ(out.c_str(), coded);

        out.assign(64, '?');
        decode_base64_aes(coded, KEY, bytes(work), bytes(out));
        const std::size_t padding = 16 - plain.size() % 16;
        EXPECT_EQ(out.substr(0, out.find('?')), plain + std::string(padding, static_cast<char>(padding)));
    }
}
