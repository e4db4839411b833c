#include "utils/errorquery.h"

namespace {

constexpr std::int64_t IDS_PER_LANGUAGE = 3000;

std::int64_t key_of(int id, char lang) { return (lang - '0') * IDS_PER_LANGUAGE + id; }

}  // namespace

ErrorQuery* ErrorQuery::get_instance() {
    // Never deleted: a callback thread may still look a text up while the process runs its static destructors.
    static ErrorQuery* const instance = new ErrorQuery;
    return instance;
}

ErrorQuery::ErrorQuery() {
    for (const ErrorText& entry : library_error_texts()) texts_[key_of(entry.id, entry.lang)] = entry.text;
}

const char* ErrorQuery::get_error_msg(int id, char lang) const {
    const auto found = texts_.find(key_of(id, lang));
    return found != texts_.end() ? found->second : "Unknown Error";
}
