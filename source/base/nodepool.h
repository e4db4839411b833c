#pragma once

#include <utility>

namespace KeloBase {

/// Where a linked container gets its nodes. When `pooled`, returned nodes are kept, chained by their `next`.
template <class Node>
class NodePool {
public:
    explicit NodePool(bool pooled) : pooled_(pooled) {}
    ~NodePool() {
        while (spare_) delete std::exchange(spare_, spare_->next);
    }
    NodePool(const NodePool&) = delete;
    NodePool& operator=(const NodePool&) = delete;

    Node* take(const Node& content) {
        if (!spare_) return new Node(content);
        Node* node = std::exchange(spare_, spare_->next);
        *node = content;
        return node;
    }

    void give_back(Node* node) {
        if (pooled_) {
            node->next = std::exchange(spare_, node);
        } else {
            delete node;
        }
    }

private:
    bool pooled_;
    Node* spare_ = nullptr;
};

}  // namespace KeloBase
