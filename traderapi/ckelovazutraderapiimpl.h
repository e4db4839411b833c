#pragma once

#include <cstdint>

#include "extroutetable.h"
#include "profile.h"
#include "queries.h"
#include "records/stock/traits.h"
#include "requests.h"
#include "trader/trader.h"
#include "traderapi.h"
#include "transactions.h"

namespace KELOSTOCKAPI {

/// The interface object: the trade core, with the login record and the ext route of the stock platform.
class CKELOVazuTraderApiImpl final : public CKELOVazuTraderApi, public KeloBase::Trader {
public:
    explicit CKELOVazuTraderApiImpl(const Settings& settings)
        : Trader(PROFILE, settings), ext_routes_(settings.ext_route) {}

    void Release() override;
    void Init() override { init(); }
    int Join() override;
    void RegisterFront(char* addresses) override { register_front(addresses); }
    void RegisterNameServer(char* addresses) override { register_name_server(addresses); }
    void RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) override;
    void RegisterSpi(CKELOVazuTraderSpi* spi) override { register_spi(spi); }
    void SubscribePrivateTopic(KELO_TE_RESUME_TYPE type) override { subscribe_private(KeloBase::Resume{type}); }
    void SubscribePublicTopic(KELO_TE_RESUME_TYPE type) override { subscribe_public(KeloBase::Resume{type}); }

    int ReqGetConnectionInfo(int request_id) override;
    int ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) override;
    int ReqUserLogout(CKELOVazuUserLogoutField* logout, int request_id) override;

#define DECLARE_REQUEST(Method, Record, Rule, Front) int Method(CKELOVazu##Record##Field*, int) override;
#define DECLARE_QUERY(Name) int ReqQry##Name(CKELOVazuQry##Name##Field*, int) override;
    KELO_STOCK_REQUESTS(DECLARE_REQUEST)
    KELO_STOCK_QUERIES(DECLARE_QUERY)
#undef DECLARE_REQUEST
#undef DECLARE_QUERY

    ExtRouteTable& get_ext_routes() { return ext_routes_; }

private:
    // The session that a request goes to; null when there is none for it.
    KeloBase::UserApiSession* main_front(const auto&) const { return main_session(); }
    KeloBase::UserApiSession* routed_front(const auto& order) const;

    void register_front(const char* list) override;
    void on_front_connected() override;
    void on_front_disconnected(int reason) override;

    ExtRouteTable ext_routes_;
};

}  // namespace KELOSTOCKAPI
