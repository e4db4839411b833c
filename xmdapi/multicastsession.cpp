#include "multicastsession.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <mutex>

#include "network/socket/uri.h"
#include "packages.h"

namespace KELOLEV1API {

using KeloBase::FrontSession;

constexpr KeloBase::Micros ALIVE_TIMEOUT = 6 * KeloBase::SECOND;

MulticastSession::MulticastSession(KeloBase::ChannelReactor* reactor, const Group& group, std::optional<Events> events)
    : events_(events), receiver_(reactor, this, ALIVE_TIMEOUT) {
    flow_.avoid_huge_pages();
    for (const Kind* kind : kind::ALL) {
        if (kind->datagram != kind::NONE && is_derived(*kind) != is_level1()) subscriptions_.push_back({kind, {}});
    }
    const KeloBase::Uri uri(group.address);
    receiver_.register_address(uri.get_host().c_str(), uri.get_port(), group.source.c_str(), group.interface.c_str());
}

MulticastSession::Subscription* MulticastSession::find(int datagram) {
    const auto found =
        std::ranges::find(subscriptions_, datagram, [](const auto& each) { return each.kind->datagram; });
    return found == subscriptions_.end() ? nullptr : &*found;
}

// ---- The group, on its reactor's thread

void MulticastSession::on_mcast_message(int length, char* data) {
    std::uint16_t type;
    const int room = length - int{sizeof type};
    if (room < 0) return;
    std::memcpy(&type, data, sizeof type);
    const Subscription* subscription = find(type);
    if (!subscription || room < subscription->kind->size) return;

    const Kind& kind = *subscription->kind;
    const char* image = data + sizeof type;
    const SecurityKey key = kind.key_of(image);
    std::lock_guard lock(mutex_);
    if (!subscription->filter.passes(key)) return;
    std::memcpy(writer_.alloc_node(kind.return_id())->append(kind.field_id, kind.size), image, kind.size);
    writer_.commit_node();
}

void MulticastSession::on_join_mcast_goup() {
    if (!is_level1()) return;
    std::lock_guard lock(mutex_);
    joined_ = true;
    events_->post(FrontSession::CONNECTED, flow_.get_run());
}

void MulticastSession::on_exit_mcast_group(const int& reason) {
    if (!is_level1()) return;
    std::lock_guard lock(mutex_);
    joined_ = logged_in_ = false;
    for (Subscription& subscription : subscriptions_) {
        if (subscription.kind->after_silence == Kind::EMPTIED) subscription.filter = {};
    }
    flow_.create();
    events_->post(FrontSession::LOST, reason);
}

// ---- The login

void MulticastSession::acknowledge(int connection) {
    std::lock_guard lock(mutex_);
    acknowledged_ = connection;
}

void MulticastSession::log_in() {
    std::lock_guard lock(mutex_);
    logged_in_ = acknowledged_ == flow_.get_run();
}

int MulticastSession::request_login(const CKELOVazuReqUserLoginField& login, int request_id) {
    VazuRspUserLoginField answer{};
    answer.UserRequestID = request_id;
    answer.LogInAccountType = login.LogInAccountType;
    KeloBase::set_text(answer.LogInAccount, KeloBase::text_of(login.LogInAccount));
    KeloBase::set_text(answer.DepartmentID, KeloBase::text_of(login.DepartmentID));

    std::lock_guard lock(mutex_);
    if (!joined_) return REQUEST_REFUSED;
    write_success(writer_, answer_to(VAZU_TID_ReqUserLogin), answer);
    return REQUEST_TAKEN;
}

int MulticastSession::request_logout(const VazuUserLogoutField& logout) {
    std::lock_guard lock(mutex_);
    if (!joined_) return REQUEST_REFUSED;
    write_success(writer_, answer_to(VAZU_TID_ReqUserLogout), logout);
    for (Subscription& subscription : subscriptions_) subscription.filter = {};
    return REQUEST_TAKEN;
}

// ---- Subscriptions

int MulticastSession::request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id) {
    CKELOVazuSpecificSecurityField answer{};
    if (!is_level1()) answer.ExchangeID = exchange_id;
    if (exchange_id == '\0') return change_filter(kind, verb, Filter(kind.usual_exchanges), answer);
    if (!codes && count > 0) return REQUEST_REFUSED;
    return change_filter(kind, verb, Filter(codes, count, exchange_id), answer);
}

int MulticastSession::request(const Kind& kind, Verb verb, char market_id) {
    const std::string_view markets = market_id == '\0' ? kind.usual_exchanges : std::string_view(&market_id, 1);
    return change_filter(kind, verb, Filter(markets), CKELOVazuSpecificMarketField{});
}

template <class Answer>
int MulticastSession::change_filter(const Kind& kind, Verb verb, Filter request, const Answer& answer) {
    Subscription* subscription = find(kind.datagram);
    std::lock_guard lock(mutex_);
    if (!subscription || (is_level1() && !logged_in_)) return REQUEST_REFUSED;
    writer_.reserve(1);
    if (verb == SUBSCRIBE) {
        subscription->filter.add(request);
    } else {
        subscription->filter.remove(request);
    }
    write_success(writer_, kind.answer_id(verb), answer);
    return REQUEST_TAKEN;
}

}  // namespace KELOLEV1API
