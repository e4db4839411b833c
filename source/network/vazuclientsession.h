#pragma once

#include <cstdint>

#include "network/reactor/channelreactor.h"
#include "network/vazuchannel.h"
#include "protocol/vazupackage.h"

namespace KeloBase {

/// Is shown every data package that a UDP session accepts.
class VazuSessionCallBack {
public:
    virtual ~VazuSessionCallBack() = default;
    virtual void on_package(VazuPackage::Header* package) = 0;
};

/// Hears of a connection's life, on the reactor's thread: a session hears it from its channel and tells its upper
/// session. A notification is the last thing that its sender does, so it may close, reopen or delete the sender;
/// only the `on_disconnected` that a destructor causes must leave the sender alone.
class VazuClientSession {
public:
    explicit VazuClientSession(ChannelReactor* reactor, VazuClientSession* upper = nullptr)
        : reactor_(reactor), upper_(upper) {}
    virtual ~VazuClientSession() = default;
    VazuClientSession(const VazuClientSession&) = delete;
    VazuClientSession& operator=(const VazuClientSession&) = delete;

    virtual void on_created() {}
    virtual void on_connected() = 0;

    /// Both dialog flows have been started anew. `reason` is 0 for a close that was asked for.
    virtual void on_disconnected(int reason) = 0;
    virtual void on_wrong_connect() = 0;

    /// TCP only: the same for the first connect of an `open`.
    virtual void on_wrong_open() {}

    /// UDP only: a subscriber has asked for a published flow, for the first time or again. It must not close.
    virtual void on_asked(std::uint16_t /*flow_id*/) {}

    virtual VazuChannel* get_channel() = 0;

    void register_call_back(VazuSessionCallBack* call_back) { call_back_ = call_back; }
    VazuSessionCallBack* get_call_back() const { return call_back_; }

protected:
    ChannelReactor* const reactor_;
    VazuClientSession* const upper_;  // may be null

private:
    VazuSessionCallBack* call_back_ = nullptr;
};

}  // namespace KeloBase
