#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "protocol/recordtraits.h"
#include "protocol/vazunode.h"

namespace KeloBase {

/// The one way to read a received record, whatever the peer made of it.
///
///     Received<OrderField> order(leaf);
///     spi->OnRtnOrder(order.get());
///
/// It points into the package when the leaf is long enough and aligned, else at a copy whose missing end is zero:
/// older servers send shorter records. Either way the last byte of every text is zero. The record lives as long as both
/// this object and the package.
template <class Record>
class Received {
public:
    explicit Received(VazuNode::Header* leaf) {
        char* image = leaf->content();
        if (leaf->stored >= sizeof(Record) && reinterpret_cast<std::uintptr_t>(image) % alignof(Record) == 0) {
            record_ = reinterpret_cast<Record*>(image);
        } else {
            const std::size_t size = std::min<std::size_t>(leaf->stored, sizeof(Record));
            std::memcpy(&copy_, image, size);
            std::memset(reinterpret_cast<char*>(&copy_) + size, 0, sizeof(Record) - size);
            record_ = &copy_;
        }
        terminate_texts(*record_);
    }
    Received(const Received&) = delete;
    Received& operator=(const Received&) = delete;

    Record* get() const { return record_; }
    Record* operator->() const { return record_; }
    Record& operator*() const { return *record_; }

private:
    Record* record_;
    Record copy_;
};

}  // namespace KeloBase
