#pragma once

// What the shared suites and the bench have to know of the options library.

#include "front/dialect.h"
#include "sptraderapi.h"

/// A public structure by its short name: FIELD(InputOrder).
#define FIELD(Name) KELOSPAPI::CKELOVazuSP##Name##Field

namespace options_library {

using namespace KELOSPAPI;
using Api = CKELOVazuSPTraderApi;
using Spi = CKELOVazuSPTraderSpi;

inline Api* create(const char* flow_path = nullptr, bool encrypt = false, char mode = '0',
                   const char* udp_local_address = nullptr, bool /*ext_route*/ = false) {
    return Api::CreateVazuSPTraderApi(flow_path, encrypt, mode, udp_local_address);
}

inline const front::Dialect& dialect() { return front::options(); }

constexpr char VERSION[] = "1.3.4_20230908.10:00:00";
constexpr std::size_t RETURNS = 28;  ///< One more needs a higher soname.
constexpr char ERROR_PREFIX[] = "REZUV:";
constexpr int ORDER_QUERY = 0x1014;
constexpr bool HAS_EXT_FRONT = false;
constexpr bool LEAVES_A_SILENT_FRONT = false;

/// The order statuses that do not count as "accepted" in the latency report.
constexpr char STATUS_UNKNOWN = '0', STATUS_WITHOUT_POINT = '7';

}  // namespace options_library

namespace library = options_library;
