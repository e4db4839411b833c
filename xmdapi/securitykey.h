#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/text.h"
#include "xmdapi_struct.h"

namespace KELOLEV1API {

/// Names a security in snapshots, filters and remembered subscriptions: the exchange byte, also 0, and the first 30
/// characters of the code. Its bytes are those of a subscription's leaf.
class SecurityKey {
public:
    /// `code` may be null, and needs no terminator behind its 30th character.
    SecurityKey(char exchange_id, const char* code) {
        security_.ExchangeID = exchange_id;
        KeloBase::set_text(security_.SecurityID, KeloBase::bounded_text(code, sizeof security_.SecurityID - 1));
    }

    /// Of a record's image, which need not be aligned. A market is an exchange with an empty code.
    template <class Record>
    static SecurityKey of(const char* image) {
        if constexpr (requires { &Record::MarketID; }) {
            return {image[offsetof(Record, MarketID)], nullptr};
        } else {
            return {image[offsetof(Record, ExchangeID)], image + offsetof(Record, SecurityID)};
        }
    }

    /// None for a negative count.
    static std::vector<SecurityKey> list(const char* const* codes, int count, char exchange_id) {
        std::vector<SecurityKey> keys;
        for (int i = 0; i < count; ++i) keys.emplace_back(exchange_id, codes[i]);
        return keys;
    }

    char exchange_id() const { return security_.ExchangeID; }
    std::string_view code() const { return security_.SecurityID; }
    const CKELOVazuSpecificSecurityField& record() const { return security_; }

    bool operator==(const SecurityKey& other) const { return std::memcmp(this, &other, sizeof other) == 0; }

    struct Hash {
        std::size_t operator()(const SecurityKey& key) const {
            std::uint64_t hash = 0;
            for (const std::uint64_t word : std::bit_cast<std::array<std::uint64_t, 4>>(key.security_)) {
                hash = (std::rotl(hash, 29) ^ word) * 0x9E3779B97F4A7C15;
            }
            return hash;
        }
    };

private:
    CKELOVazuSpecificSecurityField security_;
};

using SecuritySet = std::unordered_set<SecurityKey, SecurityKey::Hash>;

/// Adds all of `more` to `set`, or without memory none. The smaller one is moved; `more` is left with what both had.
inline void unite(SecuritySet& set, SecuritySet& more) {
    const std::size_t total = set.size() + more.size();
    SecuritySet& larger = set.size() < more.size() ? more : set;
    if (total >= larger.bucket_count()) larger.reserve(2 * total);
    if (&larger == &more) set.swap(more);
    set.merge(more);
}

}  // namespace KELOLEV1API
