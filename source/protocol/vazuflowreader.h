#pragma once

#include <span>

#include "protocol/vazuflow.h"
#include "protocol/vazupackage.h"

namespace KeloBase {

/// Reads the packages of a flow as root nodes. Its `position()` is the sequence number of the package read last.
class VazuFlowReader : public CachedFlow::Iterator {
public:
    explicit VazuFlowReader(VazuFlow* flow, Inform* inform = nullptr, FlowReadCallback* callback = nullptr)
        : Iterator(flow, inform, callback) {}

    /// The root of the next package, valid until this reader is used again; null when nothing is new.
    VazuNode::Header* read() {
        const std::span<char> message = next();
        if (message.empty()) return nullptr;
        return VazuNode::analysis(reinterpret_cast<VazuPackage::Header*>(message.data())->body());
    }
};

}  // namespace KeloBase
