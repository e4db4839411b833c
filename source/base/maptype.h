#pragma once

#include "base/membertype.h"

namespace KeloBase {

/// The form of a map's key.
using MapType = MemberType;

using HashFunction = unsigned (*)(const void* key);

/// 0 for equal keys.
using CompareFunction = int (*)(const void* first, const void* second);

/// The hash values decide the order in which a map is walked, and so the order of what is sent from such a walk.
HashFunction hash_function(MapType type);

/// Gives 1, 0 or -1. Unsigned keys of 32 and 64 bits are ordered as signed ones.
CompareFunction compare_function(MapType type);

}  // namespace KeloBase
