#include <gtest/gtest.h>

#include <string_view>

#include "utils/errorquery.h"

static std::string_view text(int id) { return ErrorQuery::get_instance()->get_error_msg(id, '0'); }

TEST(StockErrorTexts, AreGbk) {
    EXPECT_EQ(text(0), "ZEQ:\xd5\xfd\xc8\xb7");
    // Letters that are hexadecimal digits, directly behind a Chinese character.
    EXPECT_EQ(text(272), "ZEQ:\325\322\262\273\265\275ETF\307\345\265\245\320\305\317\242");
    EXPECT_TRUE(text(442).ends_with("\xcf\xde "));
}

TEST(StockErrorTexts, HaveNoGaps) {
    for (int id = -1; id < 600; ++id) {
        const bool known = (id >= 0 && id <= 6) || (id >= 256 && id <= 491);
        EXPECT_TRUE(text(id).starts_with(known ? "ZEQ:" : "Unknown Error")) << id;
    }
}
