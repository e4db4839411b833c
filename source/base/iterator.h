#pragma once

namespace KeloBase {

class IIterator {
public:
    virtual ~IIterator() = default;
    virtual bool is_end() = 0;

    /// The current entry, or null at the end; then moves on.
    virtual void* next() = 0;
};

class ResetIterator : public IIterator {
public:
    virtual void reset() = 0;
};

}  // namespace KeloBase
