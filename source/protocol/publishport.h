#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>

#include "base/flownumber.h"
#include "protocol/cachedflow.h"

namespace KeloBase {

/// One read position in a flow that is published by UDP, shared by subscribers that are near each other.
class PublishPort {
public:
    PublishPort(CachedFlow* flow, Inform* inform, FlowReadCallback* callback) : reader_(flow, inform, callback) {}

    void append_subscriber() { ++subscribers_; }
    void reduce_subscriber() { --subscribers_; }
    bool is_unused() const { return subscribers_ == 0; }

    /// Takes over the other port's subscribers.
    void merge(PublishPort& other) { subscribers_ += std::exchange(other.subscribers_, 0); }

    int position() const { return reader_.position(); }

    /// False, and no move, when the flow does not hold that position.
    bool move_to(int target) { return target == position() || reader_.seek(target); }

    /// The package with this number, and all between it and the others given here, are passed over once.
    void skip(std::uint32_t sequence) {
        const int number = static_cast<int>(sequence - 1);
        if (is_before(number, position())) return;
        if (!skipped_) skipped_ = {number, number};
        skipped_->last = std::max(skipped_->last, number, is_before);
    }

    /// Empty when there is none. It stays the next one until it is `sent`, so a full socket loses nothing.
    std::span<char> next_package() {
        for (;;) {
            const std::span<char> package = reader_.peek();
            if (skipped_ && is_before(skipped_->last, position())) skipped_.reset();
            if (package.empty() || !skipped_ || position() != skipped_->first) return package;
            reader_.take(package);
            skipped_->first = position();
        }
    }

    void sent(std::span<char> package) { reader_.take(package); }

private:
    struct Numbers {
        int first;
        int last;
    };

    CachedFlow::Iterator reader_;
    int subscribers_ = 0;
    std::optional<Numbers> skipped_;
};

}  // namespace KeloBase
