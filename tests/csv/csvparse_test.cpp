#include "csv/csvparse.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <cmath>
#include <cstring>

#include "csv/fielddesc.h"

using namespace KeloBase;

namespace {

using Row = std::vector<std::string>;
using Rows = std::vector<Row>;

const std::string WRONG_FORMAT = "RuntimeError:csv in wrong format in line 126 of file ../../source/csv/csvparse\n";

class File {
public:
    explicit File(const std::string& content = "") {
        std::fwrite(content.data(), 1, content.size(), file_);
        std::rewind(file_);
    }
    ~File() { std::fclose(file_); }
    File(const File&) = delete;

    operator FILE*() const { return file_; }

    std::string content() const {
        std::rewind(file_);
        std::string text;
        for (int c; (c = std::getc(file_)) != EOF;) text += static_cast<char>(c);
        return text;
    }

private:
    FILE* file_ = std::tmpfile();
};

Row cells_of(const CSVParse& csv, bool titles = false) {
    Row row;
    char cell[5000];
    for (int i = 0; csv.get_vale_by_index(titles, i, cell, sizeof cell); ++i) row.emplace_back(cell);
    return row;
}

/// Titles and rows; a row that is refused stands as what was printed.
Rows read(const std::string& content, unsigned line_size = 10000) {
    const File file(content);
    CSVParse csv(false, line_size);
    if (!csv.import_title(file)) return {};
    Rows rows = {cells_of(csv, true)};
    for (;;) {
        testing::internal::CaptureStderr();
        const bool good = csv.import_content(file);
        const std::string printed = testing::internal::GetCapturedStderr();
        if (!good && printed.empty()) return rows;
        rows.push_back(good ? cells_of(csv) : Row{printed});
    }
}

CSVParse with_titles(const Row& titles, bool quote = false) {
    CSVParse csv(quote, 1000);
    for (const std::string& title : titles) EXPECT_TRUE(csv.set_title(csv.get_field_size(), title.c_str()));
    return csv;
}

std::string written(const Rows& rows, bool quote) {
    const File file;
    CSVParse csv = with_titles(rows[0], quote);
    csv.export_title(file);
    for (std::size_t row = 1; row < rows.size(); ++row) {
        int i = 0;
        for (const std::string& value : rows[row]) csv.set_field_value(i++, value.c_str());
        csv.export_content(file);
    }
    return file.content();
}

/// The cell that `value` makes, which must give the same bits back.
template <class T>
std::string cell_of(T value) {
    CSVParse csv = with_titles({"A"});
    T back{1};
    EXPECT_TRUE(csv.set_field_value(0, value));
    EXPECT_TRUE(csv.get_field_value(0, back));
    EXPECT_EQ(std::memcmp(&value, &back, sizeof value), 0) << value;
    return cells_of(csv).at(0);
}

template <class T>
T value_of(const char* cell) {
    CSVParse csv = with_titles({"A"});
    csv.set_field_value(0, cell);
    T value{77};
    EXPECT_TRUE(csv.get_field_value(0, value));
    return value;
}

}  // namespace

TEST(CSVParse, SplitsRows) {
    const std::string longest(4096, 'x');
    const std::pair<std::string, Row> cases[] = {
        {"a,\"b,c\",d", {"a", "b,c", "d"}},
        {"\"x\"\"y\",\"\",5\" disk", {"x\"y", "", "5\" disk"}},
        {",,", {"", "", ""}},
        {"\r\n\na,b,c\r", {"a", "b", "c"}},
        {"a,\"b\"\"\r\n\nb\",c", {"a", "b\"\r\n\nb", "c"}},
        {"a,b," + longest, {"a", "b", longest}},
        {"a,b,x" + longest, {WRONG_FORMAT}},
        {"a,b,\"c\"d", {WRONG_FORMAT}},
        {"a,b", {WRONG_FORMAT}},
        {"a,b,c,d", {WRONG_FORMAT}},
    };
    for (const auto& [line, row] : cases) {
        EXPECT_EQ(read("\nA,B,C\n" + line + "\n1,2,3"), (Rows{{"A", "B", "C"}, row, {"1", "2", "3"}})) << line;
    }
    EXPECT_EQ(read("\n\r\n"), Rows{});
    EXPECT_EQ(read("A\n\"cut off"), (Rows{{"A"}, {WRONG_FORMAT}}));
}

TEST(CSVParse, AnOverlongLineFailsAsAWhole) {
    EXPECT_EQ(read("A\n1234567\r\n12345678\n\"12345678\n9\"\nnext\n", 8),
              (Rows{{"A"}, {"1234567"}, {WRONG_FORMAT}, {WRONG_FORMAT}, {"next"}}));

    const File file("\"ab\r\nabcd\nc");
    char line[4];
    for (const std::string expected : {"\"ab", "", "c", ""}) {
        EXPECT_EQ(CSVParse::read_line(file, line, sizeof line), !expected.empty());
        EXPECT_EQ(line, expected);
    }
}

TEST(CSVParse, ReadsBackWhatItWrites) {
    const std::tuple<Rows, bool, const char*> cases[] = {
        {{{"A", "B"}, {"1", ""}, {" 2", "\xd5\xfd"}}, false, "A,B\n1,\n 2,\xd5\xfd"},
        {{{"A", "B"}, {"1\"", ""}}, true, "\"A\",\"B\"\n\"1\"\"\",\"\""},
        {{{"A,a", "B"}, {"\"", "b"}, {"1\n2", "3\r"}}, false, "\"A,a\",B\n\"\"\"\",b\n\"1\n2\",\"3\r\""},
        {{{"A"}, {""}, {"1"}}, false, "A\n\"\"\n1"},
    };
    for (const auto& [rows, quote, text] : cases) {
        EXPECT_EQ(written(rows, quote), text);
        EXPECT_EQ(read(text), rows);
    }
}

TEST(CSVParse, WritesQuotesOnceItHasReadSome) {
    const File in("A,\"B\""), out;
    CSVParse csv(false, 100);
    ASSERT_TRUE(csv.import_title(in));
    csv.export_title(out);
    EXPECT_EQ(out.content(), "\"A\",\"B\"");
}

TEST(CSVParse, KeepsToItsColumns) {
    const std::string title(200, 't');
    EXPECT_EQ(read(title), Rows{{title.substr(0, 127)}});

    CSVParse csv = with_titles({"A", title, "A"});
    EXPECT_EQ(csv.get_field_index("A"), 0);
    EXPECT_EQ(csv.get_field_index(title.substr(0, 127).c_str()), 1);
    EXPECT_EQ(csv.get_field_index("B"), -1);
    EXPECT_FALSE(csv.set_title(4, "B"));
    char name[3];
    EXPECT_TRUE(csv.get_field_name(1, name, sizeof name));
    EXPECT_STREQ(name, "tt");
    for (int i : {-1, 3}) {
        EXPECT_FALSE(csv.get_field_name(i, name, sizeof name));
        EXPECT_FALSE(csv.set_field_value(i, 1));
        EXPECT_FALSE(csv.get_field_value(i, i));
    }
}

TEST(CSVParse, NumbersComeBackBitForBit) {
    EXPECT_EQ(cell_of<unsigned char>(254), "254");
    EXPECT_EQ(cell_of<signed char>(-128), "-128");
    EXPECT_EQ(cell_of(LLONG_MIN), "-9223372036854775808");
    EXPECT_EQ(cell_of(ULLONG_MAX - 1), "18446744073709551614");
    EXPECT_EQ(cell_of('7'), "7");
    EXPECT_EQ(cell_of(0.1f), "0.10000000@cdcccc3d");
    EXPECT_EQ(cell_of(-1e-20), "-0.0000000000@2342920ca19cc7bb");
    EXPECT_EQ(cell_of(-FLT_MAX), "-340282346638528859811704183484516925440.00000000@ffff7fff");
    EXPECT_TRUE(cell_of(-DBL_MAX).ends_with("858368.0000000000@ffffffffffffefff"));
    EXPECT_TRUE(cell_of(std::nan("1")).starts_with("nan@"));
    EXPECT_EQ(cell_of<short>(SHRT_MAX) + cell_of(UINT_MAX) + cell_of(FLT_MAX) + cell_of(DBL_MAX) + cell_of('\0'), "");
}

TEST(CSVParse, ReadsNumbersWrittenByHand) {
    EXPECT_EQ(value_of<short>(" 65537 lots"), 1);
    EXPECT_EQ(value_of<int>("none"), 0);
    EXPECT_EQ(value_of<unsigned>("none"), 77u);
    EXPECT_EQ(value_of<double>("1.5e1"), 15);
    EXPECT_EQ(value_of<double>("1.5@00"), 1.5);
    EXPECT_EQ(value_of<float>("1.5@0000zz00"), 1.5f);
}

namespace {

struct [[gnu::packed]] Quote {
    char side;
    double price;
    char name[5];
    short volume;
};

FieldDesc quote_desc(1, sizeof(Quote), "Quote", [] {
    quote_desc.setup_member(MEMBER_CHAR, 1, 1, 1, offsetof(Quote, side), "", "Side", false);
    quote_desc.setup_member(MEMBER_DOUBLE, 8, 8, 1, offsetof(Quote, price), "", "Price", false);
    quote_desc.setup_member(MEMBER_STRING, 5, 5, 1, offsetof(Quote, name), "", "Name", false);
    quote_desc.setup_member(MEMBER_I16, 2, 2, 1, offsetof(Quote, volume), "", "Volume", false);
});

}  // namespace

TEST(FieldDescCsv, ARecordSurvivesTheFile) {
    const Quote quote = {',', 10.1, "a\"b", -300};
    const File file;
    CSVParse writer = with_titles({"Side", "Price", "Name", "Volume"});
    EXPECT_EQ(quote_desc.export_csv(&writer, &quote), 4);
    writer.export_title(file);
    writer.export_content(file);
    EXPECT_EQ(file.content(), "Side,Price,Name,Volume\n\",\",10.1000000000@3333333333332440,\"a\"\"b\",-300");

    std::rewind(file);
    CSVParse reader(false, 100);
    ASSERT_TRUE(reader.import_title(file) && reader.import_content(file));
    Quote back;
    std::memset(&back, '?', sizeof back);
    EXPECT_EQ(quote_desc.import_csv(&reader, &back), 4);
    EXPECT_EQ(std::memcmp(&back, &quote, sizeof quote), 0);
}

TEST(FieldDescCsv, TextsStayInsideTheirMember) {
    Quote quote = {'1', 1, {'a', 'b', 'c', 'd', 'e'}, 0x4141};
    CSVParse csv = with_titles({"Side", "Price", "Name"});
    quote_desc.export_csv(&csv, &quote);
    EXPECT_EQ(cells_of(csv).at(2), "abcde");

    csv.set_field_value(2, "far too long");
    quote_desc.import_csv(&csv, &quote);
    EXPECT_STREQ(quote.name, "far ");
    EXPECT_EQ(short{quote.volume}, 0x4141);
}
