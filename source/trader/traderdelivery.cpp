// How a trader's callback thread reads the incoming flows and finds each package its route.

#include <algorithm>

#include "base/text.h"
#include "protocol/received.h"
#include "trader/trader.h"
#include "utils/errorquery.h"

namespace KeloBase {
namespace {

constexpr char END_OF_QUERY = '3';
constexpr VazuRspInfoField QUERY_SUCCESS{0, "\xD5\xFD\xC8\xB7"};  // 正确, in GBK

}  // namespace

bool Trader::on_handle() {
    Sessions& all = sessions();
    bool worked = process_leg(all.main, Portion::turn);
    worked |= process_qry_flow(Portion::turn);
    if (all.ext) worked |= process_leg(*all.ext, Portion::turn);
    return worked;
}

bool Trader::process_leg(TradeLeg& leg, Portion portion) {
    // TCP waits while a logout that came by UDP is handled: it may hold the answer to the next login.
    bool worked = !leg.udp_dialog.is_draining() && process_trade_flow(leg, leg.dialog, portion);
    worked |= process_trade_flow(leg, leg.udp_dialog, portion);
    accept_udp_offer(leg);
    if (is_main(leg)) {
        worked |= sessions().public_flow.drain(
            portion, [&](VazuNode::Header* root) { dispatch(profile_.public_routes, leg, root); });
    }
    worked |=
        leg.private_flow.drain(portion, [&](VazuNode::Header* root) { dispatch(profile_.private_routes, leg, root); });
    return worked;
}

// A turn of UDP ends as soon as TCP holds something, so that a logout's answer does not overtake that.
bool Trader::process_trade_flow(TradeLeg& leg, Inbox& inbox, Portion portion) {
    const bool counts = accepts_udp() && &inbox == &leg.dialog;
    return inbox.drain(portion, [&](VazuNode::Header* root) {
        const bool expected = counts && leg.session.expects_answer();
        if (dispatch_dialog(leg, root) && expected) leg.session.count_answer();
        return portion == Portion::backlog || !leg.dialog.has_news();
    });
}

// A turn ends as soon as a trade flow holds something: rows never hold up an order's answer.
bool Trader::process_qry_flow(Portion portion) {
    Sessions& all = sessions();
    return all.query_answers.drain(portion, [&](VazuNode::Header* root) {
        if (root->id == QRY_TID_RSP) dispatch_query(root);
        return portion == Portion::backlog ||
               !(all.main.has_news() || all.public_flow.has_news() || (all.ext && all.ext->has_news()));
    });
}

// True for an answer.
bool Trader::dispatch_dialog(TradeLeg& leg, VazuNode::Header* root) {
    if (dispatch(profile_.answer_routes, leg, root)) return true;
    dispatch(profile_.notice_routes, leg, root);
    return false;
}

bool Trader::dispatch(std::span<const Route> routes, TradeLeg& leg, VazuNode::Header* root) {
    const auto route = std::ranges::find(routes, std::uint16_t{root->id}, &Route::transaction_id);
    if (route == routes.end()) return false;
    route->handle(*this, leg, root);
    return true;
}

void Trader::dispatch_query(VazuNode::Header* root) {
    VazuNode::Iterator leaves(root);
    VazuNode::Header* first = leaves.next();
    if (!first) return;
    const Received<QryRspInfoField> answer(first);
    const auto route = std::ranges::find(profile_.query_routes, answer->FieldID, &QueryRoute::row_id);
    if (route == profile_.query_routes.end()) return;

    if (answer->ErrorID != 0) {
        VazuRspInfoField error{answer->ErrorID, {}};
        set_text(error.ErrorMsg, ErrorQuery::get_instance()->get_error_msg(answer->ErrorID, '0'));
        route->handle(*this, nullptr, error, answer->RequestID);
    } else if (answer->EndFlag == END_OF_QUERY) {
        route->handle(*this, nullptr, QUERY_SUCCESS, answer->RequestID);
    } else if (VazuNode::Header* row = leaves.next()) {
        route->handle(*this, row, QUERY_SUCCESS, answer->RequestID);
    }
}

}  // namespace KeloBase
