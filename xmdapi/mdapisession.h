#pragma once

#include <cstdint>

#include "client/frontsession.h"
#include "kinds.h"

namespace KELOLEV1API {

constexpr char kelo_xmd_version[] = "1.0.9_20250825.17:00:00";

/// The connection to a front. It remembers no request: after a loss the customer logs in and subscribes again.
/// Requests come from any thread and return a `Result`.
class MdApiSession final : public KeloBase::FrontSession {
public:
    MdApiSession(KeloBase::ChannelReactor* reactor, KeloBase::Endpoint front, Events events);
    ~MdApiSession() override { stop(); }

    // While the customer knows of no connection, these wait for the next one.
    int request_connection_info(int request_id);
    int request_login(const CKELOVazuReqUserLoginField& login, int request_id);
    int request_logout(const VazuUserLogoutField& logout);

    // These need the login.
    int request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id);
    int request(const Kind& kind, Verb verb, char market_id);
    int inquire(std::uint16_t transaction_id, const VazuInquiryMarketDataField& inquiry);

private:
    template <class Write>
    int when_logged_in(Write write);
};

}  // namespace KELOLEV1API
