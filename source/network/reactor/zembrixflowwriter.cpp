#include "network/reactor/zembrixflowwriter.h"

#include <utility>

namespace KeloBase {

VazuNode* ZembrixFlowWriter::alloc_node(std::uint16_t transaction_id) {
    Turn turn = take_turn();
    VazuNode* root = VazuFlowWriter::alloc_node(transaction_id);
    open_package_ = std::move(turn);
    return root;
}

int ZembrixFlowWriter::commit_node() {
    const Turn turn = std::move(open_package_);
    return finish(VazuFlowWriter::commit_node());
}

int ZembrixFlowWriter::append_node(VazuNode::Header* node, bool as_reference) {
    const Turn turn = take_turn();
    return finish(VazuFlowWriter::append_node(node, as_reference));
}

int ZembrixFlowWriter::commit(std::size_t size) {
    const int number = VazuFlowWriter::commit(size);
    if (reactor_) reactor_->post();
    return number;
}

int ZembrixFlowWriter::finish(int number) {
    if (reactor_ && number >= 0) reactor_->post();
    return number;
}

}  // namespace KeloBase
