#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// Reads a dBASE III table, wholly from memory. Records count from 1. One thread at a time.
class CMiniDBF {
public:
    struct FieldDefine {
        char name[11];
        char type;  ///< 'C' character, 'N' numeric, 'D' date, 'M' memo, ...
        unsigned char length_byte;
        unsigned char decimals;
        unsigned short length;  ///< a 'C' field keeps the high byte of its length in `decimals`
        int offset;             ///< in the record, whose byte 0 is the deletion mark
    };

    /// `size` is the largest file, in bytes, that `open` takes.
    explicit CMiniDBF(unsigned long size = 100 * 1024 * 1024) : limit_(size) {}

    /// False, and closed, for a file that cannot be read, is too large, of another version, cut off, or has a field
    /// outside its records.
    bool open(const char* path);
    void close();

    /// Closes the table, and gives the bytes that a file's header and first record take, whatever its version. The date
    /// and the record count can be read afterwards. 0 for a file that cannot be read, is too large or has no whole
    /// header.
    int get_head_size(const char* path, unsigned long& size);

    /// Like `open`, from only the first `size` bytes of a file of any length. The table then has its first record
    /// alone.
    int open_head(const char* path, unsigned long size);

    /// The value as stored, blanks included, and empty for a deleted record; it lives until the next value is fetched.
    /// Null on failure, with a line on standard output that tells why. Memo fields cannot be read.
    const char* getField(const char* name, int record, unsigned short* length);

    /// Like `getField`, but gives the values of deleted records too, and fails silently.
    const char* getFieldWithDel(const char* name, int record, unsigned short* length, bool* deleted);

    /// 1 or 0; -1 when there is no such record.
    int isDeletedRecord(int record) const;

    /// The first record from `first` on whose value equals `text` in the first `length` characters, or 0.
    /// The value of a deleted record is empty here.
    int locateField(const char* name, int first, const char* text, unsigned short length) const;

    /// In a table sorted by the field: the first record of `first` .. `last`, deleted or not, whose value is not below
    /// `text` in the first `length` characters, or 0. A bound of 0 stands for that end of the table.
    int seekField(const char* name, int first, int last, const char* text, unsigned short length) const;

    /// Null when there is none. Definitions live until the table is closed.
    const FieldDefine* getFieldDefine(const char* name) const;
    const FieldDefine* getFieldDefines(short* count) const;

    int getRecCount() const { return header_.record_count; }
    int getRecWidth() const { return header_.record_width; }
    short getFieldCount() const { return static_cast<short>(fields_.size()); }

    /// The date of the last update.
    int getYear() const { return 1900 + header_.year; }
    int getMonth() const { return header_.month; }
    int getDay() const { return header_.day; }

private:
    struct Header {
        unsigned char year, month, day;
        int record_count;
        unsigned short size, record_width;
    };

    bool load(const char* path, std::size_t wanted, bool refuses_large);
    bool read_header();
    bool read_table();
    bool read_fields();

    bool has_record(int record) const { return open_ && record >= 1 && record <= header_.record_count; }
    const FieldDefine* readable_field(const char* name) const;
    const char* record_at(int record) const;
    std::string_view stored_value(const FieldDefine& field, int record) const;
    const char* hand_out(std::string_view value, unsigned short* length);

    std::size_t limit_;
    bool open_ = false;
    std::string file_;
    Header header_{};
    std::vector<FieldDefine> fields_;
    std::string value_;
};
