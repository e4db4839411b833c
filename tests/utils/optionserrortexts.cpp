#include <gtest/gtest.h>

#include <string_view>

#include "utils/errorquery.h"

static std::string_view text(int id, char lang = '0') { return ErrorQuery::get_instance()->get_error_msg(id, lang); }

TEST(OptionsErrorTexts, AreGbkOrEnglish) {
    EXPECT_EQ(text(0), "REZUV:\xd5\xfd\xc8\xb7");
    EXPECT_EQ(
        text(37099),
        "REZUV:\xb2\xf0\xb7\xd6\xd7\xe9\xba\xcf\xb1\xa8\xb5\xa5\xb2\xbb\xc4\xdc\xd4\xd9\xb2\xf0\xb7\xd6");  // 拆分组合报单不能再拆分
    EXPECT_EQ(text(61568), "REZUV:\xbd\xbb\xd2\xd7\xcb\xf9\xce\xb4\xb3\xf5\xca\xbc\xbb\xaf");  // 交易所未初始化
    EXPECT_EQ(text(0, '2'), "REZUV:OK");
    EXPECT_EQ(text(13312, '2'), "REZUV:Invalid Request Field");
    for (const std::string_view none : {text(1, '2'), text(9), text(37096)}) EXPECT_EQ(none, "Unknown Error");
}

TEST(OptionsErrorTexts, NoneHidesAnother) {
    EXPECT_EQ(library_error_texts().size(), 359u);
    for (const ErrorText& entry : library_error_texts()) {
        EXPECT_EQ(text(entry.id, entry.lang).data(), entry.text) << entry.id;
        EXPECT_TRUE(text(entry.id, entry.lang).starts_with("REZUV:")) << entry.id;
    }
}
