#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace KeloBase {

/// On which local address a receiver joins next. The addresses take turns in the order of their texts, loopback among
/// them, beginning with the second.
class AdapterRound {
public:
    explicit AdapterRound(std::vector<std::string> addresses) : addresses_(std::move(addresses)) {
        std::erase(addresses_, "");
        std::ranges::sort(addresses_);
        addresses_.erase(std::unique(addresses_.begin(), addresses_.end()), addresses_.end());
    }

    /// `interface` when it is one of them, else the one after the last choice. Null when there is none.
    const char* choose(std::string_view interface) {
        if (addresses_.empty()) return nullptr;
        const auto named = std::ranges::find(addresses_, interface);
        current_ = named != addresses_.end() ? static_cast<std::size_t>(named - addresses_.begin())
                                             : (current_ + 1) % addresses_.size();
        return addresses_[current_].c_str();
    }

private:
    std::vector<std::string> addresses_;
    std::size_t current_ = 0;
};

}  // namespace KeloBase
