#pragma once

#include <cstddef>
#include <vector>

#include "base/blockallocator.h"

namespace KeloBase {

/// A growing array whose elements never move; they start as zero bytes. Does not lock.
class Vector {
public:
    /// With `element_size` 0 the vector stores the pointers it is given, otherwise copies of what they point at.
    /// 0 stands for 1024 `block_elements` and for 1 of `first_blocks`, the blocks that are reserved at once.
    explicit Vector(int element_size = 0, int block_elements = 0, int first_blocks = 0);

    /// The stored pointer, or the element's address; null outside 0 .. count - 1.
    void* get(int i);

    /// Writes element `i`, raises the count above `i` and returns the count. Pointers skipped on the way become null.
    /// A negative index is refused.
    int set(int i, const void* value);

    /// Writes element `i` and leaves the count alone; a null `value` leaves a copied element as it is.
    /// False for a negative index.
    bool set_value(int i, const void* value);

    /// One more than the highest index given to `set`. Whoever uses `set_value` keeps it himself.
    int count = 0;

private:
    void* slot(int i);

    bool holds_pointers_;
    std::size_t element_size_;
    std::size_t block_elements_;
    BlockAllocator allocator_;
    std::vector<char*> blocks_;  ///< null where no element was touched yet
};

}  // namespace KeloBase
