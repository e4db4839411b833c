#pragma once

#include <cstdint>

#include "base/membertype.h"

// Every header of records includes this one, so it includes next to nothing.

namespace KeloBase {

class FieldDesc;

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

/// Its names are positions in a block of texts, so that the loader has nothing to relocate in a table of them.
using StoredMember = BasicMember<std::uint32_t>;

/// A record's members in declaration order.
struct MemberTable {
    const StoredMember* members;
    int count;

    const StoredMember* begin() const { return members; }
    const StoredMember* end() const { return members + count; }
};

/// Whether every double of the record is finite.
bool all_finite(MemberTable table, const void* record);

/// Orders two records by their keys: -1, 0 or 1. Characters are signed, the bytes of a text are not, and a NaN equals
/// everything.
int compare_keys(MemberTable table, const void* a, const void* b);

}  // namespace KeloBase
