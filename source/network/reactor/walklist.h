#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace KeloBase {

/// A list of objects that may be removed, and even deleted, while it is being walked. It does not own them.
template <class T>
class WalkList {
public:
    bool contains(const T* item) const { return item && std::ranges::find(items_, item) != items_.end(); }

    /// May still be false after a removal, until the next walk.
    bool empty() const { return items_.empty(); }

    /// Null unless there is exactly one; after a removal that may also take until the next walk.
    T* only() const { return items_.size() == 1 ? items_.front() : nullptr; }

    /// Not during a walk. False when it is listed already.
    bool add(T* item) {
        if (contains(item)) return false;
        items_.push_back(item);
        return true;
    }

    /// False when it is not listed.
    bool remove(const T* item) {
        if (!contains(item)) return false;
        *std::ranges::find(items_, item) = nullptr;
        has_holes_ = true;
        return true;
    }

    /// Calls `visit(T* const& item)` for every item; `item` turns null when it is removed during the call.
    template <class Visit>
    void walk(Visit visit) {
        for (T* const& item : items_) {
            if (item) visit(item);
        }
        if (has_holes_) std::erase(items_, nullptr);
        has_holes_ = false;
    }

private:
    std::vector<T*> items_;
    bool has_holes_ = false;
};

}  // namespace KeloBase
