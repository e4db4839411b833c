// The options trading interface. C++11 or later; link with -lsptraderapi.
//
//     using namespace KELOSPAPI;
//     class Program : public CKELOVazuSPTraderSpi {
//         void OnFrontConnected() override { api->ReqUserLogin(&login, 1); }
//         void OnRspUserLogin(...) override {         // comes again after every lost connection
//             if (info->ErrorID == 0 && !sent) sent = api->ReqOrderInsert(&order, 2) == 0;
//         }
//         void OnRtnTrade(CKELOVazuSPTradeField* trade) override { ... }
//     } program;
//
//     char address[] = "tcp://10.0.0.1:6500";
//     api = CKELOVazuSPTraderApi::CreateVazuSPTraderApi("flows");  // a directory that exists
//     api->RegisterSpi(&program);
//     api->RegisterFront(address);
//     api->SubscribePrivateTopic(RESUME_FROM_FILE);
//     api->Init();
//     ...
//     api->Release();
//
// Texts from the library and the platform are in GBK.
#pragma once

#include "sptraderapi_struct.h"

namespace KELOSPAPI {

/// Where the private or the public flow begins at each login, also at the one after a lost connection.
enum KELO_TE_RESUME_TYPE : int {
    /// With the trading day: every login repeats all of it. The simplest for a program that may be restarted: only its
    /// own orders must be on disk, each before it is sent. It counts each fill once, by ExchangeID, OrderSysID and
    /// TradeID. For orders without an answer see OnFrontDisconnected.
    RESUME_FROM_START = 0,

    /// Behind the last message whose callback has returned, also in an earlier run of the program on this trading day.
    /// You hear each message once, so what you need after a restart must be on disk before the callback returns: also
    /// fills of which you do not know yet whose they are. Only after a crash inside or right behind a callback, that
    /// one comes again, and of an order and a trade that came in one message, both.
    RESUME_FROM_FILE = 1,

    /// With what comes from now on: what happened while you were not logged in is skipped.
    RESUME_FROM_NOW = 2
};

/// What you hear. Override what you need.
///
/// When: OnRsp... answers a request of yours and bears its request id; ErrorID 0 in its RspInfo is success. OnRtn...
/// and OnErrRtn... come on the private or the public flow, in the platform's order, and only if you subscribed to it.
/// They can overtake an answer.
///
/// Whose: the private flow tells of the whole account, also of earlier runs and other programs, whose request ids may
/// equal yours. An order is yours if it bears your OrderRef and the FrontID and SessionID of the login that sent it:
/// write these down before you send it, and forget the session before each ReqUserLogin. If other threads send, hold
/// one lock while you write down and send, and the same one while you forget and log in: then the order leaves in that
/// session or not at all. Its fills and late refusals go by ExchangeID and OrderSysID, which its answer or OnRtnOrder
/// tells, perhaps only after them.
///
/// Where: all callbacks run on one thread of the library, one at a time. A slow one delays the others, but no order.
///
/// How long: pointers are valid until the callback returns; copy what you keep. Only a query's row can be null.
/// Every text is terminated.
///
/// What you may call from a callback: everything but Release and Join. Let no exception escape.
class CKELOVazuSPTraderSpi {
public:
    /// The connection to a front is up, for the first time or again. Nobody is logged in: call ReqUserLogin now.
    /// A login that comes when the front has closed the connection again can be lost with it.
    virtual void OnFrontConnected() {}

    /// The connection is lost, and the login with it. All that was received before has been delivered. Requests that
    /// had not reached the front never will. Those that had, it may work off a little after your next login: your
    /// broker knows how long that takes, and which filter of ReqQryOrder finds every order. An order that it does not
    /// find afterwards does not exist; sent again before, it can trade twice.
    /// The library connects again by itself, once a second.
    ///   -4 receive error      -5 send error      -15 closed by the front      -16 nothing could be sent
    ///   -6, -7, -8, -9, -11 a package that breaks the protocol
    /// Silence ends no connection, however many other fronts are registered. While the network is down requests wait,
    /// and can still arrive minutes later. Wait for answers with a limit: only Release gives such a connection up.
    virtual void OnFrontDisconnected(int /*reason*/) {}

    /// The front refuses a request: this comes in place of the usual answer. `is_last` is always true.
    virtual void OnRspError(CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {}

    /// How the connection looks from both ends.
    virtual void OnRspGetConnectionInfo(CKELOVazuSPConnectionInfoField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {
    }

    /// With ErrorID 0 you are logged in, and may send orders and queries from this very callback. It comes when the
    /// connection for queries is up too, after two seconds at the latest; the subscribed flows begin after it.
    virtual void OnRspUserLogin(CKELOVazuSPRspUserLoginField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// With ErrorID 0 you are logged out, perhaps unasked; the connection stays. What was received until then has been
    /// delivered.
    virtual void OnRspUserLogout(CKELOVazuSPUserLogoutField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    virtual void OnRspUserPasswordUpdate(CKELOVazuSPUserPasswordUpdateField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnRspInputDeviceSerial(CKELOVazuSPRspInputDeviceSerialField*, CKELOVazuSPRspInfoField*,
                                        int /*request_id*/) {}

    /// The front has taken an order or, with an ErrorID, refused it. What becomes of it comes by OnRtnOrder.
    virtual void OnRspOrderInsert(CKELOVazuSPInputOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// Private flow: an order has a new state. Its VolumeTraded can be ahead of OnRtnTrade.
    /// The front may tell an order and its last trade in one message. You then hear OnRtnOrder and right after it
    /// OnRtnTrade, both with an empty BusinessUnitID; separate returns and query rows keep theirs.
    virtual void OnRtnOrder(CKELOVazuSPOrderField*) {}

    /// Private flow: an order that the front had taken was refused.
    virtual void OnErrRtnOrderInsert(CKELOVazuSPInputOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// The front has taken a cancel or refused it. The order is cancelled only when OnRtnOrder says so.
    virtual void OnRspOrderAction(CKELOVazuSPInputOrderActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// Private flow: a cancel that the front had taken was refused.
    virtual void OnErrRtnOrderAction(CKELOVazuSPInputOrderActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// Private flow: an order was filled, wholly or in part.
    virtual void OnRtnTrade(CKELOVazuSPTradeField*) {}

    /// Exercises, in the same way as orders: answers, and on the private flow states and late refusals.
    virtual void OnRspExerciseInsert(CKELOVazuSPInputExerciseField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnExercise(CKELOVazuSPExerciseField*) {}
    virtual void OnErrRtnExerciseInsert(CKELOVazuSPInputExerciseField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRspExerciseAction(CKELOVazuSPInputExerciseActionField*, CKELOVazuSPRspInfoField*,
                                     int /*request_id*/) {}
    virtual void OnErrRtnExerciseAction(CKELOVazuSPInputExerciseActionField*, CKELOVazuSPRspInfoField*,
                                        int /*request_id*/) {}

    /// Locks of the underlying security, in the same way.
    virtual void OnRspLockInsert(CKELOVazuSPInputLockField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnLock(CKELOVazuSPLockField*) {}
    virtual void OnErrRtnLockInsert(CKELOVazuSPInputLockField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRspLockAction(CKELOVazuSPInputLockActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnErrRtnLockAction(CKELOVazuSPInputLockActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// Private flow: a disposal of stock has a new state. No request of this library makes one.
    virtual void OnRtnStockDisposal(CKELOVazuSPStockDisposalField*) {}

    /// Orders that combine positions or split a combination, in the same way as orders.
    virtual void OnRspCombOrderInsert(CKELOVazuSPInputCombOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnCombOrder(CKELOVazuSPCombOrderField*) {}
    virtual void OnErrRtnCombOrderInsert(CKELOVazuSPInputCombOrderField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnRspCombOrderAction(CKELOVazuSPInputCombOrderActionField*, CKELOVazuSPRspInfoField*,
                                      int /*request_id*/) {}
    virtual void OnErrRtnCombOrderAction(CKELOVazuSPInputCombOrderActionField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}

    /// Conditional orders, in the same way. Their query gives another structure than their return.
    virtual void OnRspCondOrderInsert(CKELOVazuSPInputCondOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnCondOrder(CKELOVazuSPConditionOrderField*) {}
    virtual void OnErrRtnCondOrderInsert(CKELOVazuSPInputCondOrderField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnRspCondOrderAction(CKELOVazuSPInputCondOrderActionField*, CKELOVazuSPRspInfoField*,
                                      int /*request_id*/) {}
    virtual void OnErrRtnCondOrderAction(CKELOVazuSPInputCondOrderActionField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}

    /// Combined exercises of a call and a put, in the same way.
    virtual void OnRspCombExerciseInsert(CKELOVazuSPInputCombExerciseField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnRtnCombExercise(CKELOVazuSPCombExerciseField*) {}
    virtual void OnErrRtnCombExerciseInsert(CKELOVazuSPInputCombExerciseField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/) {}
    virtual void OnRspCombExerciseAction(CKELOVazuSPInputCombExerciseActionField*, CKELOVazuSPRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnErrRtnCombExerciseAction(CKELOVazuSPInputCombExerciseActionField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/) {}

    /// The answers to the requests of the same names.
    virtual void OnRspInquiryMaxLockVolume(CKELOVazuSPRspInquiryMaxLockVolumeField*, CKELOVazuSPRspInfoField*,
                                           int /*request_id*/) {}
    virtual void OnRspInquiryMaxCoverVolume(CKELOVazuSPRspInquiryMaxCoverVolumeField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/) {}
    virtual void OnRspInquirySplitCombMarginDifference(CKELOVazuSPRspInquirySplitCombMarginDifferenceField*,
                                                       CKELOVazuSPRspInfoField*, int /*request_id*/) {}

    /// Transfers of funds: the answer, and on the private flow the transfer's state or a late refusal.
    virtual void OnRspTransferFund(CKELOVazuSPInputTransferFundField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnTransferFund(CKELOVazuSPTransferFundField*) {}
    virtual void OnErrRtnTransferFund(CKELOVazuSPInputTransferFundField*, CKELOVazuSPRspInfoField*,
                                      int /*request_id*/) {}

    /// Private flow: transfers of option positions. No request of this library makes one.
    virtual void OnRtnTransferPosition(CKELOVazuSPTransferPositionField*) {}
    virtual void OnErrRtnTransferPosition(CKELOVazuSPInputTransferPositionField*, CKELOVazuSPRspInfoField*,
                                          int /*request_id*/) {}

    /// Transfers of stock, in the same way as those of funds.
    virtual void OnRspTransferStockPosition(CKELOVazuSPInputTransferStockPositionField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/) {}
    virtual void OnRtnTransferStockPosition(CKELOVazuSPTransferStockPositionField*) {}
    virtual void OnErrRtnTransferStockPosition(CKELOVazuSPInputTransferStockPositionField*, CKELOVazuSPRspInfoField*,
                                               int /*request_id*/) {}

    /// Inquiries about funds and stock held elsewhere.
    virtual void OnRspInquiryJZFund(CKELOVazuSPRspInquiryJZFundField*, CKELOVazuSPRspInfoField*, int /*request_id*/) {}
    virtual void OnRspInquiryBankAccountFund(CKELOVazuSPRspInquiryBankAccountFundField*, CKELOVazuSPRspInfoField*,
                                             int /*request_id*/) {}
    virtual void OnRspInquiryStockPosition(CKELOVazuSPRspInquiryStockPositionField*, CKELOVazuSPRspInfoField*,
                                           int /*request_id*/) {}

    /// Public or private flow: a market has a new status.
    virtual void OnRtnMarketStatus(CKELOVazuSPMarketStatusField*) {}

    /// Private flow: a notice from the broker.
    virtual void OnRtnTradingNotice(CKELOVazuSPTradingNoticeField*) {}

    /// The answers to queries: one call for each row with `is_last` false, then exactly one with a null row and
    /// `is_last` true, which is the only one when nothing was found or when RspInfo tells of an error. Rows give way to
    /// all other callbacks. A query that is lost with its connection is never answered, or never ended: ask again after
    /// a while.
    virtual void OnRspQryExchange(CKELOVazuSPExchangeField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryMarketData(CKELOVazuSPMarketDataField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQrySecurity(CKELOVazuSPSecurityField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryBUProxy(CKELOVazuSPBUProxyField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                 bool /*is_last*/) {}
    virtual void OnRspQryUser(CKELOVazuSPUserField*, CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryInvestor(CKELOVazuSPInvestorField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryShareholderAccount(CKELOVazuSPShareholderAccountField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryTradingAccount(CKELOVazuSPTradingAccountField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryOrder(CKELOVazuSPOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {
    }
    virtual void OnRspQryTrade(CKELOVazuSPTradeField*, CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {
    }
    virtual void OnRspQryPosition(CKELOVazuSPPositionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryTradingFee(CKELOVazuSPTradingFeeField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQryInvestorTradingFee(CKELOVazuSPInvestorTradingFeeField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryInvestorMarginFee(CKELOVazuSPInvestorMarginFeeField*, CKELOVazuSPRspInfoField*,
                                           int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryOrderFundDetail(CKELOVazuSPOrderFundDetailField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryFundTransferDetail(CKELOVazuSPFundTransferDetailField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryPositionTransferDetail(CKELOVazuSPPositionTransferDetailField*, CKELOVazuSPRspInfoField*,
                                                int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryOrderAction(CKELOVazuSPOrderActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                     bool /*is_last*/) {}
    virtual void OnRspQryStockPosition(CKELOVazuSPStockPositionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                       bool /*is_last*/) {}
    virtual void OnRspQryLock(CKELOVazuSPLockField*, CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryExercise(CKELOVazuSPExerciseField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryLockPosition(CKELOVazuSPLockPositionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                      bool /*is_last*/) {}
    virtual void OnRspQryExerciseAction(CKELOVazuSPExerciseActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryLockAction(CKELOVazuSPLockActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQryStockPositionTransferDetail(CKELOVazuSPStockPositionTransferDetailField*,
                                                     CKELOVazuSPRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryTradingNotice(CKELOVazuSPTradingNoticeField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                       bool /*is_last*/) {}
    virtual void OnRspQryStockDisposal(CKELOVazuSPStockDisposalField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                       bool /*is_last*/) {}
    virtual void OnRspQryStockDisposalAction(CKELOVazuSPStockDisposalActionField*, CKELOVazuSPRspInfoField*,
                                             int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryCondOrder(CKELOVazuSPCondOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryCondOrderAction(CKELOVazuSPCondOrderActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryInvestorLimitPosition(CKELOVazuSPInvestorLimitPositionField*, CKELOVazuSPRspInfoField*,
                                               int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryInvestorLimitAmount(CKELOVazuSPInvestorLimitAmountField*, CKELOVazuSPRspInfoField*,
                                             int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryCombOrderAction(CKELOVazuSPCombOrderActionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryCombOrder(CKELOVazuSPCombOrderField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryCombPosition(CKELOVazuSPCombPositionField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                      bool /*is_last*/) {}
    virtual void OnRspQryCombPosDetail(CKELOVazuSPCombPosDetailField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                       bool /*is_last*/) {}
    virtual void OnRspQryExerciseAppointment(CKELOVazuSPExerciseAppointmentField*, CKELOVazuSPRspInfoField*,
                                             int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryInsufficientCoveredStockPosition(CKELOVazuSPInsufficientCoveredStockPositionField*,
                                                          CKELOVazuSPRspInfoField*, int /*request_id*/,
                                                          bool /*is_last*/) {}
    virtual void OnRspQryCombSecurity(CKELOVazuSPCombSecurityField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                      bool /*is_last*/) {}
    virtual void OnRspQryCombExercise(CKELOVazuSPCombExerciseField*, CKELOVazuSPRspInfoField*, int /*request_id*/,
                                      bool /*is_last*/) {}
    virtual void OnRspQryCombExerciseAction(CKELOVazuSPCombExerciseActionField*, CKELOVazuSPRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}

    /// The library never deletes your object; keep it until Release has returned.
    virtual ~CKELOVazuSPTraderSpi() {}
};

/// What you can do, from any thread. A forked child must call none of it, not even Release: a call can hang there, and
/// a request reaches nobody, whatever it returns.
///
/// A request copies its structure, waits for no network, never throws and is no cancellation point:
///    0  it is on its way; the answer comes to the callback of the same name, with your `request_id`
///   -1  not sent: you are not logged in, the connection is down, the structure is null, or memory has run out
///   -2  not sent: the front's limit of orders, or of cancels, in one second is reached
///
/// The BusinessUnitID of a request or a filter is never read: the library sends the InvestorID in its place.
class __attribute__((visibility("default"))) CKELOVazuSPTraderApi {
public:
    /// Starts and connects nothing yet.
    ///
    /// flow_path          An existing directory for the files that remember how far the flows were heard; null is the
    ///                    one that is current now. Each object needs one of its own, also in another program, and
    ///                    the same again after a restart: those that share one skip returns, or hear them again. An
    ///                    object that cannot open its file hears the whole day again after every restart.
    /// encrypt            Scramble all that is sent by TCP. It has no key: it hides from a glance, nothing more.
    /// mode               '0' The threads sleep when idle. A request that finds them asleep sends itself and wakes
    ///                        them: the call takes some tens of microseconds, but the order leaves at its start.
    ///                    '1' The same, but requests without a password go by UDP once the front has offered a channel
    ///                        and asks for them there while no request by TCP is unanswered: a program that always has
    ///                        one open stays on TCP. A channel serves one login: after a logout all goes by TCP until
    ///                        the front offers another.
    ///                        Requests that the front has not taken by UDP are lost, with no answer and no callback,
    ///                        when it ends the login or the connection, when it offers another channel, as after each
    ///                        login, and when they have waited for ten seconds. Queries tell what became of them. Those
    ///                        that were sent stay in memory as long as the channel lives.
    ///                        If the front has asked before the login, the returns go by UDP too, until it offers
    ///                        another channel. Where datagrams no longer pass, or only one way, they can stay away
    ///                        until a request has waited those ten seconds; then all come by TCP.
    ///                        Wait for a logout's answer before the next login: they go different ways, and the front
    ///                        could take the logout last.
    ///                    '2' Two threads never sleep: fastest, at two busy cores. Under real-time priority these must
    ///                        be theirs alone, and queries need another. A call takes under a microsecond.
    /// udp_local_address  For mode '1': the dotted address of the local interface on which the front is reached. With
    ///                    another one all stays on TCP. Null takes the host's first: name it where there are several.
    static CKELOVazuSPTraderApi* CreateVazuSPTraderApi(const char* flow_path = nullptr, bool encrypt = false,
                                                       char mode = '0', const char* udp_local_address = nullptr);

    static const char* GetApiVersion();

    /// Ends the threads and connections and deletes the object, in any state. It waits for a callback that is running;
    /// none comes afterwards. Then it gives your last requests 0.8 seconds at most to be read by the front, so it is
    /// back within a second. A program that is killed, or ends without Release, gives them no time. What has not
    /// reached the front by then never will, as with a lost connection: see OnFrontDisconnected. Wait for the answers
    /// that matter first. Never from a callback, and not while other threads still call (Join may wait). It hangs while
    /// its caller holds a lock that a callback needs, such as Python's interpreter lock.
    virtual void Release() = 0;

    /// Starts the threads and connects. Does nothing without a front or a name server, or a second time.
    /// Mistakes are silent: with a host name in place of a dotted address, without the "//" or at a closed port, it
    /// tries again every second, with no callback and no output. Wait for OnFrontConnected with a limit.
    ///
    /// It takes three threads and about ten descriptors; where these run short, no callback ever comes. The threads may
    /// run where the caller may: pin your own thread to a core afterwards. They block SIGHUP, SIGINT, SIGQUIT,
    /// SIGTERM and SIGCHLD, which go to your program's other threads: in a callback raise(SIGTERM) does nothing, and a
    /// thread or program that you start there inherits the block, but a child from fork() does not. Any other signal
    /// may strike these threads: block it before Init if you wait for it, let its handler preserve errno, and ignore
    /// SIGPIPE if your program is to outlive whoever reads its output, as the library prints too.
    virtual void Init() = 0;

    /// Waits until another thread has called Release, and returns 0; before Init, at once.
    virtual int Join() = 0;

    /// Before Init: addresses written tcp://host:port with a dotted IPv4 host, separated by commas. When one cannot be
    /// reached the next is tried, round and round. One that accepts the connection keeps its turn, even if it then
    /// stays silent or closes it.
    virtual void RegisterFront(char* addresses) = 0;

    /// Before Init, in place of fronts or beside them: name servers, which are asked for a front. One that accepts
    /// the connection is waited for without a limit. The first answer is the only one, even if empty.
    virtual void RegisterNameServer(char* addresses) = 0;

    /// Null silences the callbacks; what comes meanwhile counts as heard. Another object takes over from the next
    /// callback on. One may still be running in the first: keep that until Release has returned.
    virtual void RegisterSpi(CKELOVazuSPTraderSpi* spi) = 0;

    /// Before the login. The private flow has all that is yours, the public one the markets' status.
    virtual void SubscribePrivateTopic(KELO_TE_RESUME_TYPE resume_type) = 0;
    virtual void SubscribePublicTopic(KELO_TE_RESUME_TYPE resume_type) = 0;

    /// This and ReqUserLogin need no login. Before the first connection and after OnFrontDisconnected they are kept for
    /// the next one; but they return -1 until Init has a front, which a name server may have yet to tell.
    virtual int ReqGetConnectionInfo(int request_id) = 0;

    /// Call it from OnFrontConnected, every time, and after a refusal or a logout from the callback that tells of it.
    /// From elsewhere it can be a second login on its connection, and your orders be in another session than you think.
    /// The library sets ProtocolInfo, GWInnerIPAddress and GWMacAddress, and fills in InnerIPAddress, MacAddress,
    /// AuthMode and Lang where you leave them empty. One that is kept for the next connection lacks the measured ones.
    /// This and ReqGetConnectionInfo may print lines like "eth0: Success" or "lo: Invalid argument" on standard error.
    /// Whatever they say, they mean no harm.
    virtual int ReqUserLogin(CKELOVazuSPReqUserLoginField* request, int request_id) = 0;

    /// From here on, all need the login.
    virtual int ReqUserLogout(CKELOVazuSPUserLogoutField* request, int request_id) = 0;
    virtual int ReqUserPasswordUpdate(CKELOVazuSPUserPasswordUpdateField* request, int request_id) = 0;
    virtual int ReqInputDeviceSerial(CKELOVazuSPReqInputDeviceSerialField* request, int request_id) = 0;

    /// Only these two can return -2. The front sets each a limit for all exchanges together, and one each for the
    /// ExchangeID '1' and '2'. A request that its exchange's limit refuses still counts in the total:
    /// wait a second before you repeat it.
    virtual int ReqOrderInsert(CKELOVazuSPInputOrderField* request, int request_id) = 0;
    virtual int ReqOrderAction(CKELOVazuSPInputOrderActionField* request, int request_id) = 0;

    virtual int ReqExerciseInsert(CKELOVazuSPInputExerciseField* request, int request_id) = 0;
    virtual int ReqExerciseAction(CKELOVazuSPInputExerciseActionField* request, int request_id) = 0;
    virtual int ReqLockInsert(CKELOVazuSPInputLockField* request, int request_id) = 0;
    virtual int ReqLockAction(CKELOVazuSPInputLockActionField* request, int request_id) = 0;
    virtual int ReqCombOrderInsert(CKELOVazuSPInputCombOrderField* request, int request_id) = 0;
    virtual int ReqCombOrderAction(CKELOVazuSPInputCombOrderActionField* request, int request_id) = 0;
    virtual int ReqCondOrderInsert(CKELOVazuSPInputCondOrderField* request, int request_id) = 0;
    virtual int ReqCondOrderAction(CKELOVazuSPInputCondOrderActionField* request, int request_id) = 0;
    virtual int ReqCombExerciseInsert(CKELOVazuSPInputCombExerciseField* request, int request_id) = 0;
    virtual int ReqCombExerciseAction(CKELOVazuSPInputCombExerciseActionField* request, int request_id) = 0;

    virtual int ReqInquiryMaxLockVolume(CKELOVazuSPReqInquiryMaxLockVolumeField* request, int request_id) = 0;
    virtual int ReqInquiryMaxCoverVolume(CKELOVazuSPReqInquiryMaxCoverVolumeField* request, int request_id) = 0;
    virtual int ReqInquirySplitCombMarginDifference(CKELOVazuSPReqInquirySplitCombMarginDifferenceField* request,
                                                    int request_id) = 0;
    virtual int ReqTransferFund(CKELOVazuSPInputTransferFundField* request, int request_id) = 0;
    virtual int ReqTransferStockPosition(CKELOVazuSPInputTransferStockPositionField* request, int request_id) = 0;
    virtual int ReqInquiryJZFund(CKELOVazuSPReqInquiryJZFundField* request, int request_id) = 0;
    virtual int ReqInquiryBankAccountFund(CKELOVazuSPReqInquiryBankAccountFundField* request, int request_id) = 0;
    virtual int ReqInquiryStockPosition(CKELOVazuSPReqInquiryStockPositionField* request, int request_id) = 0;

    /// Queries travel on a connection of their own, to the front's port + 1, and never hold up an order. While it is
    /// down they return -1. The server decides what each member of a filter means, and which value selects everything.
    virtual int ReqQryExchange(CKELOVazuSPQryExchangeField* filter, int request_id) = 0;
    virtual int ReqQryMarketData(CKELOVazuSPQryMarketDataField* filter, int request_id) = 0;
    virtual int ReqQrySecurity(CKELOVazuSPQrySecurityField* filter, int request_id) = 0;
    virtual int ReqQryBUProxy(CKELOVazuSPQryBUProxyField* filter, int request_id) = 0;
    virtual int ReqQryUser(CKELOVazuSPQryUserField* filter, int request_id) = 0;
    virtual int ReqQryInvestor(CKELOVazuSPQryInvestorField* filter, int request_id) = 0;
    virtual int ReqQryShareholderAccount(CKELOVazuSPQryShareholderAccountField* filter, int request_id) = 0;
    virtual int ReqQryTradingAccount(CKELOVazuSPQryTradingAccountField* filter, int request_id) = 0;
    virtual int ReqQryOrder(CKELOVazuSPQryOrderField* filter, int request_id) = 0;
    virtual int ReqQryTrade(CKELOVazuSPQryTradeField* filter, int request_id) = 0;
    virtual int ReqQryPosition(CKELOVazuSPQryPositionField* filter, int request_id) = 0;
    virtual int ReqQryTradingFee(CKELOVazuSPQryTradingFeeField* filter, int request_id) = 0;
    virtual int ReqQryInvestorTradingFee(CKELOVazuSPQryInvestorTradingFeeField* filter, int request_id) = 0;
    virtual int ReqQryInvestorMarginFee(CKELOVazuSPQryInvestorMarginFeeField* filter, int request_id) = 0;
    virtual int ReqQryOrderFundDetail(CKELOVazuSPQryOrderFundDetailField* filter, int request_id) = 0;
    virtual int ReqQryFundTransferDetail(CKELOVazuSPQryFundTransferDetailField* filter, int request_id) = 0;
    virtual int ReqQryPositionTransferDetail(CKELOVazuSPQryPositionTransferDetailField* filter, int request_id) = 0;
    virtual int ReqQryOrderAction(CKELOVazuSPQryOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryStockPosition(CKELOVazuSPQryStockPositionField* filter, int request_id) = 0;
    virtual int ReqQryLock(CKELOVazuSPQryLockField* filter, int request_id) = 0;
    virtual int ReqQryExercise(CKELOVazuSPQryExerciseField* filter, int request_id) = 0;
    virtual int ReqQryLockPosition(CKELOVazuSPQryLockPositionField* filter, int request_id) = 0;
    virtual int ReqQryExerciseAction(CKELOVazuSPQryExerciseActionField* filter, int request_id) = 0;
    virtual int ReqQryLockAction(CKELOVazuSPQryLockActionField* filter, int request_id) = 0;
    virtual int ReqQryStockPositionTransferDetail(CKELOVazuSPQryStockPositionTransferDetailField* filter,
                                                  int request_id) = 0;
    virtual int ReqQryTradingNotice(CKELOVazuSPQryTradingNoticeField* filter, int request_id) = 0;
    virtual int ReqQryStockDisposal(CKELOVazuSPQryStockDisposalField* filter, int request_id) = 0;
    virtual int ReqQryStockDisposalAction(CKELOVazuSPQryStockDisposalActionField* filter, int request_id) = 0;
    virtual int ReqQryCondOrder(CKELOVazuSPQryCondOrderField* filter, int request_id) = 0;
    virtual int ReqQryCondOrderAction(CKELOVazuSPQryCondOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryInvestorLimitPosition(CKELOVazuSPQryInvestorLimitPositionField* filter, int request_id) = 0;
    virtual int ReqQryInvestorLimitAmount(CKELOVazuSPQryInvestorLimitAmountField* filter, int request_id) = 0;
    virtual int ReqQryCombOrderAction(CKELOVazuSPQryCombOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryCombOrder(CKELOVazuSPQryCombOrderField* filter, int request_id) = 0;
    virtual int ReqQryCombPosition(CKELOVazuSPQryCombPositionField* filter, int request_id) = 0;
    virtual int ReqQryCombPosDetail(CKELOVazuSPQryCombPosDetailField* filter, int request_id) = 0;
    virtual int ReqQryExerciseAppointment(CKELOVazuSPQryExerciseAppointmentField* filter, int request_id) = 0;
    virtual int ReqQryInsufficientCoveredStockPosition(CKELOVazuSPQryInsufficientCoveredStockPositionField* filter,
                                                       int request_id) = 0;
    virtual int ReqQryCombSecurity(CKELOVazuSPQryCombSecurityField* filter, int request_id) = 0;
    virtual int ReqQryCombExercise(CKELOVazuSPQryCombExerciseField* filter, int request_id) = 0;
    virtual int ReqQryCombExerciseAction(CKELOVazuSPQryCombExerciseActionField* filter, int request_id) = 0;

protected:
    /// Use Release.
    ~CKELOVazuSPTraderApi() = default;
};

}  // namespace KELOSPAPI
