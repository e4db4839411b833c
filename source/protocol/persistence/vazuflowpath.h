#pragma once

#include <cstdio>
#include <string>

#include "protocol/vazuflow.h"

namespace KeloBase {

/// The file of a flow's root nodes: named after the flow, or after its id when it has no name.
inline std::string vazu_flow_path(const VazuFlow& flow, const std::string& directory) {
    char id[5];
    std::snprintf(id, sizeof id, "%04x", flow.get_flow_id());
    return directory + '/' + (flow.get_name().empty() ? id : flow.get_name()) + ".vazu";
}

}  // namespace KeloBase
