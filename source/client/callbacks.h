#pragma once

// From a package to a callback. The callback's signature tells the structures. Leaves are taken by position, and a
// package that lacks one is ignored.

#include <type_traits>

#include "client/client.h"
#include "protocol/received.h"

namespace KeloBase::routes {

/// The class of a callback and the structures that it takes.
template <class Callback>
struct Signature;

template <class S, class R>
struct Signature<void (S::*)(R*)> {
    using Spi = S;
    using Record = R;
};

template <class S, class R, class Second, class... More>
struct Signature<void (S::*)(R*, Second, More...)> : Signature<void (S::*)(R*)> {
    using Info = std::remove_pointer_t<Second>;
};

template <auto Callback>
using RecordOf = typename Signature<decltype(Callback)>::Record;

template <auto Callback>
using InfoOf = typename Signature<decltype(Callback)>::Info;

/// Does nothing without a callback object.
template <auto Callback, class... Arguments>
void call(const Client& client, Arguments... arguments) {
    if (auto* spi = client.get_spi<typename Signature<decltype(Callback)>::Spi>()) (spi->*Callback)(arguments...);
}

/// Calls `handle(record)` with the package's first leaf.
template <class Record, class Handle>
void with_record(VazuNode::Header* root, Handle handle) {
    if (VazuNode::Header* leaf = VazuNode::Iterator(root).next()) handle(*Received<Record>(leaf));
}

/// Calls `handle(record, info)` with the two leaves of an answer to `Callback`.
template <auto Callback, class Handle>
void with_answer(VazuNode::Header* root, Handle handle) {
    VazuNode::Iterator leaves(root);
    VazuNode::Header* first = leaves.next();
    if (VazuNode::Header* second = leaves.next()) {
        handle(*Received<RecordOf<Callback>>(first), *Received<InfoOf<Callback>>(second));
    }
}

}  // namespace KeloBase::routes
