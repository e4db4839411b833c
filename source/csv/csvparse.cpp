#include "csv/csvparse.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "base/hex.h"
#include "base/runtimeerror.h"
#include "base/text.h"

namespace KeloBase {

namespace {

constexpr std::size_t MAX_TITLE = 127;
constexpr std::size_t MAX_WORD = 4096;

enum class Read { ROW, BROKEN, END };

/// Reads through the next '\n' (with `csv`, the next one outside quotes) and gives the text before the first line end
/// or zero byte. BROKEN when that text has `size` characters or more, or the file ends inside quotes.
Read read_row(FILE* file, std::size_t size, bool csv, std::string& row) {
    enum { CELL_START, PLAIN, QUOTED, BEHIND_QUOTE, IGNORED } state = CELL_START;
    row.clear();
    int c = std::getc(file);
    if (c == EOF) return Read::END;
    for (; c != EOF && (c != '\n' || state == QUOTED); c = std::getc(file)) {
        if (state == IGNORED || c == '\0' || (c == '\r' && state != QUOTED)) {
            state = IGNORED;
            continue;
        }
        if (state == QUOTED) {
            if (c == '"') state = BEHIND_QUOTE;
        } else if (csv && c == '"' && state != PLAIN) {
            state = QUOTED;
        } else {
            state = c == ',' ? CELL_START : PLAIN;
        }
        if (row.size() < size) row += static_cast<char>(c);
    }
    return row.size() < size && state != QUOTED ? Read::ROW : Read::BROKEN;
}

/// Takes a quoted word from the front of `rest`.
std::string take_quoted(std::string_view& rest) {
    std::string word;
    for (rest.remove_prefix(1); !rest.empty(); rest.remove_prefix(1)) {
        if (rest.front() == '"') {
            rest.remove_prefix(1);
            if (!rest.starts_with('"')) break;
        }
        word += rest.front();
    }
    return word;
}

std::string take_plain(std::string_view& rest) {
    std::string word(rest.substr(0, rest.find(',')));
    rest.remove_prefix(word.size());
    return word;
}

std::string with_quotes(std::string_view word) {
    std::string text = "\"";
    for (const char c : word) text.append(c == '"' ? 2 : 1, c);
    return text + '"';
}

void report_wrong_format() { report_runtime_error("csv in wrong format", 126, "../../source/csv/csvparse"); }

void fill_text(char* out, std::size_t size, std::string_view text) {
    if (size > 0) std::fill(out + text.copy(out, size - 1), out + size, '\0');
}

bool has_index(const std::vector<std::string>& cells, int i) {
    return i >= 0 && static_cast<std::size_t>(i) < cells.size();
}

/// False when `hex` has not two digits for every byte.
template <class Real>
bool read_raw_bytes(std::string_view hex, Real& out) {
    unsigned char bytes[sizeof out] = {};
    if (hex.size() < 2 * sizeof out) return false;
    for (std::size_t i = 0; i < sizeof out; ++i) {
        const char* digits = &hex[2 * i];
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2) return false;
    }
    std::memcpy(&out, bytes, sizeof out);
    return true;
}

template <class Real>
bool read_real(const std::string* cell, Real& out) {
    if (!cell) return false;
    const std::size_t mark = cell->find('@');
    if (cell->empty()) {
        out = std::numeric_limits<Real>::max();
    } else if (mark == cell->npos || !read_raw_bytes(std::string_view(*cell).substr(mark + 1), out)) {
        out = static_cast<Real>(std::strtod(cell->c_str(), nullptr));
    }
    return true;
}

template <int DECIMALS, class Real>
std::string real_text(Real value) {
    if (value == std::numeric_limits<Real>::max()) return {};
    char text[std::numeric_limits<Real>::max_exponent10 + DECIMALS + 3];  // 3: the sign, the units and the point
    char* end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, DECIMALS).ptr;
    return std::string(text, end) + '@' + to_hex(&value, sizeof value);
}

}  // namespace

bool CSVParse::import_title(FILE* file) {
    if (!import_row(file, titles_)) return false;
    for (std::string& title : titles_) title.resize(std::min(title.size(), MAX_TITLE));
    return !titles_.empty();
}

bool CSVParse::import_content(FILE* file) {
    if (!import_row(file, values_)) return false;
    if (values_.size() == titles_.size()) return true;
    report_wrong_format();
    return false;
}

bool CSVParse::import_row(FILE* file, Cells& cells) {
    std::string row;
    Read result;
    do {
        result = read_row(file, line_size_, true, row);
    } while (result == Read::ROW && row.empty());

    if (result == Read::ROW) parse_token(row, cells);
    if (result == Read::BROKEN) {
        cells.clear();
        report_wrong_format();
    }
    return result == Read::ROW;
}

/// A word that is too long, or has something behind its closing quote, is dropped with the rest of the row.
void CSVParse::parse_token(std::string_view row, Cells& cells) {
    cells.clear();
    for (;; row.remove_prefix(1)) {
        const bool in_quotes = row.starts_with('"');
        quote_ |= in_quotes;
        std::string word = in_quotes ? take_quoted(row) : take_plain(row);
        if (word.size() > MAX_WORD || !(row.empty() || row.front() == ',')) return;
        cells.push_back(std::move(word));
        if (row.empty()) return;
    }
}

void CSVParse::export_title(FILE* file) const { export_row(file, titles_, 0); }

void CSVParse::export_content(FILE* file) const {
    for (std::size_t first = 0; !titles_.empty() && first < values_.size(); first += titles_.size()) {
        std::fputc('\n', file);
        export_row(file, values_, first);
    }
}

void CSVParse::export_row(FILE* file, const Cells& cells, std::size_t first) const {
    const std::size_t end = std::min(first + titles_.size(), cells.size());
    for (std::size_t i = first; i < end; ++i) {
        const std::string& cell = cells[i];
        const bool makes_empty_line = cell.empty() && end - first == 1;  // which the reader would skip
        const bool in_quotes = quote_ || makes_empty_line || cell.find_first_of(",\"\r\n") != cell.npos;
        if (i > first) std::fputc(',', file);
        std::fputs(in_quotes ? with_quotes(cell).c_str() : cell.c_str(), file);
    }
}

bool CSVParse::read_line(FILE* file, char* buffer, int size) {
    if (size <= 0) return false;
    std::string line;
    const bool read = read_row(file, static_cast<std::size_t>(size), false, line) == Read::ROW;
    fill_text(buffer, static_cast<std::size_t>(size), read ? line : "");
    return read;
}

int CSVParse::get_field_index(const char* title) const {
    const auto found = std::find(titles_.begin(), titles_.end(), title);
    return found != titles_.end() ? static_cast<int>(found - titles_.begin()) : -1;
}

bool CSVParse::set_title(int i, const char* title) {
    if (i != get_field_size() || values_.size() != titles_.size()) return false;
    titles_.emplace_back(bounded_text(title, MAX_TITLE));
    values_.emplace_back();
    return true;
}

bool CSVParse::get_vale_by_index(bool title, int i, char* out, std::size_t size) const {
    if (title ? !has_index(titles_, i) : !value_at(i)) return false;
    fill_text(out, size, (title ? titles_ : values_)[static_cast<std::size_t>(i)]);
    return true;
}

bool CSVParse::get_field_value(int i, char& out) const {
    const std::string* cell = value_at(i);
    if (cell) out = *cell->c_str();
    return cell != nullptr;
}

bool CSVParse::get_field_value(int i, float& out) const { return read_real(value_at(i), out); }

bool CSVParse::get_field_value(int i, double& out) const { return read_real(value_at(i), out); }

bool CSVParse::set_field_value(int i, char value) { return set_field_value(i, bounded_text(&value, 1)); }

bool CSVParse::set_field_value(int i, std::string_view value) {
    if (!has_index(values_, i)) return false;
    values_[static_cast<std::size_t>(i)] = value;
    return true;
}

bool CSVParse::set_field_value(int i, float value) { return set_field_value(i, real_text<8>(value)); }

bool CSVParse::set_field_value(int i, double value) { return set_field_value(i, real_text<10>(value)); }

const std::string* CSVParse::value_at(int i) const {
    return has_index(titles_, i) && has_index(values_, i) ? &values_[static_cast<std::size_t>(i)] : nullptr;
}

}  // namespace KeloBase
