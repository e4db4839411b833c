#pragma once

// The public interface as compiled programs know it. It must not be derived from the library's tables.

// clang-format off
//       name                  by        slots of Subscribe..., OnRspSub... and OnRtn...
#define EACH_KIND(KIND)                              \
    KIND(MarketData,           Security, 13,  5, 33) \
    KIND(PHMarketData,         Security, 15,  7, 34) \
    KIND(SpecialMarketData,    Security, 17,  9, 35) \
    KIND(SimplifyMarketData,   Security, 19, 11, 36) \
    KIND(IOPV,                 Security, 21, 13, 37) \
    KIND(SecurityStatus,       Security, 23, 15, 38) \
    KIND(MarketStatus,         Market,   25, 17, 39) \
    KIND(ImcParams,            Market,   27, 19, 40) \
    KIND(SPMarketData,         Security, 32, 24, 41) \
    KIND(SPSimplifyMarketData, Security, 34, 26, 42) \
    KIND(SPSecurityStatus,     Security, 36, 28, 43) \
    KIND(SPMarketStatus,       Market,   38, 30, 44) \
    KIND(RapidMarketData,      Security, 41, 45, 47)

//          name               row                slots of the request and of its callback
#define EACH_INQUIRY(INQUIRY)                             \
    INQUIRY(MarketData,        MarketData,        29, 21) \
    INQUIRY(PHMarketData,      PHMarketData,      30, 22) \
    INQUIRY(SpecialMarketData, SpecialMarketData, 31, 23) \
    INQUIRY(SPMarketData,      MarketData,        40, 32)
// clang-format on
