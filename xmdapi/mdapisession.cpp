#include "mdapisession.h"

#include <cstring>
#include <mutex>
#include <utility>
#include <vector>

#include "packages.h"

namespace KELOLEV1API {
namespace {

constexpr std::size_t CODES_A_PACKAGE = 102;  // all that fit
constexpr bool SCRAMBLE = false;              // until the front does
constexpr bool PRINT_INTERFACES = true;

}  // namespace

MdApiSession::MdApiSession(KeloBase::ChannelReactor* reactor, KeloBase::Endpoint front, Events events)
    : FrontSession(reactor, std::move(front), SCRAMBLE, events) {}

int MdApiSession::request_connection_info(int request_id) {
    std::lock_guard lock(mutex_);
    if (drops_late()) return REQUEST_TAKEN;
    KeloBase::write_connection_info<VazuConnectionInfoField>(writer_.alloc_node(VAZU_TID_ReqGetConnectionInfo),
                                                             get_terminal(PRINT_INTERFACES), request_id);
    writer_.commit_node();
    return REQUEST_TAKEN;
}

int MdApiSession::request_login(const CKELOVazuReqUserLoginField& login, int request_id) {
    KeloBase::Wiped<VazuReqUserLoginField> copy{to_record<VazuReqUserLoginField>(login, request_id)};
    KeloBase::set_text(copy.record.InterfaceProductInfo, kelo_xmd_version);
    std::lock_guard lock(mutex_);
    if (drops_late()) return REQUEST_TAKEN;
    fill_in_login(copy.record, get_terminal(PRINT_INTERFACES));
    write_package(writer_, VAZU_TID_ReqUserLogin, copy.record);
    late_logins_.on_login();
    return REQUEST_TAKEN;
}

int MdApiSession::request_logout(const VazuUserLogoutField& logout) {
    std::lock_guard lock(mutex_);
    write_package(writer_, VAZU_TID_ReqUserLogout, logout);
    return REQUEST_TAKEN;
}

// A loss ends the login and empties the request flow under this mutex, so nothing travels ahead of the next login.
template <class Write>
int MdApiSession::when_logged_in(Write write) {
    std::lock_guard lock(mutex_);
    if (!is_logged_in()) return REQUEST_REFUSED;
    write();
    return REQUEST_TAKEN;
}

int MdApiSession::request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id) {
    if (!codes && count > 0) return REQUEST_REFUSED;
    const std::vector<SecurityKey> keys = SecurityKey::list(codes, count, exchange_id);
    return when_logged_in([&] {
        if (keys.empty()) write_package(writer_, kind.request_id(verb));
        write_codes(writer_, kind.request_id(verb), keys, CODES_A_PACKAGE);
    });
}

int MdApiSession::request(const Kind& kind, Verb verb, char market_id) {
    const char image[] = {market_id, '\0'};  // on the wire the record is a byte longer
    return when_logged_in([&] {
        KeloBase::VazuNode* root = writer_.alloc_node(kind.request_id(verb));
        std::memcpy(root->append(VAZU_FID_SpecificMarket, sizeof image), image, sizeof image);
        writer_.commit_node();
    });
}

int MdApiSession::inquire(std::uint16_t transaction_id, const VazuInquiryMarketDataField& inquiry) {
    return when_logged_in([&] { write_package(writer_, transaction_id, inquiry); });
}

}  // namespace KELOLEV1API
