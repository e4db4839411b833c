#include "utils/cminidbf.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <memory>

#include "base/text.h"

using KeloBase::bounded_text;

namespace {

constexpr std::size_t HEADER_SIZE = 32;
constexpr std::size_t LONGEST_HEADER = UINT16_MAX;
constexpr std::size_t DESCRIPTOR_SIZE = 32;
constexpr char VERSION = 3;

template <class Number>
Number little_endian(const char* bytes) {
    Number number = 0;
    for (std::size_t i = sizeof(Number); i-- > 0;) {
        number = static_cast<Number>(number << 8 | static_cast<unsigned char>(bytes[i]));
    }
    return number;
}

/// As strncmp, for a value without a terminator.
int compare(std::string_view value, const char* text, std::size_t length) {
    return bounded_text(value.data(), std::min(value.size(), length)).compare(bounded_text(text, length));
}

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

}  // namespace

bool CMiniDBF::open(const char* path) {
    close();
    open_ = load(path, SIZE_MAX, true) && read_header() && read_table();
    if (!open_) close();
    return open_;
}

int CMiniDBF::get_head_size(const char* path, unsigned long& size) {
    close();
    if (!load(path, LONGEST_HEADER, true) || !read_header()) {
        close();
        return 0;
    }
    size = 0ul + header_.size + header_.record_width;
    return 1;
}

int CMiniDBF::open_head(const char* path, unsigned long size) {
    close();
    if (load(path, std::min(size, limit_), false) && read_header()) {
        header_.record_count = 1;
        open_ = read_table();
    }
    if (!open_) close();
    return open_;
}

void CMiniDBF::close() {
    open_ = false;
    file_.clear();
    header_ = {};
    fields_.clear();
}

// Reads the first `wanted` bytes, or all that there are.
bool CMiniDBF::load(const char* path, std::size_t wanted, bool refuses_large) {
    const std::unique_ptr<std::FILE, FileCloser> file(std::fopen(path, "rbe"));
    struct stat status;
    if (!file || fstat(fileno(file.get()), &status) != 0) return false;

    // The stated size is a first guess only: a pipe has none, and a file may grow.
    std::size_t size = refuses_large ? static_cast<std::size_t>(status.st_size) : 0;
    if (size <= limit_) file_.reserve(std::min(size, wanted));
    char piece[16384];
    while (size <= limit_) {
        const std::size_t got = std::fread(piece, 1, std::min(sizeof piece, wanted - file_.size()), file.get());
        if (got == 0) return !std::ferror(file.get());
        file_.append(piece, got);
        size = std::max(size, file_.size());
    }
    std::printf("[ERROR] file too large. file_size = %ld\n", static_cast<long>(size));
    return false;
}

bool CMiniDBF::read_header() {
    if (file_.size() < HEADER_SIZE) return false;
    header_ = {.year = static_cast<unsigned char>(file_[1]),
               .month = static_cast<unsigned char>(file_[2]),
               .day = static_cast<unsigned char>(file_[3]),
               .record_count = static_cast<int>(little_endian<std::uint32_t>(&file_[4])),
               .size = little_endian<std::uint16_t>(&file_[8]),
               .record_width = little_endian<std::uint16_t>(&file_[10])};
    return header_.size >= HEADER_SIZE && header_.size <= file_.size();
}

bool CMiniDBF::read_table() {
    const std::uint64_t record_count = static_cast<std::uint32_t>(header_.record_count);
    return file_[0] == VERSION && record_count < INT_MAX &&
           header_.size + record_count * header_.record_width <= file_.size() && read_fields();
}

bool CMiniDBF::read_fields() {
    int offset = 1;
    for (std::size_t at = HEADER_SIZE; at + DESCRIPTOR_SIZE <= header_.size; at += DESCRIPTOR_SIZE) {
        const char* descriptor = &file_[at];
        FieldDefine& field = fields_.emplace_back();
        const std::string_view name = bounded_text(descriptor, sizeof field.name - 1);
        KeloBase::set_text(field.name, name.substr(0, name.find_last_not_of(' ') + 1));
        field.type = descriptor[11];
        field.length_byte = static_cast<unsigned char>(descriptor[16]);
        field.decimals = static_cast<unsigned char>(descriptor[17]);
        field.length = field.type == 'C' ? little_endian<std::uint16_t>(descriptor + 16) : field.length_byte;
        field.offset = offset;
        offset += field.length;
    }
    return offset <= header_.record_width;
}

const char* CMiniDBF::getField(const char* name, int record, unsigned short* length) {
    const FieldDefine* field = getFieldDefine(name);
    if (!open_) {
        std::puts("[ERROR]file not opened");
    } else if (!has_record(record)) {
        std::puts("[ERROR]record no out of range");
    } else if (!field) {
        std::printf("[ERROR]field not found, fieldName = %s\n", name);
    } else if (field->type == 'M') {
        std::puts("[ERROR]record type is memo, which is unsupported");
    } else {
        return hand_out(isDeletedRecord(record) ? "" : stored_value(*field, record), length);
    }
    return nullptr;
}

const char* CMiniDBF::getFieldWithDel(const char* name, int record, unsigned short* length, bool* deleted) {
    const FieldDefine* field = readable_field(name);
    if (!field || !has_record(record)) return nullptr;
    if (deleted) *deleted = isDeletedRecord(record);
    return hand_out(stored_value(*field, record), length);
}

int CMiniDBF::isDeletedRecord(int record) const { return has_record(record) ? *record_at(record) == '*' : -1; }

int CMiniDBF::locateField(const char* name, int first, const char* text, unsigned short length) const {
    const FieldDefine* field = readable_field(name);
    for (int record = first; field && has_record(record); ++record) {
        if (compare(isDeletedRecord(record) ? "" : stored_value(*field, record), text, length) == 0) return record;
    }
    return 0;
}

int CMiniDBF::seekField(const char* name, int first, int last, const char* text, unsigned short length) const {
    if (first == 0) first = 1;
    if (last == 0) last = header_.record_count;
    const FieldDefine* field = readable_field(name);
    if (!field || !has_record(first) || !has_record(last)) return 0;

    for (int end = last + 1; first < end;) {
        const int middle = first + (end - first) / 2;
        if (compare(stored_value(*field, middle), text, length) < 0) {
            first = middle + 1;
        } else {
            end = middle;
        }
    }
    return first <= last ? first : 0;
}

const CMiniDBF::FieldDefine* CMiniDBF::getFieldDefine(const char* name) const {
    for (const FieldDefine& field : fields_) {
        if (std::strcmp(field.name, name) == 0) return &field;
    }
    return nullptr;
}

const CMiniDBF::FieldDefine* CMiniDBF::getFieldDefines(short* count) const {
    if (count) *count = getFieldCount();
    return fields_.empty() ? nullptr : fields_.data();
}

const CMiniDBF::FieldDefine* CMiniDBF::readable_field(const char* name) const {
    const FieldDefine* field = getFieldDefine(name);
    return field && field->type != 'M' ? field : nullptr;
}

const char* CMiniDBF::record_at(int record) const {
    return &file_[header_.size + static_cast<std::size_t>(record - 1) * header_.record_width];
}

std::string_view CMiniDBF::stored_value(const FieldDefine& field, int record) const {
    return {record_at(record) + field.offset, field.length};
}

const char* CMiniDBF::hand_out(std::string_view value, unsigned short* length) {
    if (length) *length = static_cast<unsigned short>(value.size());
    return value_.assign(value).c_str();
}
