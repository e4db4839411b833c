#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace KeloBase {

/// Hands out memory piece after piece from large blocks, which it keeps until its own end. Does not lock.
class BlockAllocator {
public:
    /// Sizes in bytes: of the first block, made at once, and of each later one.
    BlockAllocator(std::size_t first_size, std::size_t block_size);

    /// `n` bytes, zero unless they were handed out before. Pieces follow each other without gaps, so they are aligned
    /// only as far as all sizes asked for are.
    void* alloc(std::size_t n);

    /// Undoes the latest `alloc`, which asked for `n` bytes.
    void restore(std::size_t n);

    /// Takes every piece back, to hand the same memory out again.
    void clear();

private:
    struct Block {
        explicit Block(std::size_t bytes) : data(std::make_unique<char[]>(bytes)), size(bytes) {}

        std::unique_ptr<char[]> data;
        std::size_t size;
        std::size_t used = 0;
    };

    std::size_t block_size_;
    std::vector<Block> blocks_;
    std::size_t current_ = 0;
};

}  // namespace KeloBase
