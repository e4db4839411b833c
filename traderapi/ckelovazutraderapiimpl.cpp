#include "ckelovazutraderapiimpl.h"

#include <bit>
#include <cstdlib>
#include <string>

namespace KELOSTOCKAPI {

namespace requests = KeloBase::requests;
using KeloBase::REQUEST_NOT_READY;
using KeloBase::UserApiSession;

void CKELOVazuTraderApiImpl::register_front(const char* list) {
    const auto parts = KeloBase::split(KeloBase::bounded_list(list), '@');
    if (parts.size() > 0) {
        for (std::string_view address : KeloBase::split(parts[0], ',')) add_front(address);
    }
    if (parts.size() > 1) {
        for (std::string_view address : KeloBase::split(parts[1], ',')) add_ext_front(address);
    }
}

void CKELOVazuTraderApiImpl::RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) {
    if (!identity) return;
    register_identity(std::bit_cast<KeloBase::VazuNezoUserInfoField>(*identity));
    node_ref_ =
        static_cast<int>(std::strtol(std::string(KeloBase::text_of(identity->NezoNodeID)).c_str(), nullptr, 10));
}

int CKELOVazuTraderApiImpl::ReqGetConnectionInfo(int request_id) {
    return requests::get_connection_info<CKELOVazuConnectionInfoField>(main_session(), VAZU_TID_ReqGetConnectionInfo,
                                                                       rule::BEFORE_LOGIN, request_id);
}

auto CKELOVazuTraderApiImpl::login_writer(const CKELOVazuReqUserLoginField& login, int node_ref) const {
    const auto complete = [node_ref](CKELOVazuReqUserLoginField& record, const KeloBase::Terminal& terminal) {
        record.NodeRef = node_ref;
        KeloBase::set_text(record.GwInnerIPAddress, terminal.local.host);
        KeloBase::set_text(record.GwMacAddress, terminal.mac_address);
    };
    return requests::login_writer<&CKELOVazuReqUserLoginField::InterfaceProductInfo>(login, VERSION, accepts_udp(),
                                                                                     complete);
}

int CKELOVazuTraderApiImpl::ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) {
    UserApiSession* session = main_session();
    UserApiSession* ext = ext_session();
    if (!login || !session || (ext_routes_.is_in_use() && !ext)) return REQUEST_NOT_READY;

    const auto log_in_ext = [&] {
        if (!ext) return;
        const bool repeat = login->LogInAccount[0] != '\0';
        ext->keep_login(VAZU_TID_ReqUserLogin, rule::BEFORE_LOGIN, login_writer(*login, node_ref_), request_id, repeat);
    };
    // Between writing and committing the main login, so that both fronts get theirs or, without memory, neither.
    const auto write = [&](KeloBase::VazuNode* root, const KeloBase::Terminal& terminal, int id) {
        login_writer(*login, 0)(root, terminal, id);
        log_in_ext();
    };
    return KeloBase::unless_out_of_memory([&] {
        const int result = session->request_login(VAZU_TID_ReqUserLogin, rule::BEFORE_LOGIN, write, request_id);
        if (result == KeloBase::REQUEST_OVER_LIMIT) log_in_ext();  // it has a limit of its own
        return result;
    });
}

CKELOVazuTraderApi* CKELOVazuTraderApi::CreateVazuTraderApi(const char* flow_path, bool encrypt, char mode,
                                                            const char* udp_local_address, bool ext_route) {
    return new CKELOVazuTraderApiImpl({flow_path, encrypt, mode, udp_local_address, ext_route});
}

const char* CKELOVazuTraderApi::GetApiVersion() { return VERSION; }

}  // namespace KELOSTOCKAPI
