#pragma once

#include <cstddef>
#include <cstdint>

#include "protocol/vazuflow.h"
#include "protocol/vazupackage.h"

namespace KeloBase {

/// Builds packages in place in a flow. One thread at a time for all writers of a flow, one package at a time:
///
///     void* image = writer.alloc_node(transaction_id)->append(field_id, size);    // then fill the image
///     writer.commit_node();
///
/// The operations that commit return the message's number.
class VazuFlowWriter {
public:
    explicit VazuFlowWriter(VazuFlow* flow, bool references_allowed = false)
        : flow_(flow), references_allowed_(references_allowed), package_(references_allowed) {}
    virtual ~VazuFlowWriter() = default;

    /// Room for a package with a body of `body_size` bytes, its header stamped.
    VazuPackage::Header* alloc(std::uint16_t body_size) {
        auto* header = reinterpret_cast<VazuPackage::Header*>(flow_->alloc(sizeof(VazuPackage::Header) + body_size));
        *header = {body_size, flow_->get_flow_id(), static_cast<std::uint32_t>(flow_->next_number()) + 1};
        return header;
    }

    /// The next so many packages will need no memory: for a request that is stored whole or not at all.
    void reserve(std::size_t packages) { flow_->alloc(packages * MsgSegment::size_for(MAX_PACKAGE_SIZE)); }

    /// Starts a package with room for the largest body and returns its root.
    virtual VazuNode* alloc_node(std::uint16_t transaction_id) {
        package_.attach(alloc(MAX_PACKAGE_BODY_SIZE));
        return package_.alloc(transaction_id);
    }

    virtual int commit_node() { return commit(package_.commit()); }

    /// Writes and commits a package whose body is `node`: a reference when asked for and allowed, else a flat copy.
    /// -1, and nothing written, when the copy exceeds a body.
    virtual int append_node(VazuNode::Header* node, bool as_reference);

    /// Publishes the package of `alloc` with its whole size.
    virtual int commit(std::size_t size) { return flow_->commit(size); }

private:
    VazuFlow* const flow_;
    const bool references_allowed_;
    VazuPackage package_;
};

}  // namespace KeloBase
