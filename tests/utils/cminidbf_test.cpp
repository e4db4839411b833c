#include "utils/cminidbf.h"

#include <gtest/gtest.h>

#include "scratchfolder.h"

namespace {

struct Column {
    std::string name;
    char type;
    std::size_t length;
    char decimals = 0;
};

void put(std::string& file, std::size_t at, std::size_t size, std::size_t value) {
    for (std::size_t i = 0; i < size; ++i) file[at + i] = static_cast<char>(value >> (8 * i));
}

std::string table_of(const std::vector<Column>& columns, const std::vector<std::string>& records) {
    std::string file = "\x03\x7c\x02\x1d";  // last updated on 2024-02-29
    file.resize(32);
    for (const Column& column : columns) {
        std::string descriptor = column.name;
        descriptor.resize(32);
        descriptor[11] = column.type;
        put(descriptor, 16, 2, column.length);
        if (column.type != 'C') descriptor[17] = column.decimals;
        file += descriptor;
    }
    file += '\r';
    put(file, 4, 4, records.size());
    put(file, 8, 2, file.size());
    put(file, 10, 2, records[0].size());
    for (const std::string& record : records) file += record;
    return file + '\x1a';
}

std::string securities() {
    return table_of({{"CODE  ", 'C', 4},
                     {"CLOSEPRICE", 'N', 6, 2},
                     {"LISTED", 'D', 8},
                     {"NOTE", 'M', 10},
                     {"RATE", 'F', 4, 1},
                     {"OPEN", 'L', 1}},
                    {" AA   10.5019991110         1 0.5T", " AB    7.2520010827           1.0F",
                     "*BA  999.9920100104           2.5T", " BB    0.0120200722           9.9?",
                     " CA   33.0020240229           0.0F"});
}

class MiniDbf : public ScratchFolder {
protected:
    bool open(const std::string& content) {
        write("table.dbf", content);
        return table.open("table.dbf");
    }

    /// The value, or else what was printed.
    std::string get(const char* name, int record) {
        unsigned short length = 77;
        testing::internal::CaptureStdout();
        const char* value = table.getField(name, record, &length);
        const std::string printed = testing::internal::GetCapturedStdout();
        if (!value) return printed;
        EXPECT_EQ(std::string(value).size(), length);
        return value;
    }

    CMiniDBF table;
};

}  // namespace

TEST_F(MiniDbf, ReadsHeaderAndDefinitions) {
    ASSERT_TRUE(open(securities()));
    EXPECT_EQ(std::tuple(table.getYear(), table.getMonth(), table.getDay()), std::tuple(2024, 2, 29));
    EXPECT_EQ(table.getRecCount(), 5);
    EXPECT_EQ(table.getRecWidth(), 34);

    short count = 0;
    const CMiniDBF::FieldDefine* price = table.getFieldDefines(&count) + 1;
    EXPECT_EQ(count, 6);
    EXPECT_EQ(table.getFieldDefine("CLOSEPRICE"), price);
    EXPECT_EQ(std::tuple(price->type, price->length, price->decimals, price->offset), std::tuple('N', 6, 2, 5));
}

TEST_F(MiniDbf, GivesValuesOrTellsWhyNot) {
    ASSERT_TRUE(open(securities()));
    const std::tuple<const char*, int, const char*> cases[] = {
        {"CODE", 1, "AA  "},
        {"CLOSEPRICE", 2, "  7.25"},
        {"LISTED", 4, "20200722"},
        {"RATE", 1, " 0.5"},
        {"OPEN", 5, "F"},
        {"CODE", 3, ""},
        {"NOTE", 1, "[ERROR]record type is memo, which is unsupported\n"},
        {"CODE", 0, "[ERROR]record no out of range\n"},
        {"CODE", 6, "[ERROR]record no out of range\n"},
        {"COD", 1, "[ERROR]field not found, fieldName = COD\n"},
    };
    for (const auto& [name, record, expected] : cases) EXPECT_EQ(get(name, record), expected) << name << record;
    table.close();
    EXPECT_EQ(get("CODE", 1), "[ERROR]file not opened\n");
}

TEST_F(MiniDbf, ShowsDeletedRecordsOnRequest) {
    ASSERT_TRUE(open(securities()));
    unsigned short length = 0;
    bool deleted = false;
    EXPECT_STREQ(table.getFieldWithDel("CLOSEPRICE", 3, &length, &deleted), "999.99");
    EXPECT_TRUE(deleted);
    EXPECT_STREQ(table.getFieldWithDel("CODE", 4, &length, &deleted), "BB  ");
    EXPECT_FALSE(deleted);
    EXPECT_EQ(table.getFieldWithDel("NOTE", 1, &length, &deleted), nullptr);
    EXPECT_EQ(table.isDeletedRecord(3), 1);
    EXPECT_EQ(table.isDeletedRecord(6), -1);
}

TEST_F(MiniDbf, Searches) {
    ASSERT_TRUE(open(securities()));
    EXPECT_EQ(table.locateField("CODE", 1, "Bx", 1), 4);
    EXPECT_EQ(table.locateField("CODE", 2, "A", 1), 2);
    EXPECT_EQ(table.locateField("CODE", 1, "AB  ", 100), 2);
    EXPECT_EQ(table.locateField("CODE", 0, "A", 1), 0);
    EXPECT_EQ(table.locateField("NOTE", 1, " ", 1), 0);

    const std::tuple<int, int, const char*, int> cases[] = {
        {0, 0, "A", 1}, {0, 0, "AB", 2}, {0, 0, "B", 3},  {0, 0, "BC", 5}, {0, 0, "D", 0}, {0, 0, "\xd5", 0},
        {4, 0, "A", 4}, {1, 2, "B", 0},  {-1, 0, "A", 0}, {1, 6, "A", 0},  {3, 2, "A", 0},
    };
    for (const auto& [first, last, text, found] : cases) {
        EXPECT_EQ(table.seekField("CODE", first, last, text, 2), found) << first << ' ' << last << ' ' << text;
    }
}

TEST_F(MiniDbf, ReadsWidthsBeyond15Bits) {
    const std::string wide(40000, 'w');
    ASSERT_TRUE(open(table_of({{"WIDE", 'C', wide.size()}, {"LAST", 'N', 1}}, {" " + wide + "1", " " + wide + "2"})));
    EXPECT_EQ(get("WIDE", 2), wide);
    EXPECT_EQ(get("LAST", 2), "2");
}

TEST_F(MiniDbf, RefusesATableCutOffAnywhere) {
    const std::string file = securities();
    ASSERT_TRUE(open(file.substr(0, file.size() - 1))) << "the end mark is not needed";
    for (std::size_t size = 0; size < file.size() - 1; ++size) ASSERT_FALSE(open(file.substr(0, size))) << size;
    EXPECT_EQ(get("CODE", 1), "[ERROR]file not opened\n");
}

TEST_F(MiniDbf, RefusesAHeaderThatDoesNotFitItsFile) {
    const std::tuple<const char*, std::size_t, std::size_t, std::size_t> cases[] = {
        {"version with memo file", 0, 1, 0x83},
        {"negative record count", 4, 4, 0xffffffff},
        {"records wrap 32 bits", 4, 4, 0x100000000 / 34 + 1},
        {"header too small", 8, 2, 31},
        {"header too large", 8, 2, 0xffff},
        {"no record width", 10, 2, 0},
        {"last field outside the record", 10, 2, 33},
        {"first field outside the record", 48, 2, 0xffff},
    };
    for (const auto& [what, at, size, value] : cases) {
        std::string file = securities();
        put(file, at, size, value);
        EXPECT_FALSE(open(file)) << what;
        EXPECT_EQ(table.getFieldDefine("CODE"), nullptr) << what;
    }
    EXPECT_FALSE(table.open("missing.dbf"));
    EXPECT_FALSE(table.open("."));
}

TEST_F(MiniDbf, RefusesAFileBeyondItsLimit) {
    const std::string file = securities();
    table = CMiniDBF(file.size());
    EXPECT_TRUE(open(file));
    testing::internal::CaptureStdout();
    EXPECT_FALSE(open(file + "xx"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[ERROR] file too large. file_size = 398\n");
}

TEST_F(MiniDbf, OpensAHeadWithItsFirstRecordAlone) {
    write("table.dbf", table_of({{"CODE", 'C', 4}, {"PRICE", 'N', 6}}, {" AA   10.50", " AB    7.25"}));
    unsigned long size = 0;
    ASSERT_EQ(table.get_head_size("table.dbf", size), 1);
    EXPECT_EQ(size, 108u);

    for (unsigned long given = 0; given < size; ++given) {
        EXPECT_EQ(table.open_head("table.dbf", given), 0) << given;
        EXPECT_EQ(table.isDeletedRecord(1), -1) << given;
    }
    for (const unsigned long given : {size, size + 11, ~0ul}) {
        ASSERT_EQ(table.open_head("table.dbf", given), 1) << given;
        EXPECT_EQ(table.getRecCount(), 1);
        EXPECT_EQ(get("PRICE", 1), " 10.50");
        EXPECT_EQ(get("PRICE", 2), "[ERROR]record no out of range\n");
    }
}

TEST_F(MiniDbf, AHeadSizeLeavesCountAndDateButNoRecord) {
    ASSERT_TRUE(open(securities()));
    unsigned long size = 0;
    ASSERT_EQ(table.get_head_size("table.dbf", size), 1);
    EXPECT_EQ(std::tuple(table.getRecCount(), table.getYear(), table.getDay()), std::tuple(5, 2024, 29));
    EXPECT_EQ(get("CODE", 1), "[ERROR]file not opened\n");
    EXPECT_EQ(table.isDeletedRecord(3), -1);
    EXPECT_EQ(table.getFieldWithDel("CODE", 3, nullptr, nullptr), nullptr);
    EXPECT_EQ(table.seekField("CODE", 0, 0, "AA", 2), 0);
    EXPECT_EQ(table.getFieldDefine("CODE"), nullptr);
}

TEST_F(MiniDbf, JudgesEachHeadByItsOwnFile) {
    const std::string good = securities();
    const auto changed = [&](std::size_t at, std::size_t size, std::size_t value) {
        std::string file = good;
        put(file, at, size, value);
        return file;
    };
    constexpr unsigned long HEADER = 225, HEAD = HEADER + 34, NO_SIZE = 0;
    const std::tuple<const char*, std::string, unsigned long, int> cases[] = {
        {"whole", good, HEAD, 1},
        {"empty", "", NO_SIZE, 0},
        {"cut before the lengths' end", good.substr(0, 31), NO_SIZE, 0},
        {"cut among the fields", good.substr(0, HEADER - 1), NO_SIZE, 0},
        {"without records", changed(4, 4, 0).substr(0, HEADER) + '\x1a', HEAD, 0},
        {"another version", changed(0, 1, 4), HEAD, 0},
        {"a senseless count", changed(4, 4, 0xffffffff), HEAD, 1},
        {"a header length under 32", changed(8, 2, 31), NO_SIZE, 0},
        {"a header length beyond the file", changed(8, 2, 0x8000), NO_SIZE, 0},
        {"a width beyond 15 bits", changed(10, 2, 0xffff), HEADER + 0xffff, 0},
        {"fields outside the record", changed(10, 2, 33), HEAD - 1, 0},
    };
    for (const auto& [name, content, expected_size, opens] : cases) {
        write("table.dbf", content);
        unsigned long size = NO_SIZE;
        EXPECT_EQ(table.get_head_size("table.dbf", size), expected_size != NO_SIZE) << name;
        EXPECT_EQ(size, expected_size) << name;
        EXPECT_EQ(table.open_head("table.dbf", 100'000), opens) << name;
    }
    unsigned long size = 0;
    EXPECT_EQ(table.get_head_size("missing.dbf", size), 0);
    EXPECT_EQ(table.open_head("missing.dbf", HEAD), 0);
}

TEST_F(MiniDbf, OpensTheHeadOfAFileBeyondItsLimit) {
    write("table.dbf", securities());
    CMiniDBF small(259);
    unsigned long size = 0;
    testing::internal::CaptureStdout();
    EXPECT_EQ(small.get_head_size("table.dbf", size), 0);
    EXPECT_EQ(small.open_head("table.dbf", 1000), 1);
    EXPECT_EQ(CMiniDBF(258).open_head("table.dbf", 1000), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[ERROR] file too large. file_size = 396\n");
}
