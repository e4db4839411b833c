#pragma once

#include <cassert>
#include <cstddef>
#include <optional>

#include "network/reactor/channelreactor.h"
#include "protocol/vazuflowreader.h"

namespace KeloBase {

/// The callback thread's end of one incoming flow. A closed one holds nothing.
class Inbox {
public:
    /// How much one `drain` takes.
    enum class Portion {
        turn,     ///< 100 packages at most, so that a busy flow starves no other
        backlog,  ///< all that is there now; not what comes meanwhile, which need never end
    };

    explicit Inbox(ChannelReactor& reactor) : reactor_(reactor) {}

    void open(VazuFlow* flow) {
        assert(!draining_);
        reader_.emplace(flow, &reactor_);
    }

    void close() {
        assert(!draining_);
        reader_.reset();
    }

    /// Keeps the packages of later connections back.
    void hold_after_run(int run) { reader_->hold_after_run(run); }

    /// The sequence number of the package read last.
    int position() const { return reader_->position(); }

    /// True inside `drain`: the package in hand would not outlive another read, so a nested drain takes nothing.
    bool is_draining() const { return draining_; }

    bool has_news() { return reader_ && !draining_ && !reader_->peek().empty(); }

    /// Calls `deliver(root)` package by package, until that returns false or the reactor is told to stop.
    /// True when there was one.
    template <class Deliver>
    bool drain(Portion portion, Deliver deliver) {
        if (!has_news()) return false;
        draining_ = true;
        for (std::size_t left = portion == Portion::turn ? TURN : reader_->backlog(); left > 0; --left) {
            VazuNode::Header* root = reactor_.is_running() ? reader_->read() : nullptr;
            if (!root || !deliver(root)) break;
        }
        draining_ = false;
        return true;
    }

private:
    static constexpr std::size_t TURN = 100;

    ChannelReactor& reactor_;
    std::optional<VazuFlowReader> reader_;
    bool draining_ = false;
};

}  // namespace KeloBase
