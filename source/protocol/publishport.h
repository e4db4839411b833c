#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "protocol/cachedflow.h"

namespace KeloBase {

/// One read position in a flow that is published by UDP, shared by subscribers that are near each other.
class PublishPort {
public:
    PublishPort(CachedFlow* flow, Inform* inform, FlowReadCallback* callback) : reader_(flow, inform, callback) {}

    void append_subscriber() { ++subscribers_; }
    void reduce_subscriber() { --subscribers_; }
    bool is_unused() const { return subscribers_ == 0; }

    int position() const { return reader_.position(); }

    /// False, and no move, when the flow does not hold that position.
    bool move_to(int target) { return target == position() || reader_.seek(target); }

    /// The package with this number, and all between it and the others given here, are passed over once.
    void skip(std::uint32_t sequence) {
        if (sequence <= static_cast<std::uint32_t>(position())) return;
        if (skip_last_ == 0) skip_first_ = sequence;
        skip_last_ = std::max(skip_last_, sequence);
    }

    /// Empty when there is none. It stays the next one until it is `sent`, so a full socket loses nothing.
    std::span<char> next_package() {
        for (;;) {
            const std::span<char> package = reader_.peek();
            const std::uint32_t sequence = static_cast<std::uint32_t>(position()) + 1;
            if (sequence > skip_last_) skip_last_ = 0;
            if (package.empty() || skip_last_ == 0 || sequence != skip_first_) return package;
            reader_.take(package);
            ++skip_first_;
        }
    }

    void sent(std::span<char> package) { reader_.take(package); }

private:
    CachedFlow::Iterator reader_;
    int subscribers_ = 0;
    std::uint32_t skip_first_ = 0;
    std::uint32_t skip_last_ = 0;  // 0: nothing to skip
};

}  // namespace KeloBase
