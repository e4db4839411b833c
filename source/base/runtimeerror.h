#pragma once

#include <cstdio>

namespace KeloBase {

/// The line on standard error by which the framework reports a fatal condition. Customers' monitoring matches these
/// lines, so `line` and `file` are fixed labels and do not follow the source.
inline void report_runtime_error(const char* message, int line, const char* file) {
    std::fprintf(stderr, "RuntimeError:%s in line %d of file %s\n", message, line, file);
    std::fflush(stderr);
}

}  // namespace KeloBase
