#include "protocol/persistence/flowimporter.h"

#include <algorithm>
#include <cstdint>

namespace KeloBase {

int FlowImporter::on_import() {
    return file_.load(1, UINT16_MAX, [this](std::span<const char> message) {
        std::ranges::copy(message, flow_->alloc(message.size()));
        flow_->commit(message.size());
        return true;
    });
}

}  // namespace KeloBase
