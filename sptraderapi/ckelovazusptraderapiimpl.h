#pragma once

#include "profile.h"
#include "queries.h"
#include "records/options/traits.h"
#include "requests.h"
#include "sptraderapi.h"
#include "trader/requests.h"
#include "trader/tradingapi.h"
#include "transactions.h"

namespace KELOSPAPI {

/// The interface object: the trade core, with the login record and the rate windows of the options platform.
class CKELOVazuSPTraderApiImpl final
    : public KeloBase::TradingApi<CKELOVazuSPTraderApi, CKELOVazuSPTraderSpi, KELO_TE_RESUME_TYPE> {
public:
    explicit CKELOVazuSPTraderApiImpl(const Settings& settings) : TradingApi(PROFILE, settings) {}

    /// Before Init. The public interface has no slot for it, so a customer's name servers get an empty identity.
    void RegisterNezoUserInfo(CKELOVazuSPNezoUserInfoField* identity);

    int ReqGetConnectionInfo(int request_id) override;
    int ReqUserLogin(CKELOVazuSPReqUserLoginField* login, int request_id) override;
    int ReqOrderInsert(CKELOVazuSPInputOrderField* order, int request_id) override;
    int ReqOrderAction(CKELOVazuSPInputOrderActionField* action, int request_id) override;

#define REQUEST(Method, Record, Way)                                                                                   \
    int Method(CKELOVazuSP##Record##Field* request, int id) override {                                                 \
        return KeloBase::requests::send(main_session(), VAZU_TID_##Method, {KeloBase::RequestRule::Way}, request, id); \
    }
#define QUERY(Name)                                                          \
    int ReqQry##Name(CKELOVazuSPQry##Name##Field* filter, int id) override { \
        return KeloBase::requests::query(query_session(), filter, id);       \
    }
    KELO_OPTIONS_REQUESTS(REQUEST)
    KELO_OPTIONS_QUERIES(QUERY)
#undef REQUEST
#undef QUERY
};

}  // namespace KELOSPAPI
