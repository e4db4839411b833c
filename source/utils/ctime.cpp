#include "utils/ctime.h"

#include <charconv>
#include <cstdio>
#include <cstring>

namespace {

/// The two digits at `text`; INVALID for other characters.
unsigned long two_digits(const char* text) {
    unsigned long value = 0;
    return std::from_chars(text, text + 2, value).ptr == text + 2 ? value : CTime::INVALID;
}

}  // namespace

unsigned long CTime::TimeToLong(const char* text) {
    if (!text) return INVALID;
    if (text[0] == '\0') return 0;
    if (std::strlen(text) != 8 || text[2] != ':' || text[5] != ':') return INVALID;
    const unsigned long hour = two_digits(text), minute = two_digits(text + 3), second = two_digits(text + 6);
    if (hour > 23 || minute > 59 || second > 61) return INVALID;
    return hour * 3600 + minute * 60 + second;
}

const char* CTime::LongToTime(unsigned long seconds) {
    if (seconds >= SECONDS_PER_DAY) return nullptr;
    thread_local char text[9];
    std::snprintf(text, sizeof text, "%02lu:%02lu:%02lu", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return text;
}

CTime CTime::operator+(unsigned long n) {
    seconds_ = (seconds_ % SECONDS_PER_DAY + n % SECONDS_PER_DAY) % SECONDS_PER_DAY;
    return *this;
}
