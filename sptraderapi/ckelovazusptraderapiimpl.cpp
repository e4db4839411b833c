#include "ckelovazusptraderapiimpl.h"

#include <array>
#include <bit>
#include <string_view>

namespace KELOSPAPI {
namespace {

namespace requests = KeloBase::requests;
using KeloBase::REQUEST_NOT_READY;
using KeloBase::RequestRule;
using Login = CKELOVazuSPReqUserLoginField;

// "zv" and the version without its date.
constexpr auto PROTOCOL_INFO = [] {
    std::array<char, sizeof(Login::ProtocolInfo)> text{'z', 'v'};
    const std::string_view version(VERSION);
    version.substr(0, version.find('_')).copy(&text[2], text.size() - 3);
    return text;
}();

void set_gateway_addresses(Login& login, const KeloBase::Terminal& terminal) {
    KeloBase::set_text(login.GWInnerIPAddress, terminal.local.host);
    KeloBase::set_text(login.GWMacAddress, terminal.mac_address);
}

}  // namespace

void CKELOVazuSPTraderApiImpl::RegisterNezoUserInfo(CKELOVazuSPNezoUserInfoField* identity) {
    if (identity) register_identity(std::bit_cast<KeloBase::VazuNezoUserInfoField>(*identity));
}

int CKELOVazuSPTraderApiImpl::ReqGetConnectionInfo(int request_id) {
    return requests::get_connection_info<CKELOVazuSPConnectionInfoField>(main_session(), VAZU_TID_ReqGetConnectionInfo,
                                                                         {RequestRule::BEFORE_LOGIN}, request_id);
}

int CKELOVazuSPTraderApiImpl::ReqUserLogin(Login* login, int request_id) {
    KeloBase::UserApiSession* session = main_session();
    if (!login || !session) return REQUEST_NOT_READY;
    const auto writer = requests::login_writer<&Login::ProtocolInfo>(*login, PROTOCOL_INFO.data(), accepts_udp(),
                                                                     set_gateway_addresses);
    return session->request_login(VAZU_TID_ReqUserLogin, {RequestRule::BEFORE_LOGIN}, writer, request_id);
}

int CKELOVazuSPTraderApiImpl::ReqOrderInsert(CKELOVazuSPInputOrderField* order, int request_id) {
    if (!order) return REQUEST_NOT_READY;
    const RequestRule rule = INSERT_WINDOWS.rule(RequestRule::ORDER_INSERT, order->ExchangeID);
    return requests::send(main_session(), VAZU_TID_ReqOrderInsert, rule, order, request_id);
}

int CKELOVazuSPTraderApiImpl::ReqOrderAction(CKELOVazuSPInputOrderActionField* action, int request_id) {
    if (!action) return REQUEST_NOT_READY;
    const RequestRule rule = ACTION_WINDOWS.rule(RequestRule::PLAIN, action->ExchangeID);
    return requests::send(main_session(), VAZU_TID_ReqOrderAction, rule, action, request_id);
}

CKELOVazuSPTraderApi* CKELOVazuSPTraderApi::CreateVazuSPTraderApi(const char* flow_path, bool encrypt, char mode,
                                                                  const char* udp_local_address) {
    return new CKELOVazuSPTraderApiImpl({flow_path, encrypt, mode, udp_local_address, /*ext_route=*/false});
}

const char* CKELOVazuSPTraderApi::GetApiVersion() { return VERSION; }

}  // namespace KELOSPAPI
