#include "trader/qryapisession.h"

#include <algorithm>

namespace KeloBase {
namespace {

constexpr std::uint16_t QRY_FID_ReqInfo = 0xff01;

Endpoint query_address(const Endpoint& front) { return {front.host, std::min(front.port, UINT16_MAX) + 1}; }

}  // namespace

QryApiSession::QryApiSession(ChannelReactor* reactor, const Endpoint& front, bool encrypt, const TraderProfile& profile)
    : ClientSession(reactor, query_address(front), encrypt), profile_(profile) {}

void QryApiSession::start_query(const VazuQryUserLoginField& identity) {
    reactor_->call([&] {
        if (!started_) identity_ = identity;
        start();
    });
}

void QryApiSession::switch_addr(const Endpoint& front) {
    reactor_->call([&] { address_ = query_address(front); });
}

bool QryApiSession::wait_ready(int ms) {
    if (!is_connected()) came_up_.to_timed(ms);
    return is_connected();
}

void QryApiSession::set_comm_flux(int limit) {
    std::lock_guard lock(mutex_);
    window_ = CCommFlux(limit);
}

VazuNode* QryApiSession::begin_request(std::uint16_t query_id, int request_id) {
    VazuNode* root = writer_.alloc_node(QRY_TID_REQ);
    append_record(root, QRY_FID_ReqInfo, QryReqInfoField{.RequestID = request_id, .QueryID = query_id});
    return root;
}

void QryApiSession::on_up() {
    append_record(writer_.alloc_node(profile_.query_login.transaction_id), profile_.query_login.field_id, identity_);
    writer_.commit_node();
    came_up_.post();
}

}  // namespace KeloBase
