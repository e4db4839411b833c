// What the records cost: to load, to include, and to copy into a request.

#include <dlfcn.h>
#include <sys/wait.h>

#include "base/text.h"
#include "measure.h"
#include "records/stock/traits.h"

using namespace bench;

namespace {

struct LoadCost {
    double microseconds;
    double kib;
};

/// In a process of its own, which has never seen the library.
LoadCost load_once(const char* library) {
    int ends[2];
    require(pipe(ends) == 0, "pipe");
    LoadCost cost{};
    const pid_t child = fork();
    if (child == 0) {
        const double before = resident_kib();
        const double start = now();
        if (!dlopen(library, RTLD_NOW)) _exit(1);
        cost = {now() - start, resident_kib() - before};
        _exit(write(ends[1], &cost, sizeof cost) == sizeof cost ? 0 : 1);
    }
    close(ends[1]);
    require(read(ends[0], &cost, sizeof cost) == sizeof cost, library);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return cost;
}

LoadCost load_cost(const char* library) {
    Samples times, sizes;
    for (int i = 0; i < 101; ++i) {
        const LoadCost cost = load_once(library);
        times.add(cost.microseconds);
        sizes.add(cost.kib);
    }
    return {times.percentile(50), sizes.percentile(50)};
}

void show_loading() {
    const LoadCost none = load_cost(NO_RECORDS);
    std::printf("loading a library without records   %6.3f ms  %5.0f KiB\n", none.microseconds / 1e3, none.kib);
    for (const auto& [name, library] : {std::pair("stock", STOCK_RECORDS), {"options", OPTIONS_RECORDS}}) {
        const LoadCost cost = load_cost(library);
        std::printf("  more with all %-7s records     %6.3f ms  %5.0f KiB\n", name,
                    (cost.microseconds - none.microseconds) / 1e3, cost.kib - none.kib);
    }
}

double compile_seconds(const std::string& header) {
    const std::string command = "'" COMPILER "' -std=c++20 -O2 -c -o /dev/null -I'" SOURCE_FOLDER
                                "' -I'" GENERATED_FOLDER "' -include '" +
                                header + "' -x c++ /dev/null";
    Samples times;
    for (int i = 0; i < 5; ++i) {
        const double start = now();
        require(std::system(command.c_str()) == 0, command.c_str());
        times.add(now() - start);
    }
    return times.percentile(50) / 1e6;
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
    Samples times;
    for (int round = 0; round < 21; ++round) {
        const double start = now();
        for (int i = 0; i < COPIES; ++i) {
            order.OrderRef = i;
            asm volatile("" : : "r"(&order), "r"(image) : "memory");
            copy(image + 1, order);
            asm volatile("" : : "r"(image) : "memory");
        }
        times.add(now() - start);
    }
    return times.percentile(50) * 1e3 / COPIES;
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
