#include "protocol/persistence/vazuflowpersistence.h"

#include "protocol/persistence/vazuflowpath.h"

namespace KeloBase {

VazuFlowPersistence::VazuFlowPersistence(VazuFlow* flow, const std::string& directory)
    : sender_(flow), file_(vazu_flow_path(*flow, directory), FlowFile::Mode::append) {
    sender_.seek(flow->get_count());
}

VazuFlowPersistence::~VazuFlowPersistence() {
    while (save() > 0) {
    }
}

int VazuFlowPersistence::save() {
    if (!file_.is_open()) return -1;
    if (unsaved_.empty()) {
        std::size_t size;
        const VazuNode::Header* root = sender_.read(size);
        if (!root) return size == 0 ? 0 : -1;
        unsaved_ = {reinterpret_cast<const char*>(root), size};
    }
    if (!file_.append(unsaved_)) return -1;
    unsaved_ = {};
    return 1;
}

}  // namespace KeloBase
