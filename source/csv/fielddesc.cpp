#include "csv/fielddesc.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/text.h"
#include "csv/visitnumber.h"

namespace KeloBase {
namespace {

bool is_text(MemberType type) { return type == MEMBER_CHAR || type == MEMBER_STRING; }

template <class T>
T load(const void* member) {
    T value;
    std::memcpy(&value, member, sizeof value);
    return value;
}

template <class T>
void store(void* member, T value) {
    std::memcpy(member, &value, sizeof value);
}

template <class T>
int order(T a, T b) {
    return (a > b) - (a < b);
}

}  // namespace

struct FieldDesc::Storage {
    std::vector<StoredMember> members;
    std::string names;

    void add(const Member& m) {
        members.push_back(
            {m.type, m.is_key, m.size, m.size2, m.count, m.offset, m.packed_offset, keep(m.type_name), keep(m.name)});
    }

    std::uint32_t keep(const char* name) {
        const auto position = static_cast<std::uint32_t>(names.size());
        names.append(bounded_text(name, MAX_MEMBER_NAME)).push_back('\0');
        return position;
    }
};

FieldDesc::FieldDesc() = default;

FieldDesc::FieldDesc(unsigned short id, int size, const char* name, void (*describe)()) : size_(size), id_(id) {
    set_text(name_, bounded_text(name, MAX_RECORD_NAME));
    describe();
}

FieldDesc::~FieldDesc() { delete storage_; }

void FieldDesc::setup_member(MemberType type, int size, int size2, int count, int offset, const char* type_name,
                             const char* member_name, bool is_key) {
    if (member_count() >= MAX_MEMBERS) return;
    if (!storage_) {
        storage_ = new Storage;
        for (int i = 0; i < member_count(); ++i) storage_->add(member(i));
    }
    storage_->add({type, is_key, size, size2, count, offset, packed_size_, type_name, member_name});
    members_ = {storage_->members.data(), members_.count + 1};
    names_ = storage_->names.c_str();
    packed_size_ += size;
}

void FieldDesc::setup_members(MemberTable members, int packed_size, const char* names) {
    delete std::exchange(storage_, nullptr);
    members_ = members;
    names_ = names;
    packed_size_ = packed_size;
}

FieldDesc::Member FieldDesc::member(int index) const {
    const StoredMember& m = members_.members[index];
    return {m.type,         m.is_key, m.size, m.size2, m.count, m.offset, m.packed_offset, names_ + m.type_name,
            names_ + m.name};
}

bool FieldDesc::is_null(MemberType type, const void* member) {
    bool null = is_text(type) && load<char>(member) == '\0';
    visit_number(type, [&]<class T>(T) { null = load<T>(member) == std::numeric_limits<T>::max(); });
    return null;
}

void FieldDesc::set_null(MemberType type, void* member) {
    if (is_text(type)) store(member, '\0');
    visit_number(type, [&]<class T>(T) { store(member, std::numeric_limits<T>::max()); });
}

void FieldDesc::init_null(void* record) const {
    for (const StoredMember& m : members_) set_null(m.type, static_cast<char*>(record) + m.offset);
}

void FieldDesc::set_member(MemberType type, void* member, int size, const void* value) {
    if (size <= 0) return;
    if (!value) return set_null(type, member);
    if (type == MEMBER_STRING) {
        const std::size_t length = strnlen(static_cast<const char*>(value), static_cast<std::size_t>(size) - 1);
        std::memmove(member, value, length);
        static_cast<char*>(member)[length] = '\0';
    }
    if (type == MEMBER_CHAR) store(member, load<char>(value));
    visit_number(type, [&]<class T>(T) { store(member, load<T>(value)); });
}

void FieldDesc::fill_member(MemberType type, void* member, int size, const char* text) {
    if (!text || *text == '\0') return set_member(type, member, size, nullptr);
    if (is_text(type)) return set_member(type, member, size, text);
    visit_number(type, [&]<class T>(T value) {
        char* end = nullptr;
        if constexpr (std::is_floating_point_v<T>) {
            value = static_cast<T>(std::strtod(text, &end));
        } else if constexpr (std::is_signed_v<T>) {
            value = static_cast<T>(std::strtoll(text, &end, 10));
        } else {
            value = static_cast<T>(std::strtoull(text, &end, 10));
        }
        // Where the text is no number, unsigned and 64-bit integers keep their value; the others become 0.
        const bool keeps_value = end == text && (std::is_unsigned_v<T> || type == MEMBER_I64);
        if (!keeps_value) set_member(type, member, size, &value);
    });
}

bool all_finite(MemberTable table, const void* record) {
    for (const StoredMember& m : table) {
        if (m.type == MEMBER_DOUBLE && !std::isfinite(load<double>(static_cast<const char*>(record) + m.offset))) {
            return false;
        }
    }
    return true;
}

int compare_keys(MemberTable table, const void* a, const void* b) {
    for (const StoredMember& m : table) {
        if (!m.is_key) continue;
        const char* left = static_cast<const char*>(a) + m.offset;
        const char* right = static_cast<const char*>(b) + m.offset;
        int result = 0;
        if (m.type == MEMBER_STRING) result = order(std::strncmp(left, right, static_cast<std::size_t>(m.size)), 0);
        visit_number(m.type == MEMBER_CHAR ? MEMBER_I8 : m.type,
                     [&]<class T>(T) { result = order(load<T>(left), load<T>(right)); });
        if (result != 0) return result;
    }
    return 0;
}

}  // namespace KeloBase
