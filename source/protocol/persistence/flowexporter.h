#pragma once

#include <string>

#include "protocol/cachedflow.h"
#include "protocol/persistence/flowfile.h"

namespace KeloBase {

/// Appends the messages that are committed to a flow from now on to the file `directory`/`name`.flow.
class FlowExporter {
public:
    FlowExporter(CachedFlow* flow, const std::string& name, const std::string& directory);

    /// Writes what still waits.
    ~FlowExporter();

    /// Writes the next message: 1, 0 when none waits, -1 without a file or when the write fails. A message that failed
    /// stays the next one.
    int on_export();

private:
    CachedFlow::Iterator iterator_;
    FlowFile file_;
};

}  // namespace KeloBase
