#include <gtest/gtest.h>

#include <thread>

#include "scratchfolder.h"
#include "utils/cpu.h"
#include "utils/filepath.h"
#include "utils/numbers.h"
#include "utils/texts.h"

using Texts = std::vector<std::string>;

TEST(Numbers, RoundWithTolerance) {
    EXPECT_TRUE(is_equal(0.1 + 0.2, 0.3));
    EXPECT_FALSE(is_equal(1.0, 1.000001));
    EXPECT_EQ(round(2.25, 1), 2.3);
    EXPECT_EQ(round(-2.5, 0), -3);
    EXPECT_EQ(floor(2.9999999, 6), 3);
    EXPECT_EQ(floor(2.999999, 6), 2);
    EXPECT_EQ(ceil(3.0000001, 6), 3);
    EXPECT_EQ(ceil(3.000001, 6), 4);
}

TEST(Numbers, StatusBits) {
    unsigned long long flags = 1;
    set_status_bit(3ull << 62, &flags);
    clear_status_bit(1ull << 62 | 2, &flags);
    EXPECT_EQ(flags, 1ull << 63 | 1);
    EXPECT_TRUE(check_status_bit(3ull << 62, flags));
    EXPECT_FALSE(check_status_bit(2, flags));
    set_status_bit(1, nullptr);
    clear_status_bit(1, nullptr);
}

TEST(Texts, TrimInPlace) {
    const std::string wide = "\xa1\xa1", long_text(5000, 'x');
    const std::tuple<void (*)(char*), std::string, std::string> cases[] = {
        {trim_left, " \t a ", "a "},       {trim_left, " \t", ""},
        {trim_left, " " + wide, wide},     {trim_left, " " + long_text, long_text},
        {trim_right, " a\n \t", " a\n"},   {trim_right, "  ", ""},
        {trim_right, wide + " ", wide},    {trim_left_bank, wide + " " + wide + "\xa1\xa2 ", "\xa1\xa2 "},
        {trim_left_bank, " \xa1", "\xa1"}, {trim_right_bank, "\xb0\xa1" + wide + " " + wide + "\t", "\xb0\xa1"},
        {trim_right_bank, "\xa1", "\xa1"}, {trim_right_bank, "", ""},
    };
    for (auto [function, text, expected] : cases) {
        function(text.data());
        EXPECT_EQ(text.c_str(), expected);
    }
}

TEST(Texts, TrimStrings) {
    const std::tuple<std::string& (*)(std::string&), std::string, std::string> cases[] = {
        {ltrim, "\r\n a ", "a "}, {rtrim, " a\t\n", " a"},          {trim, " \xa0\x85 ", "\xa0\x85"},
        {trim, " \n", ""},        {trim_cpp11, " \ta b ", "\ta b"}, {trim_cpp11, "  ", ""},
        {trim_cpp11, "", ""},
    };
    for (auto [function, text, expected] : cases) EXPECT_EQ(function(text), expected);
}

TEST(Texts, Characters) {
    EXPECT_TRUE(check_digit_str(""));
    EXPECT_TRUE(check_digit_str("0189"));
    EXPECT_FALSE(check_digit_str("12:"));

    char text[] = "az-Q\xe1\xff";
    EXPECT_STREQ(strupr(text), "AZ-Q\xe1\xff");
    EXPECT_EQ(min_char(text), 0xe1);
    EXPECT_EQ(max_char(text), 'Z');
    EXPECT_EQ(min_char("cab"), 'a');
    EXPECT_EQ(max_char("\xe1"), 0);
    EXPECT_EQ(min_char(nullptr), 0);
    EXPECT_EQ(max_char(nullptr), 0);
}

TEST(Texts, SplitAppends) {
    Texts fields;
    EXPECT_FALSE(split("ab", ',', fields));
    EXPECT_FALSE(split("", ',', fields));
    EXPECT_TRUE(split("a,,b,", ',', fields));
    EXPECT_EQ(fields, (Texts{"ab", "a", "", "b", ""}));
}

TEST(Texts, ParseDbStr) {
    using Pairs = std::map<std::string, std::string>;
    EXPECT_EQ(parse_db_str("host=h;user=a=b;host=x"), (Pairs{{"host", "h"}, {"user", "a=b"}}));
    EXPECT_EQ(parse_db_str(";=;==a=1;alone;=b;c=;"), (Pairs{{"a", "1"}, {"c", ""}}));
    const std::string key(300, 'k'), value(300, 'v');
    EXPECT_EQ(parse_db_str((key + "=" + value).c_str()), (Pairs{{key.substr(0, 255), value.substr(0, 255)}}));
}

using FilePath = ScratchFolder;

TEST_F(FilePath, TakesTheCaseOfTheStoredName) {
    std::filesystem::create_directories("data/Folder");
    for (const char* name : {"Top.txt", "data/Prices.DBF", "data/twin", "data/TWIN"}) write(name, "");
    const std::pair<std::string, const char*> cases[] = {
        {"top.TXT", "./Top.txt"},       {"data\\prices.dbf", "data/Prices.DBF"},
        {"data/twin", "data/twin"},     {"data/TWIN", "data/TWIN"},
        {"data/folder", "data/folder"}, {"nowhere\\a", "nowhere/a"},
        {"missing", "missing"},         {"", ""},
    };
    for (const auto& [given, expected] : cases) {
        std::vector<char> path(given.size() + 3);
        given.copy(path.data(), given.size());
        valid_file_path(path.data());
        EXPECT_STREQ(path.data(), expected);
    }
}

TEST(Cpu, BindsAThreadToTheListedProcessors) {
    std::thread([] {
        std::vector<unsigned> cpus;
        ASSERT_TRUE(get_thread_cpu(pthread_self(), cpus));
        ASSERT_FALSE(cpus.empty());
        const unsigned last = cpus.back();
        EXPECT_TRUE(thread_bind_cpu(pthread_self(), {last, 1024, 5000}));
        EXPECT_FALSE(thread_bind_cpu(pthread_self(), {5000}));
        EXPECT_TRUE(get_thread_cpu(pthread_self(), cpus));
        EXPECT_EQ(cpus, std::vector{last});
    }).join();
}
