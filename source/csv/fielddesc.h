#pragma once

#include <cstddef>

#include "csv/membertable.h"

namespace KeloBase {

class CSVParse;

/// A record's description of itself: id, name, size and members. Filled while a library is loaded, only read
/// afterwards.
///
///     for (int i = 0; i < desc.member_count(); ++i) puts(desc.member(i).name);
class FieldDesc {
public:
    static constexpr int MAX_MEMBERS = 512;
    static constexpr std::size_t MAX_MEMBER_NAME = 64;
    static constexpr std::size_t MAX_RECORD_NAME = 65;

    /// Its names hold until the descriptor gets another member.
    using Member = BasicMember<const char*>;

    FieldDesc();
    /// `describe` is called once and gives this descriptor its members.
    FieldDesc(unsigned short id, int size, const char* name, void (*describe)());
    ~FieldDesc();
    FieldDesc(const FieldDesc&) = delete;
    FieldDesc& operator=(const FieldDesc&) = delete;

    /// Appends a member, with copies of its names. Members beyond MAX_MEMBERS are not stored.
    void setup_member(MemberType type, int size, int size2, int count, int offset, const char* type_name,
                      const char* member_name, bool is_key);
    /// Makes `members` the member list without copying it. Table and names must outlive the descriptor.
    void setup_members(MemberTable members, int packed_size, const char* names);

    unsigned short id() const { return id_; }
    const char* name() const { return name_; }
    int size() const { return size_; }
    int packed_size() const { return packed_size_; }
    int member_count() const { return members_.count; }
    /// `index` is in 0 .. member_count() - 1.
    Member member(int index) const;

    /// The null value of a number is the largest of its type, that of a character or a text a zero byte.
    /// No member or value needs to be aligned.
    static bool is_null(MemberType type, const void* member);
    static void set_null(MemberType type, void* member);
    void init_null(void* record) const;

    /// Stores one value of the type; no `value` is the null value. A text is cut to `size` - 1 bytes and terminated.
    static void set_member(MemberType type, void* member, int size, const void* value);
    /// As set_member(), from the value written as text; no text or an empty one is the null value.
    static void fill_member(MemberType type, void* member, int size, const char* text);

    /// Member i comes from, or goes to, cell i of the parser's row, whatever its title; a member without a cell is
    /// passed over. Both return the number of members.
    int import_csv(const CSVParse* parser, void* record) const;
    int export_csv(CSVParse* parser, const void* record) const;

private:
    struct Storage;

    MemberTable members_ = {};
    const char* names_ = "";
    // Only where setup_member() was called. A plain pointer, since <memory> would triple the build time of the records.
    Storage* storage_ = nullptr;
    int size_ = 0;
    int packed_size_ = 0;
    unsigned short id_ = 0;
    char name_[MAX_RECORD_NAME + 1] = {};
};

/// An entry of a dictionary's table of all its records. {0, nullptr} closes the table.
struct FieldDefine {
    unsigned short id;
    const FieldDesc* desc;
};

}  // namespace KeloBase
