#pragma once

// A callback's signature tells the structures that it takes.

#include <type_traits>

#include "client/client.h"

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

}  // namespace KeloBase::routes
