#include "protocol/vazuflowwriter.h"

namespace KeloBase {

int VazuFlowWriter::append_node(VazuNode::Header* node, bool as_reference) {
    if (as_reference && references_allowed_) {
        VazuPackage::Header* package = alloc(sizeof(VazuNode::Header));
        VazuNode::write_reference(package->body(), node);
        return commit(package->size());
    }
    if (node->size() > MAX_PACKAGE_BODY_SIZE) return -1;
    VazuPackage::Header* package = alloc(static_cast<std::uint16_t>(node->size()));
    VazuNode::from_pointer(package->body(), node);
    return commit(package->size());
}

}  // namespace KeloBase
