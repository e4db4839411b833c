#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "client/frontsession.h"
#include "filter.h"
#include "kinds.h"
#include "multicast_n/multicastcallback.h"
#include "multicast_n/umulticastrecvhandler.h"

namespace KELOLEV1API {

/// Hears a multicast group, and stores the records that pass its filters in a flow, as packages like a server's.
/// Requests come from any thread, reach no network and return a `Result`; their answers go into the same flow.
///
/// The level-1 group stands in for a front: a join is its connection, with a run of the flow to itself, and silence is
/// the loss. The derive group has no login of its own and tells nobody of either.
class MulticastSession final : private UMULTICAST::MulticastCallBack {
public:
    using Events = KeloBase::FrontSession::Events;

    /// As the customer has registered it.
    struct Group {
        std::string address;
        std::string interface;
        std::string source;
    };

    /// With `events` it is the level-1 group, without them the derive group.
    MulticastSession(KeloBase::ChannelReactor* reactor, const Group& group, std::optional<Events> events);

    void start() { receiver_.start(); }
    KeloBase::VazuFlow* get_flow() { return &flow_; }

    // As in `FrontSession`.
    void acknowledge(int connection);
    void log_in();
    bool is_logged_in() const { return logged_in_; }

    int request_login(const CKELOVazuReqUserLoginField& login, int request_id);
    int request_logout(const VazuUserLogoutField& logout);
    int request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id);
    int request(const Kind& kind, Verb verb, char market_id);

private:
    struct Subscription {
        const Kind* kind;
        Filter filter;  // under the mutex
    };

    bool is_level1() const { return events_.has_value(); }
    Subscription* find(int datagram);

    template <class Answer>
    int change_filter(const Kind& kind, Verb verb, Filter request, const Answer& answer);

    void on_mcast_message(int length, char* data) override;
    void on_join_mcast_goup() override;
    void on_exit_mcast_group(const int& reason) override;

    const std::optional<Events> events_;
    std::vector<Subscription> subscriptions_;  // one for each kind that the group carries

    // An answer and its change of a filter are one step, and so are a datagram's test and its copy.
    KeloBase::Mutex mutex_;
    KeloBase::VazuFlow flow_{3000};
    KeloBase::VazuFlowWriter writer_{&flow_};
    bool joined_ = false;
    int acknowledged_ = -1;
    std::atomic<bool> logged_in_{false};

    KeloBase::UMulticastRecvHandler receiver_;  // last: it calls the rest
};

}  // namespace KELOLEV1API
