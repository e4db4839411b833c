#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <utility>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "base/membertype.h"

namespace KeloBase {

struct RecordMember {
    const char* name;
    MemberType type;
    std::uint16_t offset;
    std::uint16_t size;
};

template <class... Records>
struct RecordList {};

/// What is known of a structure at compile time. The record compiler specialises it for every structure that a
/// library sends, receives or hands to the customer:
///
///     static constexpr std::uint16_t id = 0x0400;          // of the record with this layout, if there is one
///     static constexpr RecordMember members[] = {...};     // in declaration order
///     using Slices = RecordList<...>;                      // of a record that also travels in parts
template <class Record>
struct RecordTraits;

/// Calls `visit.template operator()<I>()` for the index I of every member, unrolled.
template <class Record, class Visit>
inline void for_each_member(Visit visit) {
    [&]<std::size_t... I>(std::index_sequence<I...>) { (visit.template operator()<I>(), ...); }
    (std::make_index_sequence<std::size(RecordTraits<Record>::members)>());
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

namespace detail {

template <class Record>
inline void copy_by_members(char* to, const char* from) {
    std::memset(to, 0, sizeof(Record));
    for_each_member<Record>([to, from]<std::size_t I>() {
        constexpr RecordMember member = RecordTraits<Record>::members[I];
        std::size_t size = member.size;
        if constexpr (member.type == MEMBER_STRING) size = strnlen(from + member.offset, member.size - 1u);
        std::memcpy(to + member.offset, from + member.offset, size);
    });
}

#ifdef __SSE2__

/// What the bytes of a record are, in blocks of 16 with one bit a byte.
template <class Record>
struct ByteRoles {
    struct Block {
        std::uint16_t value, text, text_first, text_last;
    };
    Block blocks[(sizeof(Record) + 15) / 16] = {};

    constexpr ByteRoles() {
        for (const RecordMember& member : RecordTraits<Record>::members) {
            const bool is_text = member.type == MEMBER_STRING;
            for (unsigned i = 0, byte = member.offset; i < member.size; ++i, ++byte) {
                Block& block = blocks[byte / 16];
                const auto bit = static_cast<std::uint16_t>(1u << byte % 16);
                (is_text ? block.text : block.value) |= bit;
                if (is_text && i == 0) block.text_first |= bit;
                if (is_text && i + 1 == member.size) block.text_last |= bit;
            }
        }
    }
};

/// Zeroes every byte whose bit in the low 16 of `keep` is clear.
inline __m128i keep_bytes(__m128i bytes, unsigned keep) {
    __m128i spread = _mm_cvtsi32_si128(static_cast<int>(keep));
    spread = _mm_unpacklo_epi8(spread, spread);
    spread = _mm_unpacklo_epi16(spread, spread);
    spread = _mm_unpacklo_epi32(spread, spread);
    const __m128i bits = _mm_set1_epi64x(static_cast<long long>(0x8040201008040201));
    return _mm_and_si128(bytes, _mm_cmpeq_epi8(_mm_and_si128(spread, bits), bits));
}

/// One pass without a branch on the data. Take the bits of all bytes at which a text ends (its zeros and its last byte)
/// as one long number and subtract the bits at which texts begin: the borrows set just the bits of their characters.
template <class Record>
inline void copy_by_blocks(char* to, const char* from) {
    static constexpr ByteRoles<Record> roles;
    constexpr std::size_t count = std::size(roles.blocks);
    unsigned borrow = 0;
    unsigned kept_before = 0;
#pragma GCC unroll 20
    for (std::size_t i = 0; i < count; ++i) {
        const auto block = roles.blocks[i];
        // A last block that is not whole steps back into the one before it.
        const std::size_t back = 16 * i + 16 > sizeof(Record) ? 16 * i + 16 - sizeof(Record) : 0;
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + 16 * i - back));
        const auto zeros = static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
        const unsigned ends = (zeros >> back & block.text) | block.text_last;
        const unsigned difference = ends - block.text_first - borrow;
        borrow = difference >> 31;
        const unsigned keep = (difference & ~ends & block.text) | block.value;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 16 * i - back),
                         keep_bytes(bytes, back ? keep << back | kept_before >> (16 - back) : keep));
        kept_before = keep;
    }
}

#endif

}  // namespace detail

/// Writes the wire image of `record` to `image`, which need not be aligned: gaps and the bytes behind a text's end are
/// zero, and a text has at most its member's size minus one.
template <class Record>
inline void copy_record(void* image, const Record& record) {
    char* to = static_cast<char*>(image);
    const char* from = reinterpret_cast<const char*>(&record);
#ifdef __SSE2__
    if constexpr (sizeof(Record) >= 16) return detail::copy_by_blocks<Record>(to, from);
#endif
    detail::copy_by_members<Record>(to, from);
}

}  // namespace KeloBase
