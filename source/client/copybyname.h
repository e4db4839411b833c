#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <string_view>

#include "protocol/recordtraits.h"

namespace KeloBase {

/// For every member of `To`, the member of `From` with the same name in any letter case. A member without one of the
/// same form does not compile; only a text may be wider than its source.
template <class To, class From>
consteval auto plan_copy() {
    const auto upper = [](char letter) { return letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter; };
    std::array<CopyStep, std::size(RecordTraits<To>::members)> plan{};
    auto step = plan.begin();
    for (const RecordMember& to : RecordTraits<To>::members) {
        const RecordMember* from = std::ranges::find_if(RecordTraits<From>::members, [&](const RecordMember& member) {
            return std::ranges::equal(std::string_view(member.name), std::string_view(to.name), {}, upper, upper);
        });
        if (from == std::end(RecordTraits<From>::members) || from->type != to.type || from->size > to.size) {
            throw "a member has no source of the same name and form";
        }
        *step++ = {from->offset, to.offset, from->size, to.type == MEMBER_STRING};
    }
    return plan;
}

/// Fills `to` member by member; gaps and the bytes behind a text's end become zero.
template <class To, class From>
void copy_by_name(To& to, const From& from) {
    static constexpr auto PLAN = plan_copy<To, From>();
    run_copy<To, From, PLAN>(reinterpret_cast<char*>(&to), reinterpret_cast<const char*>(&from));
}

/// The other way: every member of a `Part`, whose image need not be aligned, goes as it is into the member of `whole`
/// with the same name. Texts are not terminated.
template <class Part, class Whole>
void patch_by_name(Whole& whole, const char* image) {
    for_each_member<Part>([&]<std::size_t I>() {
        constexpr CopyStep step = plan_copy<Part, Whole>()[I];
        std::memcpy(reinterpret_cast<char*>(&whole) + step.from, image + step.to, step.size);
    });
}

}  // namespace KeloBase
