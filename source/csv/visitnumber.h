#pragma once

#include <cstdint>

#include "base/membertype.h"

namespace KeloBase {

/// Calls `visit` with a zero of the C++ type of a number; does nothing for other member types.
template <class Visit>
void visit_number(MemberType type, Visit visit) {
    switch (type) {
    case MEMBER_U8: return visit(std::uint8_t{});
    case MEMBER_U16: return visit(std::uint16_t{});
    case MEMBER_U32: return visit(std::uint32_t{});
    case MEMBER_U64: return visit(std::uint64_t{});
    case MEMBER_I8: return visit(std::int8_t{});
    case MEMBER_I16: return visit(std::int16_t{});
    case MEMBER_I32: return visit(std::int32_t{});
    case MEMBER_I64: return visit(std::int64_t{});
    case MEMBER_FLOAT: return visit(float{});
    case MEMBER_DOUBLE: return visit(double{});
    default: return;
    }
}

}  // namespace KeloBase
