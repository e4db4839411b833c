#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "client/inbox.h"
#include "trader/resumeflow.h"
#include "trader/userapisession.h"

namespace KeloBase {

constexpr std::uint16_t VAZU_PRIVATE_SUBJECT = 2;
constexpr std::uint16_t VAZU_PUBLIC_SUBJECT = 3;

/// A trade session with all that the callback thread reads from it. A trader has its main leg and perhaps an ext leg;
/// handlers work on the leg that their package came from.
struct TradeLeg {
    TradeLeg(ChannelReactor& trade_reactor, const Endpoint& front, bool encrypt, const TraderProfile& profile,
             FrontSession::Events events, std::string position_path)
        : private_flow(*events.reactor, VAZU_PRIVATE_SUBJECT, std::move(position_path)),
          session(&trade_reactor, front, encrypt, profile, events),
          dialog(*events.reactor),
          udp_dialog(*events.reactor) {
        dialog.open(session.get_dialog_sub_flow());
        dialog.hold_after_run(-1);
    }

    bool has_news() { return dialog.has_news() || udp_dialog.has_news() || private_flow.has_news(); }

    // In this order a flow outlives the session that feeds it, and a session the readers of its flows.
    ResumeFlow private_flow;
    UserApiSession session;
    Inbox dialog;
    Inbox udp_dialog;

    /// From a successful login answer until the callback thread has heard of the login's end. The session may know of
    /// that end earlier.
    bool logged_in = false;

    /// The ext leg has been logged in since the main login last ended. It logs in again unseen by the customer, so its
    /// private flow must then neither skip nor repeat.
    bool goes_on = false;

    /// A UDP channel that was offered while the present one was being read.
    std::optional<Endpoint> udp_offer;
};

}  // namespace KeloBase
