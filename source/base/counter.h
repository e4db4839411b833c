#pragma once

namespace KeloBase {

class Counter {
public:
    virtual ~Counter() = default;
    virtual int get_count() const = 0;
};

}  // namespace KeloBase
