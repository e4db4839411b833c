#include "ckelovazutraderapiimpl.h"

#include <string.h>

#include <bit>
#include <cstddef>

#include "trader/requestid.h"

namespace KELOSTOCKAPI {

using KeloBase::append_record;
using KeloBase::RecordTraits;
using KeloBase::REQUEST_NOT_READY;
using KeloBase::set_text;
using KeloBase::Terminal;
using KeloBase::UserApiSession;
using KeloBase::VazuNode;

namespace {

/// Writes a login record for one session. It holds passwords, so every copy wipes itself.
struct LoginWriter {
    CKELOVazuReqUserLoginField login;
    int node_ref;
    bool accepts_udp;

    ~LoginWriter() { explicit_bzero(&login, sizeof login); }

    void operator()(VazuNode* root, const Terminal& terminal, int request_id) const {
        LoginWriter copy = *this;
        CKELOVazuReqUserLoginField& record = copy.login;
        record.UserRequestID = request_id;
        record.NodeRef = node_ref;
        if (record.AuthMode == '\0') record.AuthMode = '0';
        if (record.Lang == '\0') record.Lang = '0';
        if (record.InnerIPAddress[0] == '\0') set_text(record.InnerIPAddress, terminal.local.host);
        if (record.MacAddress[0] == '\0') set_text(record.MacAddress, terminal.mac_address);
        set_text(record.GwInnerIPAddress, terminal.local.host);
        set_text(record.GwMacAddress, terminal.mac_address);
        set_text(record.InterfaceProductInfo, VERSION);

        // The flag stands where this text's terminator would.
        char* image = append_record(root, VAZU_FID_ReqUserLogin, record);
        image[offsetof(CKELOVazuReqUserLoginField, InterfaceProductInfo) + sizeof record.InterfaceProductInfo - 1] =
            accepts_udp;
    }
};

void write_connection_info(VazuNode* root, const Terminal& terminal, int request_id) {
    CKELOVazuConnectionInfoField record{};
    record.UserRequestID = request_id;
    set_text(record.InnerIPAddress, terminal.local.host);
    record.InnerPort = terminal.local.port;
    set_text(record.MacAddress, terminal.mac_address);
    append_record(root, VAZU_FID_ConnectionInfo, record);
}

template <class Record>
int send(UserApiSession* session, Transaction transaction, const KeloBase::RequestRule& rule, const Record& record,
         int request_id) {
    if (!session) return REQUEST_NOT_READY;
    return session->request(transaction, rule, [&](VazuNode* root) {
        KeloBase::set_request_id<Record>(append_record(root, RecordTraits<Record>::id, record), request_id);
    });
}

}  // namespace

void CKELOVazuTraderApiImpl::Release() {
    shut_down();
    delete this;
}

int CKELOVazuTraderApiImpl::Join() {
    join();
    return 0;
}

void CKELOVazuTraderApiImpl::register_front(const char* list) {
    const auto parts = KeloBase::split(KeloBase::bounded_text(list, LONGEST_LIST), '@');
    if (parts.size() > 0) {
        for (std::string_view address : KeloBase::split(parts[0], ',')) add_front(address);
    }
    if (parts.size() > 1) {
        for (std::string_view address : KeloBase::split(parts[1], ',')) add_ext_front(address);
    }
}

void CKELOVazuTraderApiImpl::RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) {
    if (identity) register_identity(std::bit_cast<KeloBase::VazuNezoUserInfoField>(*identity));
}

void CKELOVazuTraderApiImpl::on_front_connected() {
    if (auto* spi = get_spi<CKELOVazuTraderSpi>()) spi->OnFrontConnected();
}

void CKELOVazuTraderApiImpl::on_front_disconnected(int reason) {
    if (auto* spi = get_spi<CKELOVazuTraderSpi>()) spi->OnFrontDisconnected(reason);
}

int CKELOVazuTraderApiImpl::ReqGetConnectionInfo(int request_id) {
    UserApiSession* session = main_session();
    if (!session) return REQUEST_NOT_READY;
    return session->introduce(VAZU_TID_ReqGetConnectionInfo, rule::BEFORE_LOGIN, write_connection_info, request_id);
}

int CKELOVazuTraderApiImpl::ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) {
    UserApiSession* session = main_session();
    if (!login || !session) return REQUEST_NOT_READY;
    const bool accepts_udp = get_mode() == MODE_UDP;
    if (ext_routes_.is_in_use()) {
        UserApiSession* ext = ext_session();
        if (!ext) return REQUEST_NOT_READY;
        const bool repeat = login->LogInAccount[0] != '\0';
        ext->keep_login(VAZU_TID_ReqUserLogin, rule::BEFORE_LOGIN, LoginWriter{*login, get_node_ref(), accepts_udp},
                        request_id, repeat);
    }
    return session->introduce(VAZU_TID_ReqUserLogin, rule::BEFORE_LOGIN, LoginWriter{*login, 0, accepts_udp},
                              request_id);
}

int CKELOVazuTraderApiImpl::ReqUserLogout(CKELOVazuUserLogoutField* logout, int request_id) {
    if (!logout) return REQUEST_NOT_READY;
    if (UserApiSession* ext = ext_session()) ext->expect_logout();
    return send(main_session(), VAZU_TID_ReqUserLogout, rule::TRADE, *logout, request_id);
}

UserApiSession* CKELOVazuTraderApiImpl::routed_front(const auto& order) const {
    UserApiSession* session = main_session();
    if (!session || !session->is_logged_in()) return nullptr;
    return ext_routes_.CheckOrderExt(order.ExchangeID, order.SecurityID) ? ext_session() : session;
}

#define DEFINE_REQUEST(Method, Record, Rule, Front)                                                \
    int CKELOVazuTraderApiImpl::Method(CKELOVazu##Record##Field* request, int request_id) {        \
        if (!request) return REQUEST_NOT_READY;                                                    \
        return send(Front##_front(*request), VAZU_TID_##Method, rule::Rule, *request, request_id); \
    }
KELO_STOCK_REQUESTS(DEFINE_REQUEST)

#define DEFINE_QUERY(Name)                                                                        \
    int CKELOVazuTraderApiImpl::ReqQry##Name(CKELOVazuQry##Name##Field* filter, int request_id) { \
        KeloBase::QryApiSession* session = query_session();                                       \
        return filter && session ? session->request(*filter, request_id) : REQUEST_NOT_READY;     \
    }
KELO_STOCK_QUERIES(DEFINE_QUERY)

CKELOVazuTraderApi* CKELOVazuTraderApi::CreateVazuTraderApi(const char* flow_path, bool encrypt, char mode,
                                                            const char* udp_local_address, bool ext_route) {
    return new CKELOVazuTraderApiImpl({flow_path, encrypt, mode, udp_local_address, ext_route});
}

const char* CKELOVazuTraderApi::GetApiVersion() { return VERSION; }

}  // namespace KELOSTOCKAPI
