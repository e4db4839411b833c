#include "utils/times.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/clock.h"
#include "utils/ctime.h"

namespace {

int seconds_of(const char* text) {
    const CTime time(text);
    return time.IsValid() ? static_cast<int>(time.ToLong()) : 0;
}

}  // namespace

int get_time_span(const char* date1, const char* time1, const char* date2, const char* time2) {
    return seconds_of(time1) - seconds_of(time2) + (std::strcmp(date1, date2) != 0 ? int{CTime::SECONDS_PER_DAY} : 0);
}

int print_timestamp(const char* format, ...) {
    char line[10240] = {};
    const int used = std::snprintf(line, sizeof line, "[%lld]", static_cast<long long>(KeloBase::Clock::wall()));
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line + used, sizeof line - static_cast<std::size_t>(used), format, arguments);
    va_end(arguments);
    return std::printf("%s", line);
}
