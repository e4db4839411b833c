#include "network/socket/uri.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace KeloBase {
namespace {

// Takes everything before the first of `ends` off the front of `text`.
std::string take_until(std::string_view& text, std::string_view ends) {
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return std::string(taken);
}

bool skip(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

}  // namespace

Uri::Uri(std::string_view text) {
    protocol_ = take_until(text, ":");
    if (!skip(text, "://")) return;
    host_ = take_until(text, ":/");
    if (skip(text, ":")) {
        const long number = std::strtol(take_until(text, "/").c_str(), nullptr, 10);
        port_ = static_cast<int>(std::clamp<long>(number, INT_MIN, INT_MAX));
    }
    if (skip(text, "/")) path_ = text;
}

}  // namespace KeloBase
