#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <vector>

#include "base/text.h"
#include "traderapi_struct.h"

namespace KELOSTOCKAPI {

/// The securities whose orders go to the ext front: those of the exchanges '1' and '2', by the number with which their
/// id begins. Any thread.
class ExtRouteTable {
public:
    /// A table that is not in use takes no memory and names nothing.
    explicit ExtRouteTable(bool in_use) : words_(in_use ? 2 * NUMBERS / BITS : 0) {}

    bool is_in_use() const { return !words_.empty(); }

    void set(char exchange_id, const VazuSecurityIDType& security_id, bool to_ext) {
        const auto index = index_of(exchange_id, security_id);
        if (!index) return;
        if (to_ext) {
            words_[*index / BITS] |= bit(*index);
        } else {
            words_[*index / BITS] &= ~bit(*index);
        }
    }

    bool CheckOrderExt(char exchange_id, const VazuSecurityIDType& security_id) const {
        const auto index = index_of(exchange_id, security_id);
        return index && (words_[*index / BITS] & bit(*index));
    }

private:
    static constexpr std::size_t NUMBERS = 1'000'000;
    static constexpr std::size_t BITS = 64;

    static std::uint64_t bit(std::size_t index) { return std::uint64_t{1} << index % BITS; }

    std::optional<std::size_t> index_of(char exchange_id, const VazuSecurityIDType& security_id) const {
        if (!is_in_use() || (exchange_id != '1' && exchange_id != '2')) return std::nullopt;
        VazuSecurityIDType terminated;
        KeloBase::set_text(terminated, KeloBase::text_of(security_id));
        const auto number = static_cast<std::uint32_t>(std::strtol(terminated, nullptr, 10));
        if (number == 0 || number >= NUMBERS) return std::nullopt;
        return (exchange_id == '2' ? NUMBERS : 0) + number;
    }

    std::vector<std::atomic<std::uint64_t>> words_;
};

}  // namespace KELOSTOCKAPI
