#include "statement.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <sstream>
#include <utility>

namespace RecordCompiler {
namespace {

bool is_space(char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; }
bool is_letter(char c) { return std::isalpha(static_cast<unsigned char>(c)) != 0; }
bool is_name_part(char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0 || c == '_'; }
bool is_mark(char c) { return c == '*' || c == ':' || c == '=' || c == '+'; }

/// `text` begins with the comment's mark.
std::string comment_text(std::string_view text) { return std::string(text.substr(text.starts_with("# ") ? 2 : 1)); }

/// Words end at blanks; a mark is a word of its own. A comment behind them belongs to the last.
void append_words(Statement& statement, std::string_view whole_line, int line) {
    const std::string_view text = whole_line.substr(0, whole_line.find('#'));
    for (std::size_t begin = 0, end; begin < text.size(); begin = end) {
        end = begin + 1;
        if (is_space(text[begin])) continue;
        while (!is_mark(text[begin]) && end < text.size() && !is_space(text[end]) && !is_mark(text[end])) ++end;
        statement.append(std::string(text.substr(begin, end - begin)), line);
    }
    if (text.size() < whole_line.size() && !std::all_of(text.begin(), text.end(), is_space)) {
        statement.set_last_remark(comment_text(whole_line.substr(text.size())));
    }
}

}  // namespace

Place Statement::place() const { return {file_, words_[std::min(next_, words_.size() - 1)].line}; }

bool Statement::accept(std::string_view word) {
    if (peek() != word) return false;
    ++next_;
    return true;
}

std::string Statement::word(const std::string& what) {
    if (done()) expected(what);
    return words_[next_++].text;
}

std::string Statement::name(const std::string& what) {
    const std::string_view text = peek();
    if (done() || !is_letter(text[0]) || !std::all_of(text.begin(), text.end(), is_name_part)) expected(what);
    return word(what);
}

int Statement::number(const std::string& what, int least, int most) {
    std::string_view digits = peek();
    const bool hex = digits.starts_with("0x");
    if (hex) digits.remove_prefix(2);
    int value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, hex ? 16 : 10);
    if (error != std::errc() || end != digits.data() + digits.size() || value < least || value > most) {
        expected(what + " (" + std::to_string(least) + " to " + std::to_string(most) + ")");
    }
    ++next_;
    return value;
}

void Statement::expected(const std::string& what) const {
    throw Error(place(), "expected " + what + (done() ? " at the end" : ", not '" + std::string(peek()) + "'"));
}

RecordFile read_statements(const std::string& path, const std::string& text) {
    RecordFile file{path, {}, {}};
    Comment comment;
    std::istringstream lines(text);
    int number = 0;
    for (std::string line; std::getline(lines, line);) {
        ++number;
        while (!line.empty() && is_space(line.back())) line.pop_back();
        if (line.empty()) {
            if (file.statements.empty() && file.heading.empty()) file.heading = comment;
            comment.clear();
        } else if (line[0] == '#') {
            comment.push_back(comment_text(line));
        } else {
            if (!is_space(line[0])) file.statements.emplace_back(path, std::exchange(comment, {}));
            if (file.statements.empty()) throw Error({path, number}, "an indented line needs a statement above it");
            append_words(file.statements.back(), line, number);
        }
    }
    return file;
}

}  // namespace RecordCompiler
