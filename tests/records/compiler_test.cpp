#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "generate.h"

namespace RecordCompiler {
namespace {

constexpr const char* SETTINGS = R"(
namespace Test
request UserRequestID
public CKELOVazu
types RequestID int32  Price double  Code char  Name char[9]  SearchDealParam3 int32
members UserRequestID RequestID  LimitPrice Price
)";

constexpr const char* SHARED = "layouts\ntypes Name char[9] Code int32\nrecord Who 9 Name\nrecord What 4 Code\n";

/// The texts are the files a.records, b.records and so on.
Dictionary compile(const std::vector<std::string>& texts) {
    Dictionary shared;
    shared.parse(read_statements("shared.records", SHARED));
    shared.resolve({});
    Dictionary dictionary;
    dictionary.parse(read_statements("dictionary.records", SETTINGS));
    char name = 'a';
    for (const std::string& text : texts) dictionary.parse(read_statements(name++ + std::string(".records"), text));
    dictionary.resolve(shared);
    return dictionary;
}

std::string members_of(const Record* record) {
    if (!record) return "no such record";
    std::string text = std::to_string(record->id);
    for (const Member& m : record->members) text += (m.is_key ? " *" : " ") + m.name + ':' + m.type.name;
    return text;
}

TEST(RecordCompiler, DerivesMemberLists) {
    const Dictionary dictionary = compile({R"(
record Longer 2 32 = Deal + Extra:int32    # refers to a later file
record Rekeyed 3 24 = Deal keys Name
record Who 4 9 shared keys Name
table Deal = Deal
    insert 10 24  request 20 24
    update 11 24
    delete 12 1   request 22 8
table Own
      * Code
        Name
    insert 13 10
    delete 14 10  *Name Code
query Deal 1 super 7
    filter 10 Name char
    row 32 = Deal + Margin:SearchDealParam3
)",
                                           "record Deal 1 24\n  * Code\n    Name\n\n    LimitPrice\n"});
    const std::pair<const char*, const char*> cases[] = {
        {"VazuLongerField", "2 *Code:Code Name:Name LimitPrice:Price Extra:"},
        {"VazuRekeyedField", "3 Code:Code *Name:Name LimitPrice:Price"},
        {"VazuWhoField", "4 *Name:Name"},
        {"VazuReqInsDealField", "20 UserRequestID:RequestID *Code:Code Name:Name LimitPrice:Price"},
        {"VazuUpdDealField", "11 *Code:Code Name:Name LimitPrice:Price"},
        {"VazuReqUpdDealField", "no such record"},
        {"VazuReqDelDealField", "22 UserRequestID:RequestID *Code:Code"},
        {"VazuDelOwnField", "14 *Name:Name Code:Code"},
        {"QrySearchDealParam", "1 *PARAM1:SearchDealParam1 *PARAM2:SearchDealParam2"},
        {"QrySearchDealSuperUserParam", "7 *PARAM1:SearchDealSuperUserParam1 *PARAM2:SearchDealSuperUserParam2"},
        {"QrySearchDealSet", "2 *CODE:Code *NAME:Name *LIMITPRICE:Price *MARGIN:SearchDealParam3"},
        {"QrySearchDealSuperUserSet", "8 *CODE:Code *NAME:Name *LIMITPRICE:Price *MARGIN:SearchDealSuperUserParam2"},
    };
    for (const auto& [name, expected] : cases) EXPECT_EQ(members_of(dictionary.find(name)), expected) << name;
}

TEST(RecordCompiler, NamesFileAndLineOfAFault) {
    const std::pair<const char*, const char*> cases[] = {
        {"record A 1 9\n    Name\n    Colour", "a.records:3: error: unknown type Colour; add it to 'types'"},
        {"record A 1 1 Code\nrecord B 0x1 1 Code",
         "a.records:2: error: VazuBField has the id of VazuAField (a.records:1)"},
        {"record A 1 1 Code\nrecord A 2 1 Code", "a.records:2: error: VazuAField is given twice"},
        {"record A 1 9 Code Price", "a.records:1: error: the members of VazuAField add up to 16 bytes, not 9"},
        {"partial A 1 12 Price", "a.records:1: error: the members of VazuAField add up to 16 bytes, not 12"},
        {"table A Price\n    insert 1 8\n    update 2 8 request 3 12",
         "a.records:3: error: the members of VazuReqUpdAField"},
        {"record A 1 2 Code Code", "a.records:1: error: VazuAField has two members Code"},
        {"record A 1 1 = B", "a.records:1: error: no record VazuBField"},
        {"record A 1 1 = B\nrecord B 2 1 = A", "a.records:1: error: VazuAField takes its members from itself"},
        {"record A 1 1 Code keys Name", "a.records:1: error: Name is no member of VazuAField"},
        {"record A 1 16 public without Code 16 Code Price",
         "a.records:1: error: the members of the public structure of VazuAField add up to 8 bytes, not 16"},
        {"query A 1 public filter 1 Code row 1 Code result 9 Side:Name", "a.records:1: error: Side is no member"},
        {"record A 1 1 slice of B Code", "a.records:1: error: no record VazuBField"},
        {"record A 1 10 Code Name\nrecord B 2 1 slice of A Code",
         "a.records:1: error: no slice of VazuAField holds Name"},
        {"record A 1 1 Code\nrecord B 2 1 slice of A Code\nrecord C 3 1 slice of A = B",
         "a.records:3: error: Code is in the slice VazuBField already"},
        {"record A 1 1 Code\nrecord B 2 9 slice of A Code:Name",
         "a.records:2: error: VazuAField has no member Code of this type"},
        {"record A 1 1 public Code", "a.records:1: error: say in a comment above the statement what a CKELOVazuAField"},
        {"record What 1 4 shared", "a.records:1: error: type Code must be int32"},
        {"record A 0x10000 1 Code", "a.records:1: error: expected a record id (0 to 65535), not '0x10000'"},
        {"record A 1", "a.records:1: error: expected a size in bytes"},
        {"record A 1 1\nCode", "a.records:2: error: expected record, partial"},
        {"    Code", "a.records:1: error: an indented line needs a statement"},
        {"types Text char[0]", "a.records:1: error: expected char, char[N]"},
        {"types Code int32", "a.records:1: error: type Code is given twice"},
        {"query A 1 public\n    filter 1 char\n    row 1 Code",
         "a.records:1: error: name every member of a public filter"},
    };
    for (const auto& [text, expected] : cases) {
        std::string message = "no error";
        try {
            generate(compile({text}), "records/test", "public.h");
        } catch (const Error& error) {
            message = error.what();
        }
        EXPECT_TRUE(message.starts_with(expected)) << text << "\ngave: " << message;
    }
}

TEST(RecordCompiler, AChangeLeavesTheTextsOfOtherAreasAsTheyWere) {
    const auto texts = [](const char* first) {
        return generate(compile({first, "# B.\nrecord B 2 9 public Name", "record C 3 1 = A"}), "records/test",
                        "public.h");
    };
    const auto before = texts("record A 1 1 Code");
    std::string changed;
    for (const auto& [name, text] : texts("record A 1 1 *Side:Code")) {
        if (before.at(name) != text) changed += name + ' ';
    }
    EXPECT_EQ(changed, "a.cpp a.h c.cpp c.h ");
}

TEST(RecordCompiler, CarriesCommentsOfPublicRecordsIntoThePublicHeader) {
    const Dictionary dictionary =
        compile({"# Area.\n\n# Open.\nrecord A 1 1 public Code\n# Hidden.\nrecord B 2 9 Name"});
    const std::string header = generate(dictionary, "records/test", "public.h").at("public.h");
    EXPECT_NE(header.find("// Area.\n"), std::string::npos);
    EXPECT_NE(header.find("\n\n/// Open.\nstruct CKELOVazuAField {\n    VazuCodeType Code;\n};"), std::string::npos);
    EXPECT_EQ(header.find("Hidden"), std::string::npos);
    EXPECT_EQ(header.find("VazuNameType"), std::string::npos);
}

TEST(RecordCompiler, ShowsAMembersOwnCommentOrElseThatOfItsNameOrType) {
    const Dictionary dictionary = compile({R"(
types
    Tag     char  # Of the type.
members
    Named   Tag   # Of the name.
    Plain   Tag
    Own     Tag   # Overruled.
# A.
record A 1 5 public
  * Code
    # Of nobody.
  * Named
    Plain
    Own           # Its own.
    Bare:char
# A row.
query B 1 public
    filter 2  Code Named
    row 5 = A
)"});
    const std::string header = generate(dictionary, "records/test", "public.h").at("public.h");
    for (const char* expected : {R"(struct CKELOVazuAField {
    VazuCodeType Code;  ///< Key.
    VazuTagType Named;  ///< Key. Of the name.
    VazuTagType Plain;  ///< Of the type.
    VazuTagType Own;    ///< Its own.
    char Bare;
)",
                                 // All members of a query are keys, which tells a customer nothing.
                                 R"(struct CKELOVazuQryBField {
    VazuCodeType Code;
    VazuTagType Named;  ///< Of the name.
)",
                                 R"(struct CKELOVazuBField {
    VazuCodeType CODE;
    VazuTagType NAMED;  ///< Of the name.
)"}) {
        EXPECT_NE(header.find(expected), std::string::npos) << expected << "is not in\n" << header;
    }
}

}  // namespace
}  // namespace RecordCompiler
