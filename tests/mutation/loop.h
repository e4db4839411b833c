#pragma once

#include "mutation/mutator.h"

namespace mutation {

/// Feeds inputs to `target`, which uses the usual test assertions: a fixed few by default, and new ones for
/// MUTATION_SECONDS where the build defines that. However a round fails, crashes or hangs, its seed and input are
/// printed, and
///
///     KELO_MUTATION_SEED=12345 ctest --preset asan -R Mutation
///
/// runs that round alone. Then make a test of the input.
void run(Input (Mutator::*make)(), void (*target)(const Input&));

}  // namespace mutation
