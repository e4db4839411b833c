#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/frontsession.h"
#include "client/outofmemory.h"
#include "trader/ccommflux.h"
#include "trader/crtt.h"
#include "trader/requestroad.h"
#include "trader/traderprofile.h"
#include "trader/udprequestchannel.h"

namespace KeloBase {

/// One trade connection: admits and writes requests, carries the subscribed flows, and runs the UDP request channel
/// when there is one. Requests come from any thread, everything else from the callback thread.
class UserApiSession final : public FrontSession, VazuSessionCallBack {
public:
    /// Appends a request's record to `root`. Called under the session's mutex.
    using Introduction = std::function<void(VazuNode* root, const Terminal& terminal, int request_id)>;

    UserApiSession(ChannelReactor* reactor, Endpoint front, bool encrypt, const TraderProfile& profile, Events events);
    ~UserApiSession() override;

    const TraderProfile& get_profile() const { return profile_; }

    // ---- Requests

    /// Admits a request and, if it may go, lets `write(VazuNode* root)` append its record.
    template <class Write>
    int request(std::uint16_t transaction_id, const RequestRule& rule, Write write) {
        std::lock_guard lock(mutex_);
        if (rule.way == RequestRule::BEFORE_LOGIN && drops_late()) return REQUEST_STORED;
        return unless_out_of_memory([&] { return store(transaction_id, rule, write); });
    }

    /// A request that tells the front who we are; `write` is called like an `Introduction`.
    template <class Write>
    int introduce(std::uint16_t transaction_id, const RequestRule& rule, const Write& write, int request_id) {
        return request(transaction_id, rule, introduction(write, request_id));
    }

    /// The same for the login itself.
    template <class Write>
    int request_login(std::uint16_t transaction_id, const RequestRule& rule, const Write& write, int request_id) {
        const auto write_login = [&](VazuNode* root, const Terminal& terminal, int id) {
            write(root, terminal, id);
            late_logins_.on_login();
        };
        return introduce(transaction_id, rule, write_login, request_id);
    }

    /// Any thread, again and again when no more requests come: true while some may still be on their way to the front.
    /// Then it stops. Those that left by TCP before `old` are taken to have arrived.
    bool wind_down(Micros old);

    // ---- The ext session's login, which follows the main one

    /// A login that the session sends now if it is connected and, with `repeat`, again at every connect, with request
    /// id 0. It takes the place of the one kept so far, unless it throws `std::bad_alloc`.
    void keep_login(std::uint16_t transaction_id, const RequestRule& rule, Introduction write, int request_id,
                    bool repeat);

    /// Before a connection that begins without the kept login, since the main session is logged out.
    void suspend_login();

    /// The main session is logged in: sends the kept login after all, unless another one was given since.
    void resume_login();

    // ---- Flows

    /// Empties `flow`, lets it go on at `start` and asks the front for it. Nobody may be reading it.
    void subscribe_flow(VazuFlow* flow, int start);

    /// True when this connection may have stored something in `flow`, or is another one by now. Then the front holds
    /// all that was read from there, even if its login answer told of less.
    bool may_have_fed(VazuFlow* flow);

    /// Before and after the callback for an answer that came by TCP: the first tells whether one was expected.
    bool expects_answer();
    void count_answer();

    // ---- The UDP request channel

    /// After a `log_out`: all goes by TCP until the front offers another channel. The present one only brings answers
    /// that are still to come; requests that the front has not taken there are given up.
    void end_udp_requests();

    /// The channel's answer flow stays, to be read to its end.
    void close_udp_channel();

    /// Replaces the channel and returns its answer flow; the old one's must have no reader any more. When it cannot be
    /// opened, or closes later by itself, TCP takes over its requests and flows.
    VazuFlow* create_udp_channel(const Endpoint& group, const std::string& local_address);

    void delete_udp_channel();

    // ---- Limits and latencies

    void set_comm_flux(const FluxLimits& limits);
    void shift_rtt();
    void set_rsp_point(char exchange_id, std::string_view order_sys_id);
    void set_status_point(char order_status, std::string_view order_sys_id);

    /// Sends the latency report and starts afresh.
    void collect_index();

private:
    template <class Write>
    auto introduction(const Write& write, int request_id) const {
        return [this, &write, request_id](VazuNode* root) {
            write(root, get_terminal(profile_.prints_interfaces), request_id);
        };
    }

    template <class Write>
    int store(std::uint16_t transaction_id, const RequestRule& rule, Write write) {
        const bool by_udp = (rule.way == RequestRule::PLAIN || rule.way == RequestRule::ORDER_INSERT) &&
                            road_.is_udp() && !udp_->is_silent();
        VazuFlowWriter& writer = by_udp ? *udp_->get_writer() : writer_;
        VazuNode* root = writer.alloc_node(transaction_id);  // first, so that a request without room is not counted
        if (const int refusal = admit(rule)) return refusal;
        write(root);
        writer.commit_node();
        if (!by_udp) road_.on_request();
        return REQUEST_STORED;
    }

    int admit(const RequestRule& rule);
    void route_flow(VazuFlow* flow);
    void reroute_udp_flows();
    void return_to_tcp();
    void greet() override;
    void send_kept_login();
    void on_down(int reason) override;
    void on_package(VazuPackage::Header* package) override;

    const TraderProfile& profile_;

    // Under the mutex.
    std::array<CCommFlux, WINDOWS + 1> windows_;  // the last never has a limit
    std::uint16_t kept_transaction_id_ = 0;
    Introduction kept_login_;
    bool login_suspended_ = false;
    RequestRoad road_;  // anew with each connection

    CRtt rtt_;  // partly under the mutex

    // The reactor's, but while requests go that way they use the channel's writer.
    std::unique_ptr<UdpRequestChannel> udp_;
    std::vector<VazuFlow*> udp_flows_;

    // Of each subscribed flow, its count when this connection began; empty once the connection has stored something.
    std::map<VazuFlow*, std::optional<int>> starting_counts_;
};

}  // namespace KeloBase
