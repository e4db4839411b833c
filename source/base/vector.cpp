#include "base/vector.h"

#include <climits>
#include <cstring>

namespace KeloBase {

namespace {

std::size_t or_default(int value, std::size_t fallback) {
    return value > 0 ? static_cast<std::size_t>(value) : fallback;
}

}  // namespace

Vector::Vector(int element_size, int block_elements, int first_blocks)
    : holds_pointers_(element_size <= 0),
      element_size_(or_default(element_size, sizeof(void*))),
      block_elements_(or_default(block_elements, 1024)),
      allocator_(or_default(first_blocks, 1) * block_elements_ * element_size_, block_elements_ * element_size_) {}

void* Vector::get(int i) {
    if (i < 0 || i >= count) return nullptr;
    return holds_pointers_ ? *static_cast<void**>(slot(i)) : slot(i);
}

int Vector::set(int i, const void* value) {
    if (i == INT_MAX || !set_value(i, value)) return count;
    for (; count < i; ++count) set_value(count, nullptr);
    if (count == i) ++count;
    return count;
}

bool Vector::set_value(int i, const void* value) {
    if (i < 0) return false;
    if (holds_pointers_) {
        *static_cast<const void**>(slot(i)) = value;
    } else if (value) {
        std::memmove(slot(i), value, element_size_);
    }
    return true;
}

void* Vector::slot(int i) {
    const auto index = static_cast<std::size_t>(i);
    const std::size_t block = index / block_elements_;
    if (block >= blocks_.size()) blocks_.resize(block + 1);
    if (!blocks_[block]) blocks_[block] = static_cast<char*>(allocator_.alloc(block_elements_ * element_size_));
    return blocks_[block] + index % block_elements_ * element_size_;
}

}  // namespace KeloBase
