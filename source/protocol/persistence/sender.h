#pragma once

#include <concepts>
#include <cstddef>
#include <memory>

#include "protocol/vazunode.h"

namespace KeloBase {

/// Hands out a sequence of nodes in the form in which they can leave the process: flat, and no larger than a body.
class Sender {
public:
    virtual ~Sender() = default;

    /// Goes on behind the first `position` nodes; false, and no move, when it cannot.
    virtual bool seek(int position) = 0;

    /// The next node and its size, valid until this sender is used again. Null with size 0 when nothing is new; null
    /// with the node's size when that is too large, and only `seek` then leads past it.
    virtual VazuNode::Header* read(std::size_t& size) = 0;
};

/// What can make a sender. Not a base class: a virtual operation would bring the senders into every library.
template <class Source>
concept MakeSender = requires(Source& source, int position) {
    { source.make_sender(position) } -> std::same_as<std::unique_ptr<Sender>>;
};

}  // namespace KeloBase
