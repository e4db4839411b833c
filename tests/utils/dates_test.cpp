#include <gtest/gtest.h>

#include <chrono>
#include <climits>
#include <memory>
#include <thread>

#include "utils/cdate.h"
#include "utils/ctime.h"
#include "utils/times.h"

namespace chrono = std::chrono;

TEST(CDate, AgreesWithTheStandardCalendarOverItsWholeRange) {
    unsigned long n = 0;
    for (int year = 1980; year <= 9999; ++year) {
        for (int month = 1; month <= 12; ++month) {
            const chrono::year_month_day last = chrono::year{year} / month / chrono::last;
            const auto days = static_cast<int>(unsigned{last.day()});
            ASSERT_EQ(CDate::GetDays(year, month), days);
            for (int day = 1; day <= days; ++day) {
                const std::string text = std::to_string(year * 10000 + month * 100 + day);
                ASSERT_EQ(CDate::DateToLong(text.c_str()), ++n);
                ASSERT_EQ(CDate::LongToDate(n), text);
            }
            const CDate date(n);
            ASSERT_EQ(date.WeekDay(), static_cast<int>(chrono::weekday(last).c_encoding()));
            ASSERT_EQ(std::tuple(date.Year(), date.Month(), date.Day()), std::tuple(year, month, days));
        }
    }
    for (const unsigned long outside : {0ul, n + 1, ULONG_MAX}) EXPECT_STREQ(CDate::LongToDate(outside), "");
}

TEST(CDate, RollsOverButCallsOnlyExistingDatesValid) {
    const struct {
        std::string text;
        const char* date;
        bool valid;
    } cases[] = {
        {"20240229", "20240229", true},
        {"20230229", "20230301", false},
        {"20240230", "20240301", false},
        {"20241301", "20250101", false},
        {"20240300", "20240229", false},
        {"202402291", "20240229", false},
        {"19790105", "19800105", false},
        {"99991232", "", false},
        {"198001-1", "", false},
        {"2024031", "20240301", false},
        {"202", "", false},
        {"", "", false},
    };
    for (const auto& [text, date, valid] : cases) {
        const auto exact = std::make_unique<char[]>(text.size() + 1);  // for the sanitizer
        text.copy(exact.get(), text.size());
        EXPECT_STREQ(CDate(exact.get()).ToString(), date) << text;
        EXPECT_EQ(CDate::IsValid(exact.get()), valid) << text;
    }
}

TEST(CDate, CountsDays) {
    CDate date("20240228");
    EXPECT_STREQ((date + 2).ToString(), "20240301");
    EXPECT_STREQ((date - 59).ToString(), "20231231");
    EXPECT_EQ(date - "20240301", -2);
    EXPECT_EQ(CDate("20240301") - date, 2);
    EXPECT_STREQ((date++).ToString(), "20240229");
    EXPECT_TRUE(date == "20240160");
    EXPECT_TRUE(date-- == CDate("20240228"));
}

TEST(CDate, StaysEmptyOnceOutsideItsRange) {
    const CDate first("19800101"), last("99991231");
    for (const CDate& date : {first - 1, first - 2, first - ULONG_MAX, last + 1, last + ULONG_MAX, last + 1 + 1}) {
        EXPECT_STREQ(date.ToString(), "");
    }
}

TEST(CDate, EachThreadHasItsOwnTexts) {
    const char* date = CDate::LongToDate(1);
    const char* time = CTime::LongToTime(1);
    std::thread([] {
        CDate::LongToDate(2);
        CTime::LongToTime(2);
    }).join();
    EXPECT_STREQ(date, "19800101");
    EXPECT_STREQ(time, "00:00:01");
}

TEST(CTime, ReadsTimesOnly) {
    EXPECT_EQ(CTime::TimeToLong(""), 0u);
    EXPECT_EQ(CTime::TimeToLong("23:59:59"), 86399u);
    EXPECT_EQ(CTime::TimeToLong("12:00:61"), 12 * 3600u + 61);
    for (const char* text : {"24:00:00", "12:60:00", "12:00:62", "12:00:0", "12:00:000", "12-00:00", "12:00-00",
                             "0A:00:00", "12:1/:00", "12:00:-1", " 1:00:00"}) {
        EXPECT_EQ(CTime::TimeToLong(text), 4294967295u) << text;
        EXPECT_FALSE(CTime(text).IsValid());
    }
}

TEST(CTime, WrapsOverMidnightInPlace) {
    CTime time("23:59:59");
    EXPECT_STREQ((time + 11).ToString(), "00:00:10");
    EXPECT_STREQ((time - (20 + 3 * 86400)).ToString(), "23:59:50");
    EXPECT_EQ(std::tuple(time.Hour(), time.Minute(), time.Second()), std::tuple(23, 59, 50));
    EXPECT_EQ(CTime(10) - time, -86380);
    EXPECT_TRUE(time == "23:59:50");
    EXPECT_EQ(CTime(86400).ToString(), nullptr);
}

TEST(Times, SpanAddsOneDayForDifferentDates) {
    EXPECT_EQ(get_time_span("20240102", "00:00:10", "20240101", "23:59:50"), 20);
    EXPECT_EQ(get_time_span("20240101", "00:00:10", "20240101", "23:59:50"), -86380);
    EXPECT_EQ(get_time_span("20240101", "00:0A:10", "20240301", nullptr), 86400);
}

TEST(Times, TimestampedTextIsFormattedOnceAndBounded) {
    const auto now = [] { return chrono::system_clock::now().time_since_epoch() / chrono::microseconds(1); };
    const auto before = now();
    testing::internal::CaptureStdout();
    const int printed = print_timestamp("%d %s", 7, "100%s%n");
    const int cut = print_timestamp("%20000s", "");
    const std::string output = testing::internal::GetCapturedStdout();

    const std::string line = output.substr(0, static_cast<std::size_t>(printed));
    const auto stamp = std::stoll(line.substr(1));
    EXPECT_TRUE(before <= stamp && stamp <= now());
    EXPECT_EQ(line.substr(line.find(']')), "]7 100%s%n");
    EXPECT_EQ(cut, 10239);
}
