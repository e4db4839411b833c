#include "csv/fielddesc.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <cstring>
#include <string>

namespace KeloBase {
namespace {

using namespace std::string_literals;

struct Holding {
    int Volume;
    char Date[9];

    static FieldDesc DESC;
    static void describe_static() {
        DESC.setup_member(MEMBER_I32, 4, 4, 1, 0, "VolumeType", "Volume", false);
        DESC.setup_member(MEMBER_STRING, 9, 9, 1, 4, "DateType", "Date", true);
    }
};
FieldDesc Holding::DESC(0x1234, sizeof(Holding), "Holding", describe_static);

template <class T>
std::string bytes_of(T value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

TEST(FieldDesc, IsFilledByItsDescribeFunction) {
    const FieldDesc& desc = Holding::DESC;
    EXPECT_EQ(desc.id(), 0x1234);
    EXPECT_STREQ(desc.name(), "Holding");
    EXPECT_EQ(desc.size(), 16);
    EXPECT_EQ(desc.packed_size(), 13);
    ASSERT_EQ(desc.member_count(), 2);
    EXPECT_STREQ(desc.member(0).name, "Volume");
    EXPECT_STREQ(desc.member(1).type_name, "DateType");
    EXPECT_EQ(desc.member(1).packed_offset, 4);
    EXPECT_TRUE(desc.member(1).is_key);

    Holding holding{7, "20240102"};
    desc.init_null(&holding);
    EXPECT_EQ(holding.Volume, 2147483647);
    EXPECT_STREQ(holding.Date, "");
}

TEST(FieldDesc, KeepsCutCopiesOfNamesAndNoMoreThanItsLimitOfMembers) {
    FieldDesc desc(1, 600, std::string(80, 'r').c_str(), [] {});
    for (int i = 0; i < 600; ++i) {
        desc.setup_member(MEMBER_CHAR, 1, 1, 1, i, std::string(80, 't').c_str(), std::to_string(i).c_str(), false);
    }
    EXPECT_EQ(desc.name(), std::string(65, 'r'));
    ASSERT_EQ(desc.member_count(), 512);
    EXPECT_EQ(desc.member(0).type_name, std::string(64, 't'));
    EXPECT_STREQ(desc.member(511).name, "511");
}

TEST(FieldDesc, AppendsToAConstantTable) {
    static constexpr StoredMember table[] = {{MEMBER_I16, true, 2, 2, 1, 0, 0, 0, 2}};
    FieldDesc desc;
    desc.setup_members({table, 1}, 2, "T\0First");
    desc.setup_member(MEMBER_I32, 4, 4, 1, 4, "U", "Second", false);
    ASSERT_EQ(desc.member_count(), 2);
    EXPECT_STREQ(desc.member(0).name, "First");
    EXPECT_EQ(desc.member(1).packed_offset, 2);
}

TEST(FieldDesc, FillsAMemberFromTextAndNothingBesideIt) {
    const struct {
        MemberType type;
        const char* text;
        std::string expected;  // The member held dots before.
        bool null;
    } cases[] = {
        {MEMBER_U8, nullptr, "\xff", true},
        {MEMBER_U8, "258", "\x02", false},
        {MEMBER_U16, "", "\xff\xff", true},
        {MEMBER_U32, "none", "....", false},
        {MEMBER_U64, "18446744073709551614", bytes_of(~1ull), false},
        {MEMBER_I8, "", "\x7f", true},
        {MEMBER_I16, "-2", "\xfe\xff", false},
        {MEMBER_I32, "", bytes_of(2147483647), true},
        {MEMBER_I32, "010x", bytes_of(10), false},
        {MEMBER_I32, "none", bytes_of(0), false},
        {MEMBER_I64, "-5000000000", bytes_of(-5000000000ll), false},
        {MEMBER_FLOAT, "", bytes_of(FLT_MAX), true},
        {MEMBER_FLOAT, "1.5", bytes_of(1.5f), false},
        {MEMBER_DOUBLE, nullptr, bytes_of(DBL_MAX), true},
        {MEMBER_DOUBLE, "-0.25", bytes_of(-0.25), false},
        {MEMBER_CHAR, "ab", "a", false},
        {MEMBER_CHAR, "", "\0"s, true},
        {MEMBER_STRING, "", "\0..."s, true},
        {MEMBER_STRING, "ab", "ab\0."s, false},
        {MEMBER_STRING, "far too long", "far\0"s, false},
        {static_cast<MemberType>(13), "1", "....", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << int(c.type) << ", text " << (c.text ? c.text : "(none)"));
        std::string memory(c.expected.size() + 2, '.');
        FieldDesc::fill_member(c.type, &memory[1], static_cast<int>(c.expected.size()), c.text);
        EXPECT_EQ(memory, '.' + c.expected + '.');
        EXPECT_EQ(FieldDesc::is_null(c.type, &memory[1]), c.null);
    }
}

TEST(FieldDesc, ReadsNoMoreOfATextThanTheMemberHolds) {
    const char unterminated[4] = {'a', 'b', 'c', 'd'};
    char member[4];
    FieldDesc::set_member(MEMBER_STRING, member, sizeof member, unterminated);
    EXPECT_STREQ(member, "abc");
}

}  // namespace
}  // namespace KeloBase
