#include "utils/errorquery.h"

#include <gtest/gtest.h>

#include <climits>

std::span<const ErrorText> library_error_texts() {
    static constexpr ErrorText TEXTS[] = {
        {0, '0', "right"}, {1, '0', "replaced"}, {1, '0', "wrong"}, {0, '1', "second"}, {55568, '2', "last"},
    };
    return TEXTS;
}

TEST(ErrorQuery, FindsTextsByKey) {
    const ErrorText cases[] = {
        {0, '0', "right"},
        {1, '0', "wrong"},
        {0, '1', "second"},
        {55568, '2', "last"},
        {3000, '0', "second"},
        {-2999, '1', "wrong"},
        {2, '0', "Unknown Error"},
        {1, '1', "Unknown Error"},
        {-1, '0', "Unknown Error"},
        {55569, '2', "Unknown Error"},
        {0, '\0', "Unknown Error"},
        {INT_MAX, '2', "Unknown Error"},
        {INT_MIN, '\0', "Unknown Error"},
    };
    for (const auto& [id, lang, text] : cases) {
        EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(id, lang), text) << id << ' ' << int{lang};
    }
}
