#include "protocol/flowreader.h"

#include <utility>

namespace KeloBase {

std::span<const char> FlowReader::get(std::size_t most) {
    if (restored_ > 0) return batch_.last(std::exchange(restored_, 0));

    batch_ = iterator_.next();
    while (!batch_.empty()) {
        const std::span<char> message = iterator_.peek_adjacent();
        if (message.empty() || batch_.size() + message.size() > most) break;
        iterator_.take(message);
        batch_ = {batch_.data(), batch_.size() + message.size()};
    }
    return batch_;
}

bool FlowReader::seek(int number) {
    if (!iterator_.seek(number)) return false;
    restored_ = 0;
    return true;
}

void FlowReader::reset() {
    iterator_.rewind();
    restored_ = 0;
}

}  // namespace KeloBase
