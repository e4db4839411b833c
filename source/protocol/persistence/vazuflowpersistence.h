#pragma once

#include <span>
#include <string>

#include "protocol/persistence/flowfile.h"
#include "protocol/persistence/vazuflowsender.h"

namespace KeloBase {

/// Appends the root nodes of the packages that are committed to a flow from now on to the flow's file.
class VazuFlowPersistence {
public:
    VazuFlowPersistence(VazuFlow* flow, const std::string& directory);

    /// Saves what still waits.
    ~VazuFlowPersistence();

    /// Writes the next package: 1, 0 when nothing is new, -1 without a file, when the write fails or the package is too
    /// large. A package that failed stays the next one, since its place in the file is its sequence number.
    int save();

private:
    VazuFlowSender sender_;
    FlowFile file_;
    std::span<const char> unsaved_;
};

}  // namespace KeloBase
