#pragma once

// What the shared suites and the bench have to know of the stock library.

#include "front/dialect.h"
#include "traderapi.h"

/// A public structure by its short name: FIELD(InputOrder).
#define FIELD(Name) KELOSTOCKAPI::CKELOVazu##Name##Field

namespace stock_library {

using namespace KELOSTOCKAPI;
using Api = CKELOVazuTraderApi;
using Spi = CKELOVazuTraderSpi;

inline Api* create(const char* flow_path = nullptr, bool encrypt = false, char mode = '0',
                   const char* udp_local_address = nullptr, bool ext_route = false) {
    return Api::CreateVazuTraderApi(flow_path, encrypt, mode, udp_local_address, ext_route);
}

inline const front::Dialect& dialect() { return front::stock(); }

constexpr char VERSION[] = "4.1.6_20251211.10:50:00";
constexpr std::size_t RETURNS = 19;  ///< One more needs a higher soname.
constexpr char ERROR_PREFIX[] = "ZEQ:";
constexpr int ORDER_QUERY = 0x1035;
constexpr bool HAS_EXT_FRONT = true;
constexpr bool LEAVES_A_SILENT_FRONT = true;

/// The order statuses that do not count as "accepted" in the latency report.
constexpr char STATUS_UNKNOWN = '1', STATUS_WITHOUT_POINT = '0';

}  // namespace stock_library

namespace library = stock_library;
