#pragma once

/// SHA-1 of FIPS 180.
namespace sha1 {

constexpr int DIGEST_SIZE = 20;

/// Writes the 20 bytes of the digest.
void calc(const void* data, int length, unsigned char* digest);

/// Writes 40 lowercase digits and a terminator.
void toHexString(const unsigned char* digest, char* hex);

}  // namespace sha1
