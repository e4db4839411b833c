#pragma once

#include <algorithm>
#include <array>
#include <bit>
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

/// How one member gets from a structure into another.
struct CopyStep {
    std::uint16_t from;
    std::uint16_t to;
    std::uint16_t size;
    bool is_text;
};

namespace detail {

/// Copies a text of at most `Length` characters over zeros, and looks no further than its end: long texts are mostly
/// empty. `Room` bytes may be read, and those behind the text zeroed again.
template <std::size_t Length, std::size_t Room>
[[gnu::always_inline]] inline void copy_text(char* to, const char* from) {
#ifdef __SSE2__
    if constexpr (Room >= (Length + 15) / 16 * 16) {
        static constexpr std::int32_t ONES_THEN_ZEROS[8] = {-1, -1, -1, -1};
        const char* const ones_end = reinterpret_cast<const char*>(ONES_THEN_ZEROS) + 16;
        for (std::size_t at = 0; at < Length; at += 16) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + at));
            const auto zeros = static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
            const int kept = std::countr_zero(zeros | 1u << std::min<std::size_t>(Length - at, 16));
            const __m128i mask = _mm_loadu_si128(reinterpret_cast<const __m128i*>(ones_end - kept));
            _mm_storeu_si128(reinterpret_cast<__m128i*>(to + at), _mm_and_si128(bytes, mask));
            if (kept < 16) break;
        }
        return;
    }
#endif
    for (std::size_t i = 0; i < Length && from[i] != '\0'; ++i) to[i] = from[i];
}

}  // namespace detail

/// Writes a `To` from a `From`, neither of which need be aligned, by a constant plan with a step for each member of
/// `To`, in its order. Gaps and the bytes behind a text's end are zero, and a text has at most its source's size minus
/// one.
template <class To, class From, const auto& Plan>
inline void run_copy(char* to, const char* from) {
    // Not one memset: at these sizes the instruction that the compiler picks for it takes longer than all the rest.
#pragma GCC unroll 128
    for (std::size_t at = 0; at < sizeof(To); at += 16)
        std::memset(to + at, 0, std::min<std::size_t>(16, sizeof(To) - at));
    for_each_member<To>([to, from]<std::size_t I>() {
        constexpr CopyStep STEP = Plan[I];
        if constexpr (STEP.is_text) {
            constexpr std::size_t ROOM = std::min(sizeof(To) - STEP.to, sizeof(From) - STEP.from);
            detail::copy_text<STEP.size - 1u, ROOM>(to + STEP.to, from + STEP.from);
        } else {
            std::memcpy(to + STEP.to, from + STEP.from, STEP.size);
        }
    });
}

/// Writes the wire image of `record` to `image`, as `run_copy` does.
template <class Record>
inline void copy_record(void* image, const Record& record) {
    static constexpr auto PLAN = [] {
        std::array<CopyStep, std::size(RecordTraits<Record>::members)> plan{};
        std::ranges::transform(RecordTraits<Record>::members, plan.begin(), [](const RecordMember& member) {
            return CopyStep{member.offset, member.offset, member.size, member.type == MEMBER_STRING};
        });
        return plan;
    }();
    run_copy<Record, Record, PLAN>(static_cast<char*>(image), reinterpret_cast<const char*>(&record));
}

}  // namespace KeloBase
