#include "base/maptype.h"

#include <bit>
#include <cassert>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>

namespace KeloBase {

namespace {

/// Keys need not be aligned.
template <class Key>
Key load(const void* key) {
    Key value;
    std::memcpy(&value, key, sizeof value);
    return value;
}

unsigned hash_bytes(std::string_view bytes) {
    std::uint32_t hash = 0;
    std::uint32_t position = 0;
    for (const char byte : bytes) {
        position += 256;
        const std::uint32_t mixed = position | static_cast<std::uint32_t>(static_cast<signed char>(byte));
        hash = std::rotl(hash, static_cast<int>((mixed ^ (mixed >> 2)) & 15)) ^ (mixed * mixed);
    }
    return hash ^ (hash >> 16);
}

template <class Key>
unsigned hash_number(const void* key) {
    if constexpr (std::is_floating_point_v<Key>) {
        const double value = load<Key>(key);
        return hash_bytes({reinterpret_cast<const char*>(&value), sizeof value});
    } else {
        using Wide = std::conditional_t<sizeof(Key) == 8, std::uint64_t, std::uint32_t>;
        const Wide value = static_cast<Wide>(load<Key>(key)) | 0x100;
        const Wide square = value * value;
        return static_cast<unsigned>(square ^ (square >> 16));
    }
}

template <class Key>
int order(Key first, Key second) {
    return (first > second) - (first < second);
}

template <class Key>
int compare_numbers(const void* first, const void* second) {
    return order(load<Key>(first), load<Key>(second));
}

unsigned hash_text(const void* key) { return hash_bytes(static_cast<const char*>(key)); }

int compare_texts(const void* first, const void* second) {
    return order(std::strcmp(static_cast<const char*>(first), static_cast<const char*>(second)), 0);
}

struct KeyFunctions {
    HashFunction hash;
    CompareFunction compare;
};

template <class Key>
constexpr KeyFunctions NUMBER = {hash_number<Key>, compare_numbers<Key>};

KeyFunctions functions_of(MapType type) {
    switch (type) {
    case MEMBER_U8: return NUMBER<std::uint8_t>;
    case MEMBER_U16: return NUMBER<std::uint16_t>;
    case MEMBER_I8:
    case MEMBER_CHAR: return NUMBER<std::int8_t>;
    case MEMBER_I16: return NUMBER<std::int16_t>;
    case MEMBER_U32:
    case MEMBER_I32: return NUMBER<std::int32_t>;
    case MEMBER_U64:
    case MEMBER_I64: return NUMBER<std::int64_t>;
    case MEMBER_FLOAT: return NUMBER<float>;
    case MEMBER_DOUBLE: return NUMBER<double>;
    case MEMBER_STRING: return {hash_text, compare_texts};
    }
    assert(false && "not a MapType");
    return {};
}

}  // namespace

HashFunction hash_function(MapType type) { return functions_of(type).hash; }

CompareFunction compare_function(MapType type) { return functions_of(type).compare; }

}  // namespace KeloBase
