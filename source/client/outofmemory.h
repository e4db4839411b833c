#pragma once

#include <new>

namespace KeloBase {

/// Around the body of every request method: its result, or -1 when memory runs out.
///
/// Nothing may be stored then, so `request` allocates all that it needs before it commits. A commit never allocates.
template <class Request>
int unless_out_of_memory(Request request) {
    try {
        return request();
    } catch (const std::bad_alloc&) {
        return -1;
    }
}

}  // namespace KeloBase
