#include "mutation/loop.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace mutation {
namespace {

#ifndef MUTATION_SECONDS
#define MUTATION_SECONDS 0
#endif

constexpr std::uint64_t FIXED_ROUNDS = 1000;
constexpr unsigned SECONDS_FOR_A_ROUND = 60;

using Make = Input (Mutator::*)();

Input input_of(Make make, std::uint64_t seed) { return (Mutator(seed).*make)(); }

// Leaves the seed of the last round in `seed`.
bool play(Make make, void (*target)(const Input&), std::uint64_t& seed) {
    const auto passes = [&](std::uint64_t next) {
        seed = next;
        alarm(SECONDS_FOR_A_ROUND);
        target(input_of(make, seed));
        return !testing::Test::HasFailure();
    };
    if (const char* given = std::getenv("KELO_MUTATION_SEED")) return passes(std::stoull(given));

    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(MUTATION_SECONDS);
    const std::uint64_t fresh = std::uint64_t{std::random_device()()} << 32;
    std::uint64_t round = 0;
    for (; round < FIXED_ROUNDS || std::chrono::steady_clock::now() < end; ++round) {
        if (!passes(round < FIXED_ROUNDS ? round : fresh + round)) return false;
    }
    std::printf("%s rounds\n", std::to_string(round).c_str());
    return true;
}

std::string in_hex(const Input& input) {
    std::string text;
    for (const front::Bytes& piece : input) {
        text += "\n  \"";
        for (char byte : piece) {
            char digits[5];
            std::snprintf(digits, sizeof digits, "\\x%02x", static_cast<unsigned char>(byte));
            text += digits;
        }
        text += "\"s,";
    }
    return text;
}

}  // namespace

// The rounds run in a child, so that somebody is left to tell what killed it.
void run(Make make, void (*target)(const Input&)) {
    void* shared = mmap(nullptr, sizeof(std::uint64_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    std::uint64_t& seed = *static_cast<std::uint64_t*>(shared);

    std::fflush(nullptr);
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) std::exit(play(make, target, seed) ? EXIT_SUCCESS : EXIT_FAILURE);

    int status = -1;
    TEMP_FAILURE_RETRY(waitpid(child, &status, 0));
    EXPECT_EQ(status, 0) << "KELO_MUTATION_SEED=" << seed << in_hex(input_of(make, seed));
    munmap(shared, sizeof seed);
}

}  // namespace mutation
