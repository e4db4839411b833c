#include "protocol/vazupackage.h"

#include <cstring>

#include "protocol/closereason.h"

namespace KeloBase {
namespace {

std::uint32_t scrambling_seed(const VazuPackage::Header& header) {
    return header.length * 0x9E3779B1u ^ header.sequence;
}

// Both directions XOR each word with the scrambled word before it, and the last bytes with that word's low byte.
template <bool Scramble>
void chain_xor(const VazuPackage::Header& header, const char* from, char* to) {
    const std::size_t length = header.length;
    std::uint32_t state = scrambling_seed(header);
    std::size_t at = 0;
    for (; at + sizeof state <= length; at += sizeof state) {
        std::uint32_t in;
        std::memcpy(&in, from + at, sizeof in);
        const std::uint32_t out = in ^ state;
        std::memcpy(to + at, &out, sizeof out);
        state = Scramble ? out : in;
    }
    for (; at < length; ++at) to[at] = static_cast<char>(from[at] ^ static_cast<char>(state));
}

}  // namespace

void VazuPackage::encrypt(const Header* src, Header* dst) {
    *dst = {src->length, static_cast<std::uint16_t>(src->flow_id | SCRAMBLED), src->sequence};
    chain_xor<true>(*dst, src->body(), dst->body());
}

bool VazuPackage::decrypt(Header* package) {
    if (!(package->flow_id & SCRAMBLED)) return false;
    package->flow_id ^= SCRAMBLED;
    chain_xor<false>(*package, package->body(), package->body());
    return true;
}

int VazuPackage::check_child_node(const Header* package) {
    using Node = VazuNode::Header;
    if (package->length < sizeof(Node)) return CLOSE_BAD_LENGTH;
    const auto* root = reinterpret_cast<const Node*>(package->body());
    if (root->size() != package->length || root->stored != root->length) return CLOSE_BAD_LENGTH;
    if (root->reference) return CLOSE_REFERENCE;

    for (std::size_t at = 0; at < root->length;) {
        if (root->length - at < sizeof(Node)) return CLOSE_BAD_LENGTH;
        const auto* child = reinterpret_cast<const Node*>(root->content() + at);
        if (child->reference) return CLOSE_REFERENCE;
        at += child->size();
        if (at > root->length || child->stored != child->length) return CLOSE_BAD_LENGTH;
    }
    return 0;
}

}  // namespace KeloBase
