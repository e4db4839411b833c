#pragma once

namespace UMULTICAST {

/// What a receiver hears of its group, on the reactor's thread. A callback may stop the handler, but not delete it.
class MulticastCallBack {
public:
    /// Every datagram but the empty ones and the heartbeats. `data` lives until the call returns.
    virtual void on_mcast_message(int /*length*/, char* /*data*/) {}

    /// The first datagram since the join has come, a heartbeat too; it is handed over after this call.
    virtual void on_join_mcast_goup() {}

    /// Only after `on_join_mcast_goup`: the group has fallen silent and was left. It will be joined again.
    virtual void on_exit_mcast_group(const int& /*reason*/) {}

protected:
    ~MulticastCallBack() = default;
};

}  // namespace UMULTICAST
