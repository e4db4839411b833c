#pragma once

#include <string>

#include "protocol/cachedflow.h"
#include "protocol/persistence/flowfile.h"

namespace KeloBase {

/// Reads the file that a `FlowExporter` wrote back into a flow, as that flow's writer.
class FlowImporter {
public:
    FlowImporter(CachedFlow* flow, const std::string& name, const std::string& directory)
        : flow_(flow), file_(directory + '/' + name + ".flow", FlowFile::Mode::load) {}

    /// Once: appends every whole record to the flow and cuts a torn last one off the file. 1, or 0 when the file cannot
    /// be opened or is damaged; the messages before the damage are in the flow then.
    int on_import();

private:
    CachedFlow* const flow_;
    FlowFile file_;
};

}  // namespace KeloBase
