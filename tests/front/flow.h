#pragma once

#include <algorithm>
#include <functional>
#include <map>

#include "front/wire.h"

namespace front {

/// The packages that a server has published under one flow id, and who listens. Guarded by its loop's lock.
class Flow {
public:
    using Sink = std::function<void(View package)>;

    explicit Flow(int id) : id_(id) {}

    std::uint32_t count() const { return count_; }

    /// Without `keep`, a package that found a listener is forgotten, and so are all before it.
    void append(View body, bool keep) {
        newest_.assign(header(body.size(), id_, ++count_)).append(body);
        bool heard = false;
        for (const auto& [key, listener] : listeners_) {
            if (listener.from >= count_) continue;
            listener.sink(newest_);
            heard = true;
        }
        if (keep || !heard) {
            kept_.push_back(newest_);
        } else {
            kept_.clear();
        }
    }

    /// Throws std::out_of_range unless the package is kept.
    View at(std::uint32_t number) const { return kept_.at(number - forgotten() - 1); }

    /// Hands `sink` every package after the first `from`, now and later. Replaces the listener with the same key.
    void subscribe(const void* key, std::uint32_t from, Sink sink) {
        for (std::uint32_t done = std::max(from, forgotten()); done < count_; ++done) sink(at(done + 1));
        listeners_[key] = {from, std::move(sink)};
    }

    void unsubscribe(const void* key) { listeners_.erase(key); }

    void restart(std::uint32_t count) {
        kept_.clear();
        count_ = count;
    }

private:
    struct Listener {
        std::uint32_t from;
        Sink sink;
    };

    std::uint32_t forgotten() const { return count_ - static_cast<std::uint32_t>(kept_.size()); }

    int id_;
    std::uint32_t count_ = 0;
    std::vector<Bytes> kept_;
    Bytes newest_;
    std::map<const void*, Listener> listeners_;
};

}  // namespace front
