#pragma once

#include <atomic>

#include "extroutetable.h"
#include "profile.h"
#include "queries.h"
#include "records/stock/traits.h"
#include "requests.h"
#include "trader/requests.h"
#include "trader/tradingapi.h"
#include "traderapi.h"
#include "transactions.h"

namespace KELOSTOCKAPI {

/// The interface object: the trade core, with the login record and the ext route of the stock platform.
class CKELOVazuTraderApiImpl final
    : public KeloBase::TradingApi<CKELOVazuTraderApi, CKELOVazuTraderSpi, KELO_TE_RESUME_TYPE> {
public:
    explicit CKELOVazuTraderApiImpl(const Settings& settings)
        : TradingApi(PROFILE, settings), ext_routes_(settings.ext_route) {}

    void RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) override;

    int ReqGetConnectionInfo(int request_id) override;
    int ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) override;

#define REQUEST(Method, Record, Rule, Front)                                                                 \
    int Method(CKELOVazu##Record##Field* request, int id) override {                                         \
        return KeloBase::requests::send(Front##_front(request), VAZU_TID_##Method, rule::Rule, request, id); \
    }
#define QUERY(Name)                                                        \
    int ReqQry##Name(CKELOVazuQry##Name##Field* filter, int id) override { \
        return KeloBase::requests::query(query_session(), filter, id);     \
    }
    KELO_STOCK_REQUESTS(REQUEST)
    KELO_STOCK_QUERIES(QUERY)
#undef REQUEST
#undef QUERY

    ExtRouteTable& get_ext_routes() { return ext_routes_; }

private:
    // The session that a request goes to; null when there is none for it.
    KeloBase::UserApiSession* main_front(const void*) const { return main_session(); }
    KeloBase::UserApiSession* routed_front(const auto* order) const {
        KeloBase::UserApiSession* session = main_session();
        if (!order || !session || !session->is_logged_in()) return nullptr;
        return ext_routes_.CheckOrderExt(order->ExchangeID, order->SecurityID) ? ext_session() : session;
    }

    void register_front(const char* list) override;
    auto login_writer(const CKELOVazuReqUserLoginField& login, int node_ref) const;

    ExtRouteTable ext_routes_;
    std::atomic<int> node_ref_{0};  // the `NezoNodeID` that is registered, for the ext front
};

}  // namespace KELOSTOCKAPI
