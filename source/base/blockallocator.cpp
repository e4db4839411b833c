#include "base/blockallocator.h"

#include <algorithm>
#include <cassert>

namespace KeloBase {

BlockAllocator::BlockAllocator(std::size_t first_size, std::size_t block_size) : block_size_(block_size) {
    blocks_.emplace_back(first_size);
}

void* BlockAllocator::alloc(std::size_t n) {
    while (n > blocks_[current_].size - blocks_[current_].used) {
        if (current_ + 1 == blocks_.size()) blocks_.emplace_back(std::max(n, block_size_));
        ++current_;
    }
    Block& block = blocks_[current_];
    char* piece = block.data.get() + block.used;
    block.used += n;
    return piece;
}

void BlockAllocator::restore(std::size_t n) {
    assert(n <= blocks_[current_].used);
    blocks_[current_].used -= n;
}

void BlockAllocator::clear() {
    for (Block& block : blocks_) block.used = 0;
    current_ = 0;
}

}  // namespace KeloBase
