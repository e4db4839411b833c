#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <utility>

#include "base/membertype.h"

namespace KeloBase {

struct RecordMember {
    const char* name;
    MemberType type;
    std::uint16_t offset;
    std::uint16_t size;
};

/// What is known of a structure at compile time. The record compiler specialises it for every structure that a
/// library sends, receives or hands to the customer:
///
///     static constexpr std::uint16_t id = 0x0400;          // of the record with this layout, if there is one
///     static constexpr RecordMember members[] = {...};     // in declaration order
template <class Record>
struct RecordTraits;

/// Calls `visit.template operator()<I>()` for the index I of every member, unrolled.
template <class Record, class Visit>
inline void for_each_member(Visit visit) {
    [&]<std::size_t... I>(std::index_sequence<I...>) {
        (visit.template operator()<I>(), ...);
    }(std::make_index_sequence<std::size(RecordTraits<Record>::members)>());
}

/// Makes the last byte of every text zero.
template <class Record>
inline void terminate_texts(Record& record) {
    char* bytes = reinterpret_cast<char*>(&record);
    for_each_member<Record>([bytes]<std::size_t I>() {
        constexpr RecordMember member = RecordTraits<Record>::members[I];
        if constexpr (member.type == MEMBER_STRING) {
            // No store where none is needed: the line may be shared with the thread that received it.
            char& last = bytes[member.offset + member.size - 1];
            if (last != '\0') last = '\0';
        }
    });
}

/// Writes the wire image of `record` to `image`, which need not be aligned: gaps and the bytes behind a text's end are
/// zero, and a text has at most its member's size minus one.
template <class Record>
inline void copy_record(void* image, const Record& record) {
    char* to = static_cast<char*>(image);
    const char* from = reinterpret_cast<const char*>(&record);
    std::memset(to, 0, sizeof(Record));
    for_each_member<Record>([to, from]<std::size_t I>() {
        constexpr RecordMember member = RecordTraits<Record>::members[I];
        std::size_t size = member.size;
        if constexpr (member.type == MEMBER_STRING) size = strnlen(from + member.offset, member.size - 1u);
        std::memcpy(to + member.offset, from + member.offset, size);
    });
}

}  // namespace KeloBase
