#pragma once

#include <string>

/// A date from 1980-01-01, which is day 1, to 9999-12-31, written YYYYMMDD. A date outside this range has the empty
/// text and the day number 0, and stays so whatever is added to it.
class CDate {
public:
    static bool IsLeapYear(int year);

    /// 0 for a month outside 1 to 12.
    static int GetDays(int year, int month);

    /// Checks nothing: a day beyond its month rolls over, and for a year before 1980 only month and day count.
    static unsigned long DateToLong(const char* text);

    /// The text lives until this thread's next call.
    static const char* LongToDate(unsigned long n);

    /// 0 is Sunday.
    static int GetWeekDay(const char* text);

    /// True for the eight digits of an existing date within the range.
    static bool IsValid(const char* text);

    explicit CDate(unsigned long n);
    explicit CDate(const char* text) : CDate(DateToLong(text)) {}

    int Year() const;
    int Month() const;
    int Day() const;
    int WeekDay() const { return GetWeekDay(ToString()); }
    unsigned long ToLong() const { return DateToLong(ToString()); }

    /// The text lives until the date changes.
    const char* ToString() const { return text_.c_str(); }

    CDate operator+(unsigned long n) const;
    CDate operator-(unsigned long n) const;
    CDate& operator+=(unsigned long n) { return *this = *this + n; }
    CDate& operator-=(unsigned long n) { return *this = *this - n; }

    /// Both return the changed date itself.
    CDate& operator++(int) { return *this += 1; }
    CDate& operator--(int) { return *this -= 1; }

    long operator-(const CDate& other) const { return *this - other.ToString(); }
    long operator-(const char* text) const { return static_cast<long>(ToLong() - DateToLong(text)); }
    bool operator==(const CDate& other) const = default;
    bool operator==(const char* text) const { return ToLong() == DateToLong(text); }

private:
    std::string text_;
};
