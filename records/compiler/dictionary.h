#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "statement.h"

namespace RecordCompiler {

/// How a member is stored.
struct Form {
    std::string word;  ///< As written: int32, char[9].
    const char* cpp_type;
    const char* member_type;
    int size;
    int alignment;

    /// Nothing if `word` is no form.
    static std::optional<Form> parse(const std::string& word);
    bool is_text() const { return word.ends_with(']'); }
};

struct Type {
    std::string name;  ///< Date for VazuDateType; empty for a bare form.
    Form form;
    std::string remark = "";
};

struct Member {
    std::string name;
    Type type;
    bool is_key = false;
    std::string remark;
};

/// A member list as it is written: `first`, the members of `base`, `more`.
struct MemberList {
    struct Item {
        Place place;
        std::string name;  ///< Empty in a filter that gives only forms.
        std::string type;  ///< A type or a form; empty if the name tells it.
        bool is_key = false;
        std::string remark = "";
    };

    std::vector<Item> first;
    std::string base;  ///< A class name.
    bool base_is_shared = false;
    bool only_keys_of_base = false;
    std::vector<Item> more;
    std::vector<std::string> keys;  ///< Unless empty, they replace every key mark.
};

struct Record {
    enum Kind { WIRE, HEADER, FILTER, ROW };

    Kind kind = WIRE;
    Place place;
    Comment comment;
    std::string word;  ///< InputOrder for VazuInputOrderField, Order for QrySearchOrderSet.
    int id = 0;
    int size = 0;
    bool is_public = false;
    bool has_traits = false;
    bool shares_id = false;
    bool is_partial = false;
    bool is_super = false;
    MemberList list;
    std::string slice_of;  ///< The class name of the whole record.
    /// A public structure whose layout is not the record's has a size of its own, and lacks or retypes members.
    std::optional<int> own_public_size;
    std::string public_lacks;
    std::vector<MemberList::Item> public_retypes;

    // Filled by resolve().
    std::vector<Member> members;
    std::vector<Member> public_members;  ///< A filter's have names here, and no type is named for a query.
    std::vector<const Record*> slices;
    int reserved = 0;  ///< The bytes behind the last known member of a partial record.

    std::string name() const;
    /// What the names of a query's own types begin with: SearchOrderParam for VazuSearchOrderParam1Type.
    std::string type_family() const { return "Search" + word + "Param"; }
};

/// One record file.
struct Area {
    std::string name;
    Comment heading;
    std::deque<Record> records;
};

/// The records of one library, wire and query records alike.
struct Dictionary {
    std::string name_space;
    bool layouts_only = false;  ///< Plain structures, without ids and descriptors.
    std::string request_member;
    int isvalid_below = 0x10000;
    std::string public_prefix;
    Comment public_comment;
    bool mixed_case_results = false;
    std::map<std::string, Type> types;
    std::map<std::string, MemberList::Item> member_types;
    std::deque<Area> areas;

    /// Takes in the statements of a file. Records may refer to those of files that come later.
    void parse(RecordFile file);
    /// Gives every record its members and checks the whole. `shared` is a resolved dictionary of layouts.
    void resolve(const Dictionary& shared);

    /// In the order of the files.
    std::vector<const Record*> records() const;
    const Record* find(const std::string& class_name) const;
};

std::string upper_case(std::string text);

}  // namespace RecordCompiler
