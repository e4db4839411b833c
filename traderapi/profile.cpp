// What becomes of each package that comes in, and the library's constants.

#include "profile.h"

#include "ckelovazutraderapiimpl.h"
#include "trader/routes.h"

namespace KELOSTOCKAPI {
namespace {

using namespace KeloBase::routes;
using KeloBase::Route;
using Spi = CKELOVazuTraderSpi;

constexpr auto read_limits = [](const auto& record) {
    KeloBase::FluxLimits limits;
    limits.trade[ORDER_INSERT_WINDOW] = record.OrderInsertCommFlux;
    limits.trade[ORDER_ACTION_WINDOW] = record.OrderActionCommFlux;
    limits.trade[ORDER_WINDOW] = record.OrderCommFlux;
    limits.trade[TRADE_WINDOW] = record.TradeCommFlux;
    limits.query = record.QueryCommFlux;
    return limits;
};

// Only the main front says which securities go to the ext front. Adding and deleting have one layout.
void sync_notice(KeloBase::Trader& trader, KeloBase::TradeLeg& leg, KeloBase::VazuNode::Header* root) {
    KeloBase::VazuNode::Header* leaf = KeloBase::VazuNode::Iterator(root).next();
    if (!leaf || !trader.is_main(leg)) return;
    if (leaf->id != VAZU_FID_AddRiskSecurity && leaf->id != VAZU_FID_DelRiskSecurity) return;
    const KeloBase::Received<VazuAddRiskSecurityField> security(leaf);
    ExtRouteTable& table = static_cast<CKELOVazuTraderApiImpl&>(trader).get_ext_routes();
    table.set(security->ExchangeID, security->SecurityID, leaf->id == VAZU_FID_AddRiskSecurity);
}

// The tables are searched from the top, so orders stand first.
constexpr Route ANSWER_ROUTES[] = {
    {VAZU_TID_RspOrderInsert, answer<&Spi::OnRspOrderInsert, stamp_answer>},
    {VAZU_TID_RspOrderAction, answer<&Spi::OnRspOrderAction>},
    {VAZU_TID_RspOrderInsertEx, answer<&Spi::OnRspOrderInsertEx, stamp_answer>},
    {VAZU_TID_RspOrderActionEx, answer<&Spi::OnRspOrderActionEx>},
    {VAZU_TID_RspError, error_answer<&Spi::OnRspError>},
    {VAZU_TID_RspGetConnectionInfo, answer<&Spi::OnRspGetConnectionInfo>},
    {VAZU_TID_RspUserLogin, login_answer<&Spi::OnRspUserLogin, read_limits>},
    {VAZU_TID_RspUserLogout, logout_answer<&Spi::OnRspUserLogout>},
    {VAZU_TID_RspUserPasswordUpdate, answer<&Spi::OnRspUserPasswordUpdate>},
    {VAZU_TID_RspInputDeviceSerial, answer<&Spi::OnRspInputDeviceSerial>},
    {VAZU_TID_RspInquiryJZFund, answer<&Spi::OnRspInquiryJZFund>},
    {VAZU_TID_RspTransferFund, answer<&Spi::OnRspTransferFund>},
    {VAZU_TID_RspTransferPosition, answer<&Spi::OnRspTransferPosition>},
    {VAZU_TID_RspInquiryBankAccountFund, answer<&Spi::OnRspInquiryBankAccountFund>},
    {VAZU_TID_RspInputNodeFundAssignment, answer<&Spi::OnRspInputNodeFundAssignment>},
    {VAZU_TID_RspInquiryNodeFundAssignment, answer<&Spi::OnRspInquiryNodeFundAssignment>},
    {VAZU_TID_RspModifyOpenPosCost, answer<&Spi::OnRspModifyOpenPosCost>},
    {VAZU_TID_RspInquiryTradeConcentration, answer<&Spi::OnRspInquiryTradeConcentration>},
    {VAZU_TID_RspCondOrderInsert, answer<&Spi::OnRspCondOrderInsert>},
    {VAZU_TID_RspCondOrderAction, answer<&Spi::OnRspCondOrderAction>},
    {VAZU_TID_RspInquiryMaxOrderVolume, answer<&Spi::OnRspInquiryMaxOrderVolume>},
    {VAZU_TID_RspNegoOrderInsert, answer<&Spi::OnRspNegoOrderInsert>},
    {VAZU_TID_RspNegoOrderAction, answer<&Spi::OnRspNegoOrderAction>},
    {VAZU_TID_RspPublicOfferedFundOrderInsert, answer<&Spi::OnRspPublicOfferedFundOrderInsert, stamp_answer>},
};

constexpr Route NOTICE_ROUTES[] = {
    {VAZU_TID_NtfCommFluxChanged, limits_notice<VazuNtfCommFluxChangedField, read_limits>},
    {VAZU_TID_NtfCollectApiIndex, collect_notice},
    {VAZU_TID_NtfUDPChannel, udp_notice},
    {VAZU_TID_NtfSyncData, sync_notice},
};

constexpr Route PRIVATE_ROUTES[] = {
    {VAZU_TID_RtnOrder, report<&Spi::OnRtnOrder, stamp_status>},
    {VAZU_TID_RtnTrade, report<&Spi::OnRtnTrade>},
    {VAZU_TID_RtnTransferFund, report<&Spi::OnRtnTransferFund>},
    {VAZU_TID_ErrRtnTransferFund, answer<&Spi::OnErrRtnTransferFund>},
    {VAZU_TID_RtnTransferPosition, report<&Spi::OnRtnTransferPosition>},
    {VAZU_TID_ErrRtnTransferPosition, answer<&Spi::OnErrRtnTransferPosition>},
    {VAZU_TID_RtnTradingNotice, report<&Spi::OnRtnTradingNotice>},
    {VAZU_TID_ErrRtnOrderInsert, answer<&Spi::OnErrRtnOrderInsert>},
    {VAZU_TID_ErrRtnOrderAction, answer<&Spi::OnErrRtnOrderAction>},
    {VAZU_TID_RtnCondOrder, report<&Spi::OnRtnCondOrder>},
    {VAZU_TID_ErrRtnCondOrderInsert, answer<&Spi::OnErrRtnCondOrderInsert>},
    {VAZU_TID_ErrRtnCondOrderAction, answer<&Spi::OnErrRtnCondOrderAction>},
    {VAZU_TID_RtnNegoOrder, report<&Spi::OnRtnNegoOrder>},
    {VAZU_TID_ErrRtnNegoOrderInsert, answer<&Spi::OnErrRtnNegoOrderInsert>},
    {VAZU_TID_ErrRtnNegoOrderAction, answer<&Spi::OnErrRtnNegoOrderAction>},
    {VAZU_TID_RtnNegoTrade, report<&Spi::OnRtnNegoTrade>},
    {VAZU_TID_RtnPeripheryTransferPosition, report<&Spi::OnRtnPeripheryTransferPosition>},
    {VAZU_TID_RtnPeripheryTransferFund, report<&Spi::OnRtnPeripheryTransferFund>},
};

constexpr Route PUBLIC_ROUTES[] = {
    {VAZU_TID_RtnMarketStatus, report<&Spi::OnRtnMarketStatus>},
};

#define QUERY_ROUTE(Name) query<&Spi::OnRspQry##Name, QrySearch##Name##Set>(),
constexpr KeloBase::QueryRoute QUERY_ROUTES[] = {KELO_STOCK_QUERIES(QUERY_ROUTE)};
#undef QUERY_ROUTE

}  // namespace

constinit const KeloBase::TraderProfile PROFILE{
    .name = "traderapi",
    .network = {.receive_timeout = true, .nezo_field_id = VAZU_FID_NezoUserInfo, .nezo_version = 2},
    .query_login = {VAZU_TID_NtfQryUserLogin, VAZU_FID_QryUserLogin},
    .latency_report = {VAZU_TID_SetApiIndex, VAZU_FID_ApiIndex},
    .logout_answer = VAZU_TID_RspUserLogout,
    .status_unknown = '1',
    .status_unmeasured = '0',
    .zero_limit_lifts_window = true,
    .prints_interfaces = false,
    .business_unit_from_investor = false,
    .answer_routes = ANSWER_ROUTES,
    .notice_routes = NOTICE_ROUTES,
    .private_routes = PRIVATE_ROUTES,
    .public_routes = PUBLIC_ROUTES,
    .query_routes = QUERY_ROUTES,
};

}  // namespace KELOSTOCKAPI
