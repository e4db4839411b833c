#include "protocol/persistence/vazuflowimporter.h"

#include <algorithm>

#include "protocol/persistence/vazuflowpath.h"

namespace KeloBase {

VazuFlowImporter::VazuFlowImporter(VazuFlow* flow, const std::string& directory)
    : writer_(flow), file_(vazu_flow_path(*flow, directory), FlowFile::Mode::load) {}

bool VazuFlowImporter::load() {
    return file_.load(sizeof(VazuNode::Header), MAX_PACKAGE_BODY_SIZE, [this](std::span<const char> record) {
        // Readers trust a root: they follow it if it is a reference, and take its lengths for the package's.
        const auto* root = reinterpret_cast<const VazuNode::Header*>(record.data());
        if (root->reference || root->size() != record.size() || root->stored != root->length) return false;

        VazuPackage::Header* package = writer_.alloc(static_cast<std::uint16_t>(record.size()));
        std::ranges::copy(record, package->body());
        writer_.commit(package->size());
        return true;
    });
}

}  // namespace KeloBase
