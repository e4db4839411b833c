#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "protocol/cachedflow.h"

namespace KeloBase {

class Sender;

/// The id of a connection's request flow and of its answer flow. Both start anew with every connection.
constexpr std::uint16_t VAZU_DIALOG_SUBJECT = 1;

/// A flow of whole packages. Message number k carries sequence number k + 1, so a position or a count p says that p
/// packages lie behind.
class VazuFlow : public CachedFlow {
public:
    /// The flow as the libraries use it: one reader, and what it has read is given up.
    explicit VazuFlow(std::uint16_t flow_id)
        : VazuFlow(flow_id, MsgAllocator::LARGEST_SEGMENT, MsgAllocator::LARGEST_SEGMENT, nullptr, 0, true) {}

    VazuFlow(std::uint16_t flow_id, std::size_t first_size, std::size_t segment_size, FlowWriteCallback* callback,
             int base_count, bool recycle, const char* name = nullptr)
        : CachedFlow(first_size, segment_size, callback, base_count, recycle, name), flow_id_(flow_id) {}

    std::uint16_t get_flow_id() const { return flow_id_; }

    /// Any thread: starts the flow anew at sequence number 1. Writers follow with their next package, readers when they
    /// have read what came before; new readers see only what comes after.
    void create() { restart(0); }

    /// A `VazuFlowSender` that stands behind the first `position` packages; null when the flow cannot go on from there.
    std::unique_ptr<Sender> make_sender(int position);

private:
    const std::uint16_t flow_id_;
};

}  // namespace KeloBase
