#include "network/reactor/zembrixflowwriter.h"

namespace KeloBase {

VazuNode* ZembrixFlowWriter::alloc_node(std::uint16_t transaction_id) {
    if (locked_) lock_.lock();
    return VazuFlowWriter::alloc_node(transaction_id);
}

int ZembrixFlowWriter::commit_node() { return finish(VazuFlowWriter::commit_node()); }

int ZembrixFlowWriter::append_node(VazuNode::Header* node, bool as_reference) {
    if (locked_) lock_.lock();
    return finish(VazuFlowWriter::append_node(node, as_reference));
}

int ZembrixFlowWriter::commit(std::size_t size) {
    const int number = VazuFlowWriter::commit(size);
    if (reactor_) reactor_->post();
    return number;
}

int ZembrixFlowWriter::finish(int number) {
    if (reactor_ && number >= 0) reactor_->post();
    if (locked_) lock_.unlock();
    return number;
}

}  // namespace KeloBase
