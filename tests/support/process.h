#pragma once

#include <cstddef>
#include <filesystem>
#include <iterator>

inline std::ptrdiff_t thread_count() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}
inline std::ptrdiff_t descriptor_count() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}
