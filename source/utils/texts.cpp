#include "utils/texts.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view WIDE_BLANK = "\xa1\xa1";

bool is_space(unsigned char character) { return std::isspace(character) != 0; }

bool is_blank(char character) { return character == ' ' || character == '\t'; }

void remove_leading_blanks(char* s, bool wide_too) {
    std::string_view rest = s;
    while (!rest.empty()) {
        const bool wide = wide_too && rest.starts_with(WIDE_BLANK);
        if (!wide && !is_blank(rest.front())) break;
        rest.remove_prefix(wide ? WIDE_BLANK.size() : 1);
    }
    std::memmove(s, rest.data(), rest.size() + 1);
}

void remove_trailing_blanks(char* s, bool wide_too) {
    std::string_view rest = s;
    while (!rest.empty()) {
        const bool wide = wide_too && rest.ends_with(WIDE_BLANK);
        if (!wide && !is_blank(rest.back())) break;
        rest.remove_suffix(wide ? WIDE_BLANK.size() : 1);
    }
    s[rest.size()] = '\0';
}

}  // namespace

bool check_digit_str(const char* s) { return s[std::strspn(s, "0123456789")] == '\0'; }

std::string& ltrim(std::string& s) {
    s.erase(s.begin(), std::find_if_not(s.begin(), s.end(), is_space));
    return s;
}

std::string& rtrim(std::string& s) {
    s.erase(std::find_if_not(s.rbegin(), s.rend(), is_space).base(), s.end());
    return s;
}

std::string& trim(std::string& s) { return ltrim(rtrim(s)); }

std::string& trim_cpp11(std::string& s) {
    s.erase(s.find_last_not_of(' ') + 1);
    return s.erase(0, s.find_first_not_of(' '));
}

void trim_left(char* s) { remove_leading_blanks(s, false); }

void trim_right(char* s) { remove_trailing_blanks(s, false); }

void trim_left_bank(char* s) { remove_leading_blanks(s, true); }

void trim_right_bank(char* s) { remove_trailing_blanks(s, true); }

char* strupr(char* s) {
    for (char* at = s; *at; ++at) *at = static_cast<char>(std::toupper(static_cast<unsigned char>(*at)));
    return s;
}

unsigned char min_char(const char* s) {
    if (!s) return 0;
    auto smallest = static_cast<signed char>(*s);
    for (; *s; ++s) smallest = std::min(smallest, static_cast<signed char>(*s));
    return static_cast<unsigned char>(smallest);
}

unsigned char max_char(const char* s) {
    signed char largest = 0;
    for (; s && *s; ++s) largest = std::max(largest, static_cast<signed char>(*s));
    return static_cast<unsigned char>(largest);
}

bool split(const std::string& s, char separator, std::vector<std::string>& out) {
    if (s.empty()) return false;
    const std::string text = s;  // `s` may be an element of `out`
    std::size_t start = 0;
    for (std::size_t end; (end = text.find(separator, start)) != text.npos; start = end + 1) {
        out.push_back(text.substr(start, end - start));
    }
    out.push_back(text.substr(start));
    return start > 0;
}

std::map<std::string, std::string> parse_db_str(const char* text) {
    constexpr std::size_t MAX_LENGTH = 255;
    std::vector<std::string> pieces;
    split(text, ';', pieces);

    std::map<std::string, std::string> pairs;
    for (const std::string& piece : pieces) {
        const std::size_t key = piece.find_first_not_of('=');
        const std::size_t equals = piece.find('=', key);
        if (equals == piece.npos) continue;
        pairs.emplace(piece.substr(key, std::min(equals - key, MAX_LENGTH)), piece.substr(equals + 1, MAX_LENGTH));
    }
    return pairs;
}
