#pragma once

#include <cstdint>

namespace KeloBase {

/// The form of a record's member.
enum MemberType : std::uint8_t {
    MEMBER_U8 = 1,
    MEMBER_U16,
    MEMBER_U32,
    MEMBER_U64,
    MEMBER_I8,
    MEMBER_I16,
    MEMBER_I32,
    MEMBER_I64,
    MEMBER_FLOAT,
    MEMBER_DOUBLE,
    MEMBER_CHAR,
    MEMBER_STRING,
};

}  // namespace KeloBase
