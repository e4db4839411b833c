#pragma once

#include <string>

#include "protocol/persistence/flowfile.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// Reads the file that a `VazuFlowPersistence` wrote back into a flow, as that flow's writer.
class VazuFlowImporter {
public:
    VazuFlowImporter(VazuFlow* flow, const std::string& directory);

    /// Once: appends a package for every whole record and cuts a torn last one off the file. False when the file cannot
    /// be opened or is damaged; the packages before the damage are in the flow then.
    bool load();

private:
    VazuFlowWriter writer_;
    FlowFile file_;
};

}  // namespace KeloBase
