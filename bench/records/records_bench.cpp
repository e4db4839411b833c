// What the records cost: to load, to include, and to copy into a request.

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/text.h"
#include "records/stock/traits.h"

namespace {

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

double median(std::vector<double> values) {
    std::sort(values.begin(), values.end());
    return values[values.size() / 2];
}

[[noreturn]] void fail(const std::string& what) {
    std::fprintf(stderr, "failed: %s\n", what.c_str());
    std::exit(1);
}

double resident_kilobytes() {
    std::ifstream totals("/proc/self/smaps_rollup");
    std::string word;
    while (totals >> word && word != "Rss:") continue;
    double kilobytes = 0;
    if (!(totals >> kilobytes)) fail("reading the resident size");
    return kilobytes;
}

struct LoadCost {
    double seconds;
    double kilobytes;
};

/// In a process of its own, which has never seen the library.
LoadCost load_once(const char* library) {
    int ends[2];
    if (pipe(ends) != 0) fail("pipe");
    LoadCost cost{};
    const pid_t child = fork();
    if (child == 0) {
        const double before = resident_kilobytes();
        const auto start = Clock::now();
        if (!dlopen(library, RTLD_NOW)) _exit(1);
        cost = {seconds_since(start), resident_kilobytes() - before};
        _exit(write(ends[1], &cost, sizeof cost) == sizeof cost ? 0 : 1);
    }
    close(ends[1]);
    if (read(ends[0], &cost, sizeof cost) != sizeof cost) fail(std::string("loading ") + library);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return cost;
}

LoadCost load_cost(const char* library) {
    std::vector<double> seconds, kilobytes;
    for (int i = 0; i < 101; ++i) {
        const LoadCost cost = load_once(library);
        seconds.push_back(cost.seconds);
        kilobytes.push_back(cost.kilobytes);
    }
    return {median(seconds), median(kilobytes)};
}

void show_loading() {
    const LoadCost none = load_cost(NO_RECORDS);
    std::printf("loading a library without records   %6.3f ms  %5.0f KiB\n", none.seconds * 1e3, none.kilobytes);
    for (const auto& [name, library] : {std::pair("stock", STOCK_RECORDS), {"options", OPTIONS_RECORDS}}) {
        const LoadCost cost = load_cost(library);
        std::printf("  more with all %-7s records     %6.3f ms  %5.0f KiB\n", name, (cost.seconds - none.seconds) * 1e3,
                    cost.kilobytes - none.kilobytes);
    }
}

double compile_seconds(const std::string& header) {
    const std::string command = "'" COMPILER "' -std=c++20 -O2 -c -o /dev/null -I'" SOURCE_FOLDER
                                "' -I'" GENERATED_FOLDER "' -include '" +
                                header + "' -x c++ /dev/null";
    std::vector<double> seconds;
    for (int i = 0; i < 5; ++i) {
        const auto start = Clock::now();
        if (std::system(command.c_str()) != 0) fail(command);
        seconds.push_back(seconds_since(start));
    }
    return median(seconds);
}

void show_including() {
    std::printf("compiling an empty file             %6.3f s\n", compile_seconds("/dev/null"));
    std::pair<double, std::string> slowest;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(GENERATED_FOLDER "/records")) {
        // Every area has a source file and a header.
        std::filesystem::path file = entry.path();
        if (file.extension() != ".cpp" || file.stem() == "registry") continue;
        file.replace_extension(".h");
        slowest = std::max(slowest, {compile_seconds(file), file.lexically_relative(GENERATED_FOLDER)});
    }
    std::printf("  with the slowest area's header    %6.3f s   %s\n", slowest.first, slowest.second.c_str());
}

template <class Copy>
double nanoseconds_per_copy(Copy copy) {
    KELOSTOCKAPI::CKELOVazuInputOrderField order{};
    KeloBase::set_text(order.InvestorID, "00012345");
    KeloBase::set_text(order.ShareholderID, "A123456789");
    KeloBase::set_text(order.SecurityID, "600000");
    char image[sizeof order + 1];
    constexpr int COPIES = 100'000;
    std::vector<double> seconds;
    for (int round = 0; round < 21; ++round) {
        const auto start = Clock::now();
        for (int i = 0; i < COPIES; ++i) {
            order.OrderRef = i;
            asm volatile("" : : "r"(&order), "r"(image) : "memory");
            copy(image + 1, order);
            asm volatile("" : : "r"(image) : "memory");
        }
        seconds.push_back(seconds_since(start));
    }
    return median(seconds) * 1e9 / COPIES;
}

void show_copying() {
    std::printf("an order through memcpy             %6.1f ns\n",
                nanoseconds_per_copy([](char* image, const auto& order) { std::memcpy(image, &order, sizeof order); }));
    std::printf("  through copy_record               %6.1f ns\n",
                nanoseconds_per_copy([](char* image, const auto& order) { KeloBase::copy_record(image, order); }));
}

}  // namespace

int main() {
    show_loading();
    show_including();
    show_copying();
}
