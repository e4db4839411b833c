#include "../../sptraderapi/nullvalues.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace KELOSPAPI;

TEST(NullValues, AreTheGreatestOfEachOwnTypeAndNotZeroOrNaN) {
    EXPECT_TRUE(check_int_null(2147483647) && check_int_null(9223372036854775807LL));
    EXPECT_FALSE(check_int_null(0) || check_int_null(2147483647LL));
    EXPECT_TRUE(check_float_null(3.40282347e38f) && check_float_null(1.7976931348623157e308));
    EXPECT_FALSE(check_float_null(NAN) || check_float_null(std::nan("")) || check_float_null(HUGE_VAL));
    EXPECT_FALSE(check_float_null(0.0) || check_float_null(double{3.40282347e38f}));
    EXPECT_TRUE(check_string_null("") && check_char_null('\0'));
    EXPECT_FALSE(check_string_null(" ") || check_char_null('0'));
}

}  // namespace
