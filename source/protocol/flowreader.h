#pragma once

#include <cstddef>
#include <span>

#include "protocol/cachedflow.h"

namespace KeloBase {

/// Reads a flow in batches of messages that lie back to back in memory, so that one write carries many.
class FlowReader {
public:
    explicit FlowReader(CachedFlow* flow, Inform* inform = nullptr, FlowReadCallback* callback = nullptr)
        : iterator_(flow, inform, callback) {}

    /// What was given back, else whole messages of at most `most` bytes together (the first may be longer by itself).
    /// Empty when nothing waits. Valid until the next call of anything but `restore`.
    std::span<const char> get(std::size_t most);

    /// Gives the last `size` bytes of the batch back: the next `get` returns them again.
    void restore(std::size_t size) { restored_ += size; }

    /// True when nothing was given back.
    bool is_clean() const { return restored_ == 0; }

    bool is_available() { return !is_clean() || !iterator_.peek().empty(); }

    /// Drops what was given back and goes on with message `number`; false, and no change, when that is not stored.
    bool seek(int number);

    /// Drops what was given back and goes on with the oldest message of the flow's newest run.
    void reset();

private:
    CachedFlow::Iterator iterator_;
    std::span<const char> batch_;
    std::size_t restored_ = 0;
};

}  // namespace KeloBase
