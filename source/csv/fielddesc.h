#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/membertype.h"

namespace KeloBase {

/// A record's description of itself: id, name, size and members. Filled while a library is loaded, only read
/// afterwards.
///
///     for (int i = 0; i < desc.member_count(); ++i) puts(desc.member(i).name);
class FieldDesc {
public:
    static constexpr int MAX_MEMBERS = 512;
    static constexpr std::size_t MAX_MEMBER_NAME = 64;
    static constexpr std::size_t MAX_RECORD_NAME = 65;

    template <class Name>
    struct BasicMember {
        MemberType type;
        bool is_key;
        int size;
        int size2;  ///< Of one element.
        int count;
        int offset;
        int packed_offset;  ///< The sum of the sizes of the members before this one.
        Name type_name;
        Name name;
    };
    /// Its names hold until the descriptor gets another member.
    using Member = BasicMember<const char*>;
    /// Its names are positions in a block of texts, so that the loader has nothing to relocate in a table of them.
    using StoredMember = BasicMember<std::uint32_t>;

    FieldDesc();
    /// `describe` is called once and gives this descriptor its members.
    FieldDesc(unsigned short id, int size, const char* name, void (*describe)());
    ~FieldDesc();

    /// Appends a member, with copies of its names. Members beyond MAX_MEMBERS are not stored.
    void setup_member(MemberType type, int size, int size2, int count, int offset, const char* type_name,
                      const char* member_name, bool is_key);
    /// Makes `members` the member list without copying it. Table and names must outlive the descriptor.
    void setup_members(std::span<const StoredMember> members, int packed_size, const char* names);

    unsigned short id() const { return id_; }
    const char* name() const { return name_; }
    int size() const { return size_; }
    int packed_size() const { return packed_size_; }
    int member_count() const { return static_cast<int>(members_.size()); }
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

    /// Whether every double of the record is finite.
    bool isvalid(const void* record) const;
    /// Orders two records by their keys in declaration order: -1, 0 or 1. Characters are signed, the bytes of a text
    /// are not, and a NaN equals everything.
    int compare(const void* a, const void* b) const;

private:
    struct Storage;

    std::span<const StoredMember> members_;
    const char* names_ = "";
    std::unique_ptr<Storage> storage_;  // Only where setup_member() was called.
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
