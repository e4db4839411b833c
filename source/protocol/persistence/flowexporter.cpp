#include "protocol/persistence/flowexporter.h"

namespace KeloBase {

FlowExporter::FlowExporter(CachedFlow* flow, const std::string& name, const std::string& directory)
    : iterator_(flow), file_(directory + '/' + name + ".flow", FlowFile::Mode::append) {
    iterator_.seek(flow->get_count());
}

FlowExporter::~FlowExporter() {
    while (on_export() > 0) {
    }
}

int FlowExporter::on_export() {
    if (!file_.is_open()) return -1;
    const std::span<char> message = iterator_.peek();
    if (message.empty()) return 0;
    if (!file_.append(message)) return -1;
    iterator_.take(message);
    return 1;
}

}  // namespace KeloBase
