#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

#include "base/spinlock.h"
#include "network/reactor/ureactor.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// A writer that posts a `uReactor`: twice for a package of `commit_node` or `append_node`, once for a bare `commit`.
///
/// A `locked` one may be shared by threads. It holds its lock from `alloc_node` to `commit_node`, which must therefore
/// follow, and throughout `append_node`; `alloc` and `commit` take no lock.
class ZembrixFlowWriter final : public VazuFlowWriter {
public:
    /// `reactor` may be null. It and the flow must outlive the writer.
    ZembrixFlowWriter(uReactor* reactor, VazuFlow* flow, bool references_allowed, bool locked)
        : VazuFlowWriter(flow, references_allowed), locked_(locked), reactor_(reactor) {}

    VazuNode* alloc_node(std::uint16_t transaction_id) override;
    int commit_node() override;
    int append_node(VazuNode::Header* node, bool as_reference) override;
    int commit(std::size_t size) override;

private:
    using Turn = std::unique_lock<SpinLock>;

    Turn take_turn() { return locked_ ? Turn(lock_) : Turn(); }
    int finish(int number);

    const bool locked_;
    SpinLock lock_;
    Turn open_package_;  // from `alloc_node` to `commit_node`
    uReactor* const reactor_;
};

}  // namespace KeloBase
