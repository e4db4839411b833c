#pragma once

namespace KeloBase {

/// The form of a map's key, numbered like `MemberType`.
enum MapType {
    MAP_U8 = 1,
    MAP_U16,
    MAP_U32,
    MAP_U64,
    MAP_I8,
    MAP_I16,
    MAP_I32,
    MAP_I64,
    MAP_FLOAT,
    MAP_DOUBLE,
    MAP_CHAR,
    MAP_STRING,
};

using HashFunction = unsigned (*)(const void* key);

/// 0 for equal keys.
using CompareFunction = int (*)(const void* first, const void* second);

/// The hash values decide the order in which a map is walked, and so the order of what is sent from such a walk.
HashFunction hash_function(MapType type);

/// Gives 1, 0 or -1. Unsigned keys of 32 and 64 bits are ordered as signed ones.
CompareFunction compare_function(MapType type);

}  // namespace KeloBase
