#include "protocol/vazunode.h"

#include <cstring>

namespace KeloBase {

// A reference is the address with this bit set, most significant byte first: so its first byte is never 0.
constexpr std::uint64_t REFERENCE_BIT = std::uint64_t{1} << 63;

VazuNode::Iterator::Iterator(Header* node, References references) : references_(references) {
    if (references == References::follow) node = analysis(node);
    position_ = node->content();
    left_ = node->reference ? 0 : node->stored;
}

VazuNode::Header* VazuNode::Iterator::next() {
    if (left_ < sizeof(Header)) return nullptr;
    auto* child = reinterpret_cast<Header*>(position_);
    const std::size_t size = sizeof(Header) + (child->reference ? 0 : child->stored);
    if (size > left_ || (child->reference && references_ == References::refuse)) return nullptr;
    position_ += size;
    left_ -= size;
    return analysis(child);
}

bool VazuNode::append(Header* node, bool as_reference) {
    // An empty node is as short as a reference, and equal lengths must mean that there is no reference inside.
    const bool by_reference = as_reference && references_allowed_ && node->length > 0;
    char* room = grow(by_reference ? sizeof(Header) : node->size(), node->size());
    if (!room) return false;
    if (by_reference) {
        write_reference(room, node);
    } else {
        from_pointer(room, node);
    }
    return true;
}

VazuNode::Header* VazuNode::analysis(void* p) {
    auto* node = static_cast<Header*>(p);
    if (!node->reference) return node;
    std::uint64_t reference;
    std::memcpy(&reference, p, sizeof reference);
    return reinterpret_cast<Header*>(__builtin_bswap64(reference) & ~REFERENCE_BIT);
}

void VazuNode::write_reference(void* p, Header* node) {
    const std::uint64_t reference = __builtin_bswap64(reinterpret_cast<std::uint64_t>(node) | REFERENCE_BIT);
    std::memcpy(p, &reference, sizeof reference);
}

std::size_t VazuNode::from_pointer(char* dst, Header* node) {
    if (node->length == node->stored) {
        std::memcpy(dst, node, node->size());
        return node->size();
    }
    *reinterpret_cast<Header*>(dst) = {0, node->kind, node->id, node->length, node->length};
    std::size_t written = sizeof(Header);
    Iterator children(node, References::follow);
    while (Header* child = children.next()) written += from_pointer(dst + written, child);
    return written;
}

}  // namespace KeloBase
