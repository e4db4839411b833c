#pragma once

#include <cstddef>

#include "protocol/persistence/sender.h"
#include "protocol/vazuflowreader.h"

namespace KeloBase {

/// The root nodes of a flow's packages. The flow must outlive it.
class VazuFlowSender final : public Sender {
public:
    explicit VazuFlowSender(VazuFlow* flow) : reader_(flow) {}

    bool seek(int position) override { return reader_.seek(position); }
    VazuNode::Header* read(std::size_t& size) override;

private:
    VazuFlowReader reader_;
    char flat_[MAX_PACKAGE_BODY_SIZE];
};

}  // namespace KeloBase
