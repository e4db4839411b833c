#include "protocol/persistence/vazuflowsender.h"

namespace KeloBase {

static_assert(MakeSender<VazuFlow>);

std::unique_ptr<Sender> VazuFlow::make_sender(int position) {
    auto sender = std::make_unique<VazuFlowSender>(this);
    if (!sender->seek(position)) return nullptr;
    return sender;
}

VazuNode::Header* VazuFlowSender::read(std::size_t& size) {
    size = 0;
    const std::span<char> message = reader_.peek();
    if (message.empty()) return nullptr;
    VazuNode::Header* root = VazuNode::analysis(reinterpret_cast<VazuPackage::Header*>(message.data())->body());
    size = root->size();
    if (size > sizeof flat_) return nullptr;

    reader_.take(message);
    if (root->length == root->stored) return root;
    VazuNode::from_pointer(flat_, root);
    return reinterpret_cast<VazuNode::Header*>(flat_);
}

}  // namespace KeloBase
