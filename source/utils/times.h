#pragma once

/// The seconds from `time2` to `time1`, plus one day when the dates differ, however far. Times are written HH:MM:SS;
/// anything else counts as midnight.
int get_time_span(const char* date1, const char* time1, const char* date2, const char* time2);

/// Like printf, behind "[microseconds since the epoch]"; prints at most 10,239 characters in all.
[[gnu::format(printf, 1, 2)]] int print_timestamp(const char* format, ...);
