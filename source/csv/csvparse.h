#pragma once

#include <concepts>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

namespace KeloBase {

/// Reads and writes a CSV file: its titles, and one row at a time. One thread at a time.
///
///     CSVParse csv(false, 4096);
///     if (!csv.import_title(file)) return;
///     while (csv.import_content(file)) csv.get_field_value(csv.get_field_index("Price"), price);
///
/// An empty cell stands for the null value of a type: the largest number, or a zero byte. Every function that takes an
/// index is false, and does nothing, when there is no such cell.
class CSVParse {
public:
    /// With `quote`, every cell is written in quotes; reading a quoted cell turns that on. Without, only a cell that
    /// could not be read back otherwise. A row that is read may have `line_size` - 1 characters, a cell 4096.
    CSVParse(bool quote, unsigned line_size) : quote_(quote), line_size_(line_size) {}

    /// Both take the next row that is not empty; inside quotes it goes on over line ends. They are false at the end of
    /// the file, and false with a RuntimeError line for a row that is too long, that ends inside quotes, or whose
    /// values are not as many as the titles. The next call goes on behind that row.
    bool import_title(FILE* file);
    bool import_content(FILE* file);

    /// The titles have no line end behind them: each row begins with one.
    void export_title(FILE* file) const;
    void export_content(FILE* file) const;

    /// Reads one line, up to its first '\r' or '\n'. False at the end of the file, and for a line of more than
    /// `size` - 1 characters, which is skipped.
    static bool read_line(FILE* file, char* buffer, int size);

    int get_field_size() const { return static_cast<int>(titles_.size()); }

    /// -1 when there is no such title.
    int get_field_index(const char* title) const;

    /// Appends a column with an empty cell: `i` must be the number of titles and of values. Titles are cut to 127
    /// characters.
    bool set_title(int i, const char* title);

    /// These fill the `size` bytes at `out`: at most `size` - 1 characters, then zeros.
    bool get_vale_by_index(bool title, int i, char* out, std::size_t size) const;
    bool get_field_name(int i, char* out, std::size_t size) const { return get_vale_by_index(true, i, out, size); }
    bool get_field_value(int i, char* out, std::size_t size) const { return get_vale_by_index(false, i, out, size); }

    /// Integers are cut to their width. Where the cell is no number, unsigned and 64-bit ones keep their value, other
    /// numbers become 0.
    template <std::integral T>
    bool get_field_value(int i, T& out) const;
    bool get_field_value(int i, char& out) const;
    bool get_field_value(int i, float& out) const;
    bool get_field_value(int i, double& out) const;

    template <std::integral T>
    bool set_field_value(int i, T value) {
        return set_field_value(i, value == std::numeric_limits<T>::max() ? std::string() : std::to_string(value));
    }
    bool set_field_value(int i, char value);
    bool set_field_value(int i, std::string_view value);

    /// Written in decimal, then '@' and the value's bytes in hexadecimal, from which it is read back bit for bit.
    bool set_field_value(int i, float value);
    bool set_field_value(int i, double value);

private:
    using Cells = std::vector<std::string>;

    bool import_row(FILE* file, Cells& cells);
    void parse_token(std::string_view row, Cells& cells);
    void export_row(FILE* file, const Cells& cells, std::size_t first) const;

    /// Null unless column `i` has a title and a value.
    const std::string* value_at(int i) const;

    bool quote_;
    std::size_t line_size_;
    Cells titles_;
    Cells values_;
};

template <std::integral T>
bool CSVParse::get_field_value(int i, T& out) const {
    const std::string* cell = value_at(i);
    if (!cell) return false;
    const char* text = cell->c_str();
    char* end = nullptr;
    const T value = std::is_signed_v<T> ? static_cast<T>(std::strtoll(text, &end, 10))
                                        : static_cast<T>(std::strtoull(text, &end, 10));
    if (cell->empty()) {
        out = std::numeric_limits<T>::max();
    } else if (end != text || (std::is_signed_v<T> && sizeof(T) < 8)) {
        out = value;
    }
    return true;
}

}  // namespace KeloBase
