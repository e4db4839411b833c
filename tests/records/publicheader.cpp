// Only compiled: each header must stand alone as C++11, and beside the others. FIRST_HEADER is each in turn.
#include FIRST_HEADER

#include <cstddef>
#include <type_traits>

#include "sptraderapi_struct.h"
#include "traderapi_struct.h"
#include "xmdapi_struct.h"

static_assert(std::is_pod<KELOSTOCKAPI::CKELOVazuInputOrderField>::value, "customers fill it with memset");

static_assert(offsetof(KELOSTOCKAPI::CKELOVazuExchangeField, EXCHANGEID) == 0, "stock results are in capitals");
static_assert(offsetof(KELOSPAPI::CKELOVazuSPExchangeField, ExchangeID) == 0, "options results are not");
static_assert(offsetof(KELOSPAPI::CKELOVazuSPCondOrderField, InsertUserID) == 749,
              "behind a wider text than the row's");
static_assert(offsetof(KELOLEV1API::CKELOVazuRspUserLoginField, FrontID) == 36, "no request id before it");
static_assert(std::is_same<decltype(KELOLEV1API::CKELOVazuMarketDataField::Volume), long long>::value, "for %lld");
static_assert(std::is_same<KELOSTOCKAPI::VazuSearchOrderParam2Type, KELOSTOCKAPI::VazuInvestorIDType>::value &&
                  std::is_same<KELOSPAPI::VazuSearchOrderParam1Type, KELOSPAPI::VazuInvestorIDType>::value,
              "a customer may spell the type of a filter's member by its position");
