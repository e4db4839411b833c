// Only compiled: the header must stand alone as C++11.
#include "traderapi_struct.h"

#include <type_traits>

static_assert(std::is_pod<KELOSTOCKAPI::CKELOVazuInputOrderField>::value, "customers fill it with memset");
