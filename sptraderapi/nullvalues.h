#pragma once

// Whether a member of a record holds the value that stands for "none". A NaN does not.

#include <cfloat>
#include <climits>

namespace KELOSPAPI {

constexpr bool check_string_null(const char* value) { return *value == '\0'; }
constexpr bool check_int_null(int value) { return value == INT_MAX; }
constexpr bool check_int_null(long long value) { return value == LLONG_MAX; }
constexpr bool check_float_null(float value) { return value == FLT_MAX; }
constexpr bool check_float_null(double value) { return value == DBL_MAX; }
constexpr bool check_char_null(char value) { return value == '\0'; }

}  // namespace KELOSPAPI
