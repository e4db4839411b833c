#include "protocol/cachedflow.h"

#include "base/text.h"

namespace KeloBase {

constexpr std::size_t LONGEST_NAME = 255;

CachedFlow::CachedFlow(std::size_t first_size, std::size_t segment_size, FlowWriteCallback* callback, int base,
                       bool recycle, const char* name)
    : store_(first_size, segment_size, recycle, base), callback_(callback), name_(bounded_text(name, LONGEST_NAME)) {}

CachedFlow::Iterator::Iterator(CachedFlow* flow, Inform* inform, FlowReadCallback* callback)
    : MsgCursor(flow->store_),
      flow_(flow),
      inform_(inform && flow->producer_.increase(inform) ? inform : nullptr),
      callback_(callback) {}

CachedFlow::Iterator::~Iterator() {
    if (inform_) flow_->producer_.reduce(inform_);
}

}  // namespace KeloBase
