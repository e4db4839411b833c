#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "protocol/vazunode.h"

namespace KeloBase {

constexpr std::uint16_t MAX_PACKAGE_BODY_SIZE = 4096;
constexpr std::uint16_t MAX_PACKAGE_SIZE = 4104;

/// Builds a package, a header and one root node, in memory that its owner provides.
class VazuPackage {
public:
    static constexpr std::uint16_t SCRAMBLED = 0x8000;

    /// At any address. Without a body it is a control package: a heartbeat when all zero, else the request to send
    /// `flow_id` from behind the `sequence` packages that the sender holds.
    struct [[gnu::packed]] Header {
        std::uint16_t length;    ///< of the body
        std::uint16_t flow_id;   ///< with `SCRAMBLED` set while the body is
        std::uint32_t sequence;  ///< the package's place in its flow, from 1

        char* body() { return reinterpret_cast<char*>(this + 1); }
        const char* body() const { return reinterpret_cast<const char*>(this + 1); }
        VazuNode::Header* root() { return reinterpret_cast<VazuNode::Header*>(body()); }
        std::size_t size() const { return sizeof(Header) + length; }
    };

    explicit VazuPackage(bool references_allowed = false) : root_(references_allowed) {}

    /// The next package is built at `header`, whose length tells the room of the body. There must be 8 bytes at least.
    void attach(Header* header) { header_ = header; }
    Header* get_header() const { return header_; }

    /// Starts the root node and returns it, to append the leaves to.
    VazuNode* alloc(std::uint16_t transaction_id) {
        constexpr std::size_t ROOT = sizeof(VazuNode::Header);
        root_.begin(header_->root(), transaction_id, std::max<std::size_t>(header_->length, ROOT) - ROOT);
        return &root_;
    }

    /// Closes the package and returns its size.
    std::size_t commit() {
        header_->length = static_cast<std::uint16_t>(sizeof(VazuNode::Header) + root_.end()->stored);
        return header_->size();
    }

    /// Scrambles `src` into `dst`, which may be the same. There is no key: this hides, it does not protect.
    static void encrypt(const Header* src, Header* dst);

    /// Unscrambles in place; false, and no change, when the package was not scrambled.
    static bool decrypt(Header* package);

    /// Checks the root and its direct children of a received data package: 0, `CLOSE_BAD_LENGTH` or `CLOSE_REFERENCE`.
    static int check_child_node(const Header* package);

private:
    Header* header_ = nullptr;
    VazuNode root_;
};

static_assert(sizeof(VazuPackage::Header) == MAX_PACKAGE_SIZE - MAX_PACKAGE_BODY_SIZE);

}  // namespace KeloBase
