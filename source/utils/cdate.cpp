#include "utils/cdate.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "base/text.h"

namespace {

namespace chrono = std::chrono;

constexpr int FIRST_YEAR = 1980;
constexpr chrono::sys_days DAY_ZERO = chrono::year{FIRST_YEAR - 1} / 12 / 31;
constexpr unsigned long LAST_DAY = (chrono::sys_days{chrono::year{9999} / 12 / 31} - DAY_ZERO).count();

/// The number in `length` characters from `start` on, as far as the text has them.
int number_at(const char* text, std::size_t start, std::size_t length) {
    const std::string_view head = KeloBase::bounded_text(text, start + length);
    if (head.size() <= start) return 0;
    return static_cast<int>(std::strtol(std::string(head.substr(start)).c_str(), nullptr, 10));
}

int year_of(const char* text) { return number_at(text, 0, 4); }
int month_of(const char* text) { return number_at(text, 4, 2); }
int day_of(const char* text) { return number_at(text, 6, 2); }

}  // namespace

bool CDate::IsLeapYear(int year) { return year % 400 == 0 || (year % 4 == 0 && year % 100 != 0); }

int CDate::GetDays(int year, int month) {
    static constexpr int DAYS[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12) return 0;
    return DAYS[month - 1] + (month == 2 && IsLeapYear(year));
}

unsigned long CDate::DateToLong(const char* text) {
    const int year = year_of(text);
    const chrono::sys_days new_year = chrono::year{std::max(year, FIRST_YEAR)} / 1 / 1;
    long n = (new_year - DAY_ZERO).count() - 1 + day_of(text);
    for (int month = month_of(text) - 1; month >= 1; --month) n += GetDays(year, month);
    return static_cast<unsigned long>(n);
}

const char* CDate::LongToDate(unsigned long n) {
    thread_local char text[9];
    KeloBase::set_text(text, CDate(n).text_);
    return text;
}

int CDate::GetWeekDay(const char* text) { return static_cast<int>((DateToLong(text) + 1) % 7); }

bool CDate::IsValid(const char* text) {
    const CDate date(text);
    return !date.text_.empty() && date.text_ == text;
}

CDate::CDate(unsigned long n) {
    if (n < 1 || n > LAST_DAY) return;
    const chrono::year_month_day date = DAY_ZERO + chrono::days{static_cast<long>(n)};
    const auto year = static_cast<unsigned>(int{date.year()});
    text_ = std::to_string(year * 10000 + unsigned{date.month()} * 100 + unsigned{date.day()});
}

int CDate::Year() const { return year_of(ToString()); }

int CDate::Month() const { return month_of(ToString()); }

int CDate::Day() const { return day_of(ToString()); }

CDate CDate::operator+(unsigned long n) const { return CDate(text_.empty() || n > LAST_DAY ? 0 : ToLong() + n); }

CDate CDate::operator-(unsigned long n) const { return CDate(ToLong() - std::min(n, ToLong())); }
