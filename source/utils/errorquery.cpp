#include "utils/errorquery.h"

#include <algorithm>
#include <cstdint>

namespace {

constexpr std::int64_t IDS_PER_LANGUAGE = 3000;

std::int64_t key_of(int id, char lang) { return (lang - '0') * IDS_PER_LANGUAGE + id; }

}  // namespace

ErrorQuery* ErrorQuery::get_instance() {
    static ErrorQuery instance;
    return &instance;
}

const char* ErrorQuery::get_error_msg(int id, char lang) const {
    const std::span<const ErrorText> texts = library_error_texts();
    const auto found = std::find_if(texts.rbegin(), texts.rend(), [key = key_of(id, lang)](const ErrorText& entry) {
        return key_of(entry.id, entry.lang) == key;
    });
    return found != texts.rend() ? found->text : "Unknown Error";
}
