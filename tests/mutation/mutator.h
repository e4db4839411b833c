#pragma once

#include <cstdint>
#include <functional>
#include <iterator>
#include <random>
#include <vector>

#include "front/dialect.h"

namespace mutation {

/// What a peer sends, in the pieces in which it arrives: writes of a stream, or datagrams.
using Input = std::vector<front::Bytes>;

/// Makes valid traffic and damages some of it. The same seed gives the same bytes.
class Mutator {
public:
    explicit Mutator(std::uint64_t seed) : random_(seed) {}

    Input tcp_stream();
    Input udp_datagrams();
    Input name_server_stream();
    Input market_datagrams();

    /// Bodies of packages. Their nodes are sound, since no other get past the channel; all that is in them may be
    /// wrong.
    Input market_bodies();

private:
    std::size_t below(std::size_t bound) { return random_() % bound; }
    bool one_in(std::size_t cases) { return below(cases) == 0; }
    const auto& any_of(const auto& choices) { return choices[below(std::size(choices))]; }

    front::Bytes market_image(const front::Layout& layout);
    front::Bytes noise(std::size_t size);
    front::Bytes children(int depth);
    Input packages(const std::function<front::Bytes()>& control);
    void damage(front::Bytes& package);
    void damage(Input& packages);
    Input as_stream(const Input& packages);

    std::mt19937_64 random_;
};

}  // namespace mutation
