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
    explicit ExtRouteTable(bool in_use) : to_ext_(in_use ? 2 * NUMBERS : 0) {}

    bool is_in_use() const { return !to_ext_.empty(); }

    void set(char exchange_id, const VazuSecurityIDType& security_id, bool to_ext) {
        if (const auto index = index_of(exchange_id, security_id)) to_ext_[*index] = to_ext;
    }

    bool CheckOrderExt(char exchange_id, const VazuSecurityIDType& security_id) const {
        const auto index = index_of(exchange_id, security_id);
        return index && to_ext_[*index];
    }

private:
    static constexpr std::size_t NUMBERS = 1'000'000;

    std::optional<std::size_t> index_of(char exchange_id, const VazuSecurityIDType& security_id) const {
        if (!is_in_use() || (exchange_id != '1' && exchange_id != '2')) return std::nullopt;
        VazuSecurityIDType terminated;
        KeloBase::set_text(terminated, KeloBase::text_of(security_id));
        const auto number = static_cast<std::uint32_t>(std::strtol(terminated, nullptr, 10));
        if (number == 0 || number >= NUMBERS) return std::nullopt;
        return (exchange_id == '2' ? NUMBERS : 0) + number;
    }

    std::vector<std::atomic<bool>> to_ext_;
};

}  // namespace KELOSTOCKAPI
