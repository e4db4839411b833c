#include "derivesession.h"

#include <mutex>
#include <utility>
#include <vector>

#include "packages.h"

namespace KELOLEV1API {
namespace {

constexpr std::size_t CODES_A_PACKAGE = 30;
constexpr bool SCRAMBLE = false;  // until the server does

}  // namespace

DeriveSession::DeriveSession(KeloBase::ChannelReactor* reactor, KeloBase::Endpoint server, Events events,
                             const FrontSession& front)
    : FrontSession(reactor, std::move(server), SCRAMBLE, events), front_(front) {}

int DeriveSession::request(Verb verb, char** codes, int count, char exchange_id) {
    if (!codes) return REQUEST_REFUSED;
    int usable = 0;
    while (usable < count && codes[usable]) ++usable;
    const std::vector<SecurityKey> keys = SecurityKey::list(codes, usable, exchange_id);
    SecuritySet added = verb == SUBSCRIBE ? SecuritySet(keys.begin(), keys.end()) : SecuritySet();

    // Asked under the mutex that `end` takes: no code is remembered behind it.
    std::lock_guard lock(mutex_);
    if (!front_.is_logged_in()) return REQUEST_REFUSED;

    // All that needs memory comes before the first package.
    answer_writer_.reserve(1);
    reserve_codes(writer_, keys.size(), CODES_A_PACKAGE);
    if (verb == SUBSCRIBE) {
        unite(subscribed_, added);
    } else {
        for (const SecurityKey& key : keys) subscribed_.erase(key);
    }
    write_success(answer_writer_, kind::RapidMarketData.answer_id(verb), CKELOVazuSpecificSecurityField{});
    if (is_connected()) write_codes(writer_, kind::RapidMarketData.request_id(verb), keys, CODES_A_PACKAGE);
    return usable < count ? NULL_CODE : REQUEST_TAKEN;
}

void DeriveSession::end() {
    stop();
    std::lock_guard lock(mutex_);
    subscribed_.clear();
}

void DeriveSession::greet() {
    write_package(writer_, VAZU_TID_ReqUserLogin, VazuReqUserLoginField{});
    write_codes(writer_, kind::RapidMarketData.request_id(SUBSCRIBE), subscribed_, CODES_A_PACKAGE);
}

}  // namespace KELOLEV1API
