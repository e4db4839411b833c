#pragma once

#include "client/frontsession.h"
#include "kinds.h"

namespace KELOLEV1API {

/// The connection to a derive server, for as long as the login at a front lasts. The customer never hears of it: at
/// every connect it logs in and repeats the subscriptions by itself.
class DeriveSession final : public KeloBase::FrontSession {
public:
    /// `front` must outlive it.
    DeriveSession(KeloBase::ChannelReactor* reactor, KeloBase::Endpoint server, Events events,
                  const FrontSession& front);
    ~DeriveSession() override { stop(); }

    /// Any thread; returns a `Result`.
    int request(Verb verb, char** codes, int count, char exchange_id);

    /// After the front's login has ended: stops, and forgets the subscriptions.
    void end();

    /// The answers that the session gives itself. Each is stored before its request leaves.
    KeloBase::VazuFlow* get_answer_flow() { return &answer_flow_; }

private:
    void greet() override;

    const FrontSession& front_;

    // Under the mutex.
    KeloBase::VazuFlow answer_flow_{16};
    KeloBase::VazuFlowWriter answer_writer_{&answer_flow_};
    SecuritySet subscribed_;
};

}  // namespace KELOLEV1API
