#pragma once

#include <malloc.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace bench {

/// Who runs where, for the library and for the raw socket alike.
enum Cpu : int { CUSTOMER_CPU = 1, SERVER_CPU, IO_CPU, CALLBACK_CPU, QUERY_CPU, QUERY_SERVER_CPU };

/// Thread 0 is the caller. On a smaller machine some share a processor, and the figures mean little.
inline void pin(int cpu, pid_t thread = 0) {
    cpu_set_t set;
    CPU_ZERO(&set);
    CPU_SET(static_cast<std::size_t>(cpu % sysconf(_SC_NPROCESSORS_ONLN)), &set);
    sched_setaffinity(thread, sizeof set, &set);
}

inline std::set<pid_t> threads() {
    std::set<pid_t> ids;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        ids.insert(std::stoi(task.path().filename()));
    }
    return ids;
}

/// Microseconds.
inline double now() {
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

inline void require(bool condition, const char* what) {
    if (condition) return;
    std::fflush(stdout);
    std::fprintf(stderr, "failed: %s\n", what);
    std::_Exit(1);
}

/// Exact, which /proc/self/statm is not.
inline double resident_kib() {
    std::ifstream totals("/proc/self/smaps_rollup");
    std::string word;
    while (totals >> word && word != "Rss:") continue;
    double kib = 0;
    require(!!(totals >> kib), "reading the resident size");
    return kib;
}

class Samples {
public:
    /// Room for `expected`, fetched now so that adding costs nothing.
    explicit Samples(std::size_t expected = 0) : values_(expected) { values_.clear(); }

    void add(double value) { values_.push_back(value); }

    double percentile(double percent) {
        const auto nth = values_.begin() + static_cast<long>(static_cast<double>(values_.size() - 1) * percent / 100);
        std::nth_element(values_.begin(), nth, values_.end());
        return *nth;
    }

private:
    std::vector<double> values_;
};

inline void print(const char* what, double value, const char* unit, const char* goal = "") {
    std::printf("  %-44s %10.3f %-6s %s\n", what, value, unit, goal);
}

inline void compare(const char* what, double ours, double raw, const char* goal = "") {
    std::printf("  %-44s %10.3f x      %-9s (%.2f against %.2f us)\n", what, ours / raw, goal, ours, raw);
}

/// Every thread on the road adds its interrupts. Where they hit one trip in a hundred, p99 tells of the machine, and
/// p95 of the library.
inline void compare_round_trips(Samples& ours, Samples& raw, const char* p50_goal, const char* p99_goal) {
    compare("round trip, p50", ours.percentile(50), raw.percentile(50), p50_goal);
    compare("round trip, p95", ours.percentile(95), raw.percentile(95));
    compare("round trip, p99", ours.percentile(99), raw.percentile(99), p99_goal);
}

/// For streams that a scripted front holds ready. From fresh pages it sends slower than any library reads, so the heap
/// must keep what the round before has used. Call it before there are threads.
inline void keep_the_heap() {
    mallopt(M_ARENA_MAX, 1);
    mallopt(M_MMAP_THRESHOLD, 16 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
}

struct Section {
    std::string_view name;
    void (*run)();
};

/// Runs the sections named on the command line, or all.
inline int run_sections(int argc, char** argv, std::initializer_list<Section> sections) {
    pin(CUSTOMER_CPU);
    for (const Section& section : sections) {
        if (argc > 1 && std::find(argv + 1, argv + argc, section.name) == argv + argc) continue;
        std::printf("%s\n", section.name.data());
        section.run();
        std::fflush(stdout);
    }
    return 0;
}

}  // namespace bench
