#pragma once

/// Base64 of RFC 4648. Writes 4 characters for every 3 bytes begun, then a terminator.
void base64_encode(const unsigned char* data, int length, char* out);

/// Writes at most 3 bytes for every 4 characters, then a zero, and returns the number of bytes. The last group may lack
/// its padding. Characters outside the alphabet are not detected: they count as 'A'.
int base64_decode(const char* text, unsigned char* out);
