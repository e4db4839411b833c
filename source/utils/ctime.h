#pragma once

/// A time of day in seconds since midnight, written HH:MM:SS.
class CTime {
public:
    static constexpr unsigned long INVALID = 0xFFFFFFFF;
    static constexpr unsigned long SECONDS_PER_DAY = 86400;

    /// 0 for the empty text, INVALID for anything else that is no time. The seconds may be 60 and 61.
    static unsigned long TimeToLong(const char* text);

    /// Null from 24:00:00 on. The text lives until this thread's next call.
    static const char* LongToTime(unsigned long seconds);

    static bool IsValid(const char* text) { return TimeToLong(text) != INVALID; }

    explicit CTime(unsigned long seconds) : seconds_(seconds) {}
    explicit CTime(const char* text) : seconds_(TimeToLong(text)) {}

    bool IsValid() const { return seconds_ != INVALID; }
    unsigned long ToLong() const { return seconds_; }
    int Hour() const { return static_cast<int>(seconds_ / 3600); }
    int Minute() const { return static_cast<int>(seconds_ % 3600 / 60); }
    int Second() const { return static_cast<int>(seconds_ % 60); }
    const char* ToString() const { return LongToTime(seconds_); }

    /// Both change this time itself, wrapping over midnight, and return a copy.
    CTime operator+(unsigned long n);
    CTime operator-(unsigned long n) { return *this + (SECONDS_PER_DAY - n % SECONDS_PER_DAY); }

    long operator-(const CTime& other) const { return static_cast<long>(seconds_ - other.seconds_); }
    bool operator==(const CTime& other) const = default;
    bool operator==(const char* text) const { return seconds_ == TimeToLong(text); }

private:
    unsigned long seconds_;
};
