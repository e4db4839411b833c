// What becomes of each package that comes in, and the library's constants.

#include "profile.h"

#include "ordertrade.h"
#include "queries.h"
#include "records/options/traits.h"
#include "sptraderapi.h"
#include "trader/routes.h"
#include "transactions.h"

namespace KELOSPAPI {
namespace {

using namespace KeloBase::routes;
using KeloBase::Route;
using Spi = CKELOVazuSPTraderSpi;

constexpr auto read_limits = [](const auto& record) {
    KeloBase::FluxLimits limits;
    limits.trade[INSERT_WINDOWS.all] = record.OrderInsertCommFlux;
    limits.trade[INSERT_WINDOWS.sse] = record.SSEOrderInsertCommFlux;
    limits.trade[INSERT_WINDOWS.szse] = record.SZSEOrderInsertCommFlux;
    limits.trade[ACTION_WINDOWS.all] = record.OrderActionCommFlux;
    limits.trade[ACTION_WINDOWS.sse] = record.SSEOrderActionCommFlux;
    limits.trade[ACTION_WINDOWS.szse] = record.SZSEOrderActionCommFlux;
    return limits;
};

// The customer may write into the order image, so all that follows comes from the record.
void order_trade_report(KeloBase::Trader& trader, KeloBase::TradeLeg& leg, KeloBase::VazuNode::Header* root) {
    with_record<VazuOrderTradeField>(root, [&](const VazuOrderTradeField& record) {
        CKELOVazuSPOrderField order;
        take_order(order, record);
        call<&Spi::OnRtnOrder>(trader, &order);
        stamp_status(leg, record)();
        if (record.LastTradeID[0] == '\0') return;

        CKELOVazuSPTradeField trade;
        take_trade(trade, record);
        call<&Spi::OnRtnTrade>(trader, &trade);
    });
}

// The tables are searched from the top, so orders stand first.
constexpr Route ANSWER_ROUTES[] = {
    {VAZU_TID_RspOrderInsert, answer<&Spi::OnRspOrderInsert, stamp_answer>},
    {VAZU_TID_RspOrderAction, answer<&Spi::OnRspOrderAction>},
    {VAZU_TID_RspError, error_answer<&Spi::OnRspError>},
    {VAZU_TID_RspGetConnectionInfo, answer<&Spi::OnRspGetConnectionInfo>},
    {VAZU_TID_RspUserLogin, login_answer<&Spi::OnRspUserLogin, read_limits>},
    {VAZU_TID_RspUserLogout, logout_answer<&Spi::OnRspUserLogout>},
    {VAZU_TID_RspUserPasswordUpdate, answer<&Spi::OnRspUserPasswordUpdate>},
    {VAZU_TID_RspInputDeviceSerial, answer<&Spi::OnRspInputDeviceSerial>},
    {VAZU_TID_RspExerciseInsert, answer<&Spi::OnRspExerciseInsert>},
    {VAZU_TID_RspExerciseAction, answer<&Spi::OnRspExerciseAction>},
    {VAZU_TID_RspLockInsert, answer<&Spi::OnRspLockInsert>},
    {VAZU_TID_RspLockAction, answer<&Spi::OnRspLockAction>},
    {VAZU_TID_RspCombOrderInsert, answer<&Spi::OnRspCombOrderInsert>},
    {VAZU_TID_RspCombOrderAction, answer<&Spi::OnRspCombOrderAction>},
    {VAZU_TID_RspCondOrderInsert, answer<&Spi::OnRspCondOrderInsert>},
    {VAZU_TID_RspCondOrderAction, answer<&Spi::OnRspCondOrderAction>},
    {VAZU_TID_RspCombExerciseInsert, answer<&Spi::OnRspCombExerciseInsert>},
    {VAZU_TID_RspCombExerciseAction, answer<&Spi::OnRspCombExerciseAction>},
    {VAZU_TID_RspInquiryMaxLockVolume, answer<&Spi::OnRspInquiryMaxLockVolume>},
    {VAZU_TID_RspInquiryMaxCoverVolume, answer<&Spi::OnRspInquiryMaxCoverVolume>},
    {VAZU_TID_RspInquirySplitCombMarginDifference, answer<&Spi::OnRspInquirySplitCombMarginDifference>},
    {VAZU_TID_RspTransferFund, answer<&Spi::OnRspTransferFund>},
    {VAZU_TID_RspTransferStockPosition, answer<&Spi::OnRspTransferStockPosition>},
    {VAZU_TID_RspInquiryJZFund, answer<&Spi::OnRspInquiryJZFund>},
    {VAZU_TID_RspInquiryBankAccountFund, answer<&Spi::OnRspInquiryBankAccountFund>},
    {VAZU_TID_RspInquiryStockPosition, answer<&Spi::OnRspInquiryStockPosition>},
};

constexpr Route NOTICE_ROUTES[] = {
    {VAZU_TID_NtfCommFluxChanged, limits_notice<VazuNtfCommFluxChangedField, read_limits>},
    {VAZU_TID_NtfUDPChannel, udp_notice},
    {VAZU_TID_NtfCollectApiIndex, collect_notice},
};

constexpr Route PRIVATE_ROUTES[] = {
    {VAZU_TID_RtnOrderTrade, order_trade_report},
    {VAZU_TID_RtnOrder, report<&Spi::OnRtnOrder>},
    {VAZU_TID_RtnTrade, report<&Spi::OnRtnTrade>},
    {VAZU_TID_ErrRtnOrderInsert, answer<&Spi::OnErrRtnOrderInsert>},
    {VAZU_TID_ErrRtnOrderAction, answer<&Spi::OnErrRtnOrderAction>},
    {VAZU_TID_RtnExercise, report<&Spi::OnRtnExercise>},
    {VAZU_TID_ErrRtnExerciseInsert, answer<&Spi::OnErrRtnExerciseInsert>},
    {VAZU_TID_ErrRtnExerciseAction, answer<&Spi::OnErrRtnExerciseAction>},
    {VAZU_TID_RtnLock, report<&Spi::OnRtnLock>},
    {VAZU_TID_ErrRtnLockInsert, answer<&Spi::OnErrRtnLockInsert>},
    {VAZU_TID_ErrRtnLockAction, answer<&Spi::OnErrRtnLockAction>},
    {VAZU_TID_RtnStockDisposal, report<&Spi::OnRtnStockDisposal>},
    {VAZU_TID_RtnCombOrder, report<&Spi::OnRtnCombOrder>},
    {VAZU_TID_ErrRtnCombOrderInsert, answer<&Spi::OnErrRtnCombOrderInsert>},
    {VAZU_TID_ErrRtnCombOrderAction, answer<&Spi::OnErrRtnCombOrderAction>},
    {VAZU_TID_RtnCondOrder, report<&Spi::OnRtnCondOrder>},
    {VAZU_TID_ErrRtnCondOrderInsert, answer<&Spi::OnErrRtnCondOrderInsert>},
    {VAZU_TID_ErrRtnCondOrderAction, answer<&Spi::OnErrRtnCondOrderAction>},
    {VAZU_TID_RtnCombExercise, report<&Spi::OnRtnCombExercise>},
    {VAZU_TID_ErrRtnCombExerciseInsert, answer<&Spi::OnErrRtnCombExerciseInsert>},
    {VAZU_TID_ErrRtnCombExerciseAction, answer<&Spi::OnErrRtnCombExerciseAction>},
    {VAZU_TID_RtnTransferFund, report<&Spi::OnRtnTransferFund>},
    {VAZU_TID_ErrRtnTransferFund, answer<&Spi::OnErrRtnTransferFund>},
    {VAZU_TID_RtnTransferPosition, report<&Spi::OnRtnTransferPosition>},
    {VAZU_TID_ErrRtnTransferPosition, answer<&Spi::OnErrRtnTransferPosition>},
    {VAZU_TID_RtnTransferStockPosition, report<&Spi::OnRtnTransferStockPosition>},
    {VAZU_TID_ErrRtnTransferStockPosition, answer<&Spi::OnErrRtnTransferStockPosition>},
    {VAZU_TID_RtnMarketStatus, report<&Spi::OnRtnMarketStatus>},
    {VAZU_TID_RtnTradingNotice, report<&Spi::OnRtnTradingNotice>},
};

constexpr Route PUBLIC_ROUTES[] = {
    {VAZU_TID_RtnMarketStatus, report<&Spi::OnRtnMarketStatus>},
};

#define QUERY_ROUTE(Name) query<&Spi::OnRspQry##Name, QrySearch##Name##Set>(),
constexpr KeloBase::QueryRoute QUERY_ROUTES[] = {KELO_OPTIONS_QUERIES(QUERY_ROUTE)};
#undef QUERY_ROUTE

}  // namespace

constinit const KeloBase::TraderProfile PROFILE{
    .name = "sptraderapi",
    .network = {.receive_timeout = false, .nezo_field_id = VAZU_FID_NezoUserInfo, .nezo_version = 2},
    .query_login = {VAZU_TID_NtfQryUserLogin, VAZU_FID_QryUserLogin},
    .latency_report = {VAZU_TID_SetApiIndex, VAZU_FID_ApiIndex},
    .logout_answer = VAZU_TID_RspUserLogout,
    .status_unknown = '0',
    .status_unmeasured = '7',
    .zero_limit_lifts_window = false,
    .prints_interfaces = true,
    .business_unit_from_investor = true,
    .answer_routes = ANSWER_ROUTES,
    .notice_routes = NOTICE_ROUTES,
    .private_routes = PRIVATE_ROUTES,
    .public_routes = PUBLIC_ROUTES,
    .query_routes = QUERY_ROUTES,
};

}  // namespace KELOSPAPI
