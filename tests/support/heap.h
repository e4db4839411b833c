#pragma once

// Replaces the program's operator new, so for one file of a test program only. Segments come from `new[]`, which the
// standard containers do not use.

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <string_view>

namespace heap {

inline std::atomic<std::size_t> allocations;

/// On every thread, `new[]` fails.
inline std::atomic<bool> out_of_arrays;

/// This thread's allocations fail once it has made so many; negative for never.
inline thread_local int allocations_left = -1;

/// What this thread frees is searched for these bytes.
inline thread_local std::string_view secret;
inline thread_local int secrets_freed;

inline void* take(std::size_t size) {
    ++allocations;
    if (allocations_left == 0) return nullptr;
    if (allocations_left > 0) --allocations_left;
    return std::calloc(size ? size : 1, 1);  // without what earlier owners have left there
}

inline void give_back(void* memory) {
    if (memory && !secret.empty()) {
        const std::string_view content(static_cast<char*>(memory), malloc_usable_size(memory));
        secrets_freed += content.find(secret) != content.npos;
    }
    std::free(memory);
}

}  // namespace heap

[[gnu::noinline]] void* operator new(std::size_t size) {
    if (void* memory = heap::take(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new[](std::size_t size) {
    if (heap::out_of_arrays) throw std::bad_alloc();
    return operator new(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return heap::take(size); }
[[gnu::noinline]] void operator delete(void* memory) noexcept { heap::give_back(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { heap::give_back(memory); }
[[gnu::noinline]] void operator delete[](void* memory) noexcept { heap::give_back(memory); }
[[gnu::noinline]] void operator delete[](void* memory, std::size_t) noexcept { heap::give_back(memory); }
