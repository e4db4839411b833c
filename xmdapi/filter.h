#pragma once

#include <bitset>
#include <string_view>

#include "securitykey.h"

namespace KELOLEV1API {

/// Which records of one kind pass: whole exchanges (or markets) and, apart from them, single securities.
///
/// A request is a filter too. It is made before any lock is taken, and then added or removed in one short step.
class Filter {
public:
    Filter() = default;

    /// The whole of each of these exchanges.
    explicit Filter(std::string_view exchange_ids) {
        for (const char id : exchange_ids) exchanges_.set(index(id));
    }

    Filter(const char* const* codes, int count, char exchange_id) {
        for (const SecurityKey& key : SecurityKey::list(codes, count, exchange_id)) {
            if (key.code().empty() || key.code() == "00000000") {
                exchanges_.set(index(exchange_id));
            } else {
                securities_.insert(key);
            }
        }
    }

    bool passes(const SecurityKey& key) const {
        return exchanges_[index(key.exchange_id())] || securities_.contains(key);
    }

    /// Takes `request` apart. Without memory nothing changes.
    void add(Filter& request) {
        unite(securities_, request.securities_);
        exchanges_ |= request.exchanges_;
    }

    void remove(const Filter& request) {
        exchanges_ &= ~request.exchanges_;
        for (const SecurityKey& key : request.securities_) securities_.erase(key);
    }

private:
    static unsigned char index(char exchange_id) { return static_cast<unsigned char>(exchange_id); }

    std::bitset<256> exchanges_;
    SecuritySet securities_;
};

}  // namespace KELOLEV1API
