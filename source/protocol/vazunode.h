#pragma once

#include <cstddef>
#include <cstdint>

namespace KeloBase {

/// Builds one node of a package's body in memory that its owner provides.
///
///     void* image = root->append(field_id, sizeof record);    // then fill the image
class VazuNode {
public:
    enum Kind : std::uint8_t { COMPOSITE = 0, LEAF = 1 };

    /// In front of every node, at any address.
    struct [[gnu::packed]] Header {
        std::uint8_t reference;  ///< not 0: these 8 bytes are no header but the address of a node; never on the wire
        std::uint8_t kind;
        std::uint16_t id;      ///< of the transaction in a root, of the record in a leaf
        std::uint16_t length;  ///< of the content, with every reference expanded
        std::uint16_t stored;  ///< bytes that follow this header

        char* content() { return reinterpret_cast<char*>(this + 1); }
        const char* content() const { return reinterpret_cast<const char*>(this + 1); }
        std::size_t size() const { return sizeof(Header) + length; }
    };

    /// A reference is an address in this process, so only nodes that this process built may have theirs followed.
    enum class References { refuse, follow };

    /// The children of a node, in order.
    class Iterator {
    public:
        explicit Iterator(Header* node, References references = References::refuse);

        /// Null after the last child, and from a refused reference or a child that overruns the node on.
        Header* next();

    private:
        char* position_;
        std::size_t left_;
        References references_;
    };

    explicit VazuNode(bool references_allowed = false) : references_allowed_(references_allowed) {}

    /// Starts an empty composite node at `header`, with room for `capacity` bytes behind it.
    void begin(Header* header, std::uint16_t id, std::size_t capacity) {
        *header = {0, COMPOSITE, id, 0, 0};
        header_ = header;
        capacity_ = capacity;
    }

    /// Nothing more can be appended; returns the node.
    Header* end() {
        capacity_ = header_->stored;
        return header_;
    }

    /// Appends a leaf and returns its record area, not cleared; null when it does not fit.
    void* append(std::uint16_t field_id, std::uint16_t size) {
        auto* leaf = reinterpret_cast<Header*>(grow(sizeof(Header) + size, sizeof(Header) + size));
        if (!leaf) return nullptr;
        *leaf = {0, LEAF, field_id, size, size};
        return leaf->content();
    }

    /// Appends a child: by reference when asked for and allowed, else as a flat copy. False when it does not fit.
    bool append(Header* node, bool as_reference);

    /// The node at `p`, or the one that the reference at `p` points to.
    static Header* analysis(void* p);

    /// Writes the 8 bytes of a reference to `node`.
    static void write_reference(void* p, Header* node);

    /// Writes a copy of `node` with every reference expanded; returns its size.
    static std::size_t from_pointer(char* dst, Header* node);

private:
    char* grow(std::size_t stored, std::size_t length) {
        if (header_->stored + stored > capacity_ || header_->length + length > UINT16_MAX) return nullptr;
        char* room = header_->content() + header_->stored;
        header_->stored = static_cast<std::uint16_t>(header_->stored + stored);
        header_->length = static_cast<std::uint16_t>(header_->length + length);
        return room;
    }

    bool references_allowed_;
    Header* header_ = nullptr;
    std::size_t capacity_ = 0;
};

static_assert(sizeof(VazuNode::Header) == 8);

}  // namespace KeloBase
