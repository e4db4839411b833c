#pragma once

// All that can be subscribed to or asked for. A kind's line gives two methods, five transaction ids, three callbacks
// and a filter; the signature of OnRtn<name> tells its record.

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "client/callbacks.h"
#include "records/market-data/traits.h"
#include "securitykey.h"
#include "xmdapi.h"

// clang-format off
//       name                  base    by        datagram  '\0' means  after silence
#define KELO_MD_KINDS(KIND)                                                     \
    KIND(MarketData,           0x3000, Security, 0x3004,   "124",      EMPTIED) \
    KIND(PHMarketData,         0x3005, Security, 0x3009,   "124",      EMPTIED) \
    KIND(SpecialMarketData,    0x300a, Security, 0x300e,   "124",      EMPTIED) \
    KIND(SimplifyMarketData,   0x6000, Security, NONE,     "",         KEPT)    \
    KIND(SecurityStatus,       0x6005, Security, 0x6009,   "124",      KEPT)    \
    KIND(MarketStatus,         0x600a, Market,   0x600e,   "128a",     KEPT)    \
    KIND(ImcParams,            0x600f, Market,   0x6013,   "128a",     KEPT)    \
    KIND(IOPV,                 0x6014, Security, 0x6018,   "124",      KEPT)    \
    KIND(SPMarketData,         0x8000, Security, 0x8004,   "124",      EMPTIED) \
    KIND(SPSimplifyMarketData, 0x8005, Security, NONE,     "",         KEPT)    \
    KIND(SPSecurityStatus,     0x800a, Security, 0x800e,   "124",      KEPT)    \
    KIND(SPMarketStatus,       0x800f, Market,   0x8013,   "128a",     KEPT)    \
    KIND(RapidMarketData,      0xa000, Security, 0xa000,   "12",       KEPT)

//          name               request  the customer's structure
#define KELO_MD_INQUIRIES(INQUIRY)                                \
    INQUIRY(MarketData,        0x300f,  InquiryMarketData)        \
    INQUIRY(PHMarketData,      0x3011,  InquiryMarketData)        \
    INQUIRY(SpecialMarketData, 0x3013,  InquirySpecialMarketData) \
    INQUIRY(SPMarketData,      0x8014,  InquiryMarketData)
// clang-format on

namespace KELOLEV1API {

constexpr std::uint16_t VAZU_TID_ReqGetConnectionInfo = 0x1000;
constexpr std::uint16_t VAZU_TID_ReqUserLogin = 0x1002;
constexpr std::uint16_t VAZU_TID_ReqUserLogout = 0x1004;

constexpr std::uint16_t answer_to(int request_id) { return static_cast<std::uint16_t>(request_id + 1); }

/// The distance of a request's transaction id from its kind's base.
enum Verb : int { SUBSCRIBE = 0, UNSUBSCRIBE = 2 };

struct Kind {
    enum AfterSilence { EMPTIED, KEPT };

    std::uint16_t base;

    // For a multicast group.
    int datagram;  ///< the type in front of the record
    std::string_view usual_exchanges;
    AfterSilence after_silence;
    std::uint16_t field_id;
    std::uint16_t size;
    SecurityKey (*key_of)(const char* image);

    constexpr std::uint16_t request_id(Verb verb) const { return static_cast<std::uint16_t>(base + verb); }
    constexpr std::uint16_t answer_id(Verb verb) const { return answer_to(request_id(verb)); }
    constexpr std::uint16_t return_id() const { return static_cast<std::uint16_t>(base + 4); }
    constexpr bool has(std::uint16_t transaction_id) const {
        return transaction_id >= base && transaction_id <= return_id();
    }
};

namespace kind {

template <auto Callback, class Record = KeloBase::routes::RecordOf<Callback>>
consteval Kind make(std::uint16_t base, int datagram, std::string_view usual, Kind::AfterSilence after_silence) {
    return {base,
            datagram,
            usual,
            after_silence,
            KeloBase::RecordTraits<Record>::id,
            sizeof(Record),
            SecurityKey::of<Record>};
}

/// The `datagram` of a kind that no group carries.
constexpr int NONE = -1;

#define KIND(Name, base, By, datagram, usual, after_silence) \
    inline constexpr Kind Name = make<&CKELOVazuXMdSpi::OnRtn##Name>(base, datagram, usual, Kind::after_silence);
KELO_MD_KINDS(KIND)
#undef KIND

#define KIND(Name, ...) &Name,
inline constexpr const Kind* ALL[] = {KELO_MD_KINDS(KIND)};
#undef KIND

}  // namespace kind

/// Derived data comes from derive servers or a derive group, all the rest from a front or the level-1 group.
constexpr bool is_derived(const Kind& kind) { return &kind == &kind::RapidMarketData; }

}  // namespace KELOLEV1API
