// The stock trading interface. C++11 or later; link with -ltraderapi.
//
//     using namespace KELOSTOCKAPI;
//     class Program : public CKELOVazuTraderSpi {
//         void OnFrontConnected() override { api->ReqUserLogin(&login, 1); }
//         void OnRspUserLogin(...) override {         // comes again after every lost connection
//             if (info->ErrorID == 0 && !sent) sent = api->ReqOrderInsert(&order, 2) == 0;
//         }
//         void OnRtnTrade(CKELOVazuTradeField* trade) override { ... }
//     } program;
//
//     char address[] = "tcp://10.0.0.1:6500";
//     api = CKELOVazuTraderApi::CreateVazuTraderApi("flows");  // a directory that exists
//     api->RegisterSpi(&program);
//     api->RegisterFront(address);
//     api->SubscribePrivateTopic(RESUME_FROM_FILE);
//     api->Init();
//     ...
//     api->Release();
//
// Texts from the library and the platform are in GBK.
#pragma once

#include "traderapi_struct.h"

namespace KELOSTOCKAPI {

/// Where the private or the public flow begins at each login, also at the one after a lost connection.
enum KELO_TE_RESUME_TYPE : int {
    /// With the trading day: every login repeats all of it. The simplest for a program that may be restarted: only its
    /// own orders must be on disk, each before it is sent. It counts each fill once, by ExchangeID, OrderSysID and
    /// TradeID. For orders without an answer see OnFrontDisconnected.
    RESUME_FROM_START = 0,

    /// Behind the last message whose callback has returned, also in an earlier run of the program on this trading day.
    /// You hear each message once, so what you need after a restart must be on disk before the callback returns: also
    /// fills of which you do not know yet whose they are. Only after a crash inside or right behind a callback, that
    /// one comes again.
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
class CKELOVazuTraderSpi {
public:
    /// The connection to a front is up, for the first time or again. Nobody is logged in: call ReqUserLogin now.
    /// A login that comes when the front has closed the connection again can be lost with it.
    virtual void OnFrontConnected() {}

    /// The connection is lost, and the login with it. All that was received before has been delivered. Requests that
    /// had not reached the front never will. Those that had, it may work off a little after your next login: your
    /// broker knows how long that takes, and which filter of ReqQryOrder finds every order. An order that it does not
    /// find afterwards does not exist; sent again before, it can trade twice.
    /// The library connects again by itself, once a second.
    ///   -4 receive error      -5 send error      -12 nothing received for 10 to 20 s       -15 closed by the front
    ///   -6, -7, -8, -9, -11 a package that breaks the protocol                             -16 nothing could be sent
    virtual void OnFrontDisconnected(int /*reason*/) {}

    /// The front refuses a request: this comes in place of the usual answer. `is_last` is always true.
    virtual void OnRspError(CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}

    /// How the connection looks from both ends.
    virtual void OnRspGetConnectionInfo(CKELOVazuConnectionInfoField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// With ErrorID 0 you are logged in, and may send orders and queries from this very callback. It comes when the
    /// connection for queries is up too, after two seconds at the latest; the subscribed flows begin after it.
    virtual void OnRspUserLogin(CKELOVazuRspUserLoginField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// With ErrorID 0 you are logged out, perhaps unasked; the connection stays. What was received until then has been
    /// delivered. An ext front that ends its own login calls this too; the main login then stays.
    virtual void OnRspUserLogout(CKELOVazuUserLogoutField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    virtual void OnRspUserPasswordUpdate(CKELOVazuUserPasswordUpdateField*, CKELOVazuRspInfoField*,
                                         int /*request_id*/) {}
    virtual void OnRspInputDeviceSerial(CKELOVazuRspInputDeviceSerialField*, CKELOVazuRspInfoField*,
                                        int /*request_id*/) {}

    /// The front has taken an order or, with an ErrorID, refused it. What becomes of it comes by OnRtnOrder.
    virtual void OnRspOrderInsert(CKELOVazuInputOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRspPublicOfferedFundOrderInsert(CKELOVazuInputOrderField*, CKELOVazuRspInfoField*,
                                                   int /*request_id*/) {}

    /// Private flow: an order has a new state. Its VolumeTraded can be ahead of OnRtnTrade.
    virtual void OnRtnOrder(CKELOVazuOrderField*) {}

    /// Private flow: an order that the front had taken was refused.
    virtual void OnErrRtnOrderInsert(CKELOVazuInputOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// Private flow: an order was filled, wholly or in part.
    virtual void OnRtnTrade(CKELOVazuTradeField*) {}

    /// The front has taken a cancel or refused it. The order is cancelled only when OnRtnOrder says so.
    virtual void OnRspOrderAction(CKELOVazuInputOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// Private flow: a cancel that the front had taken was refused.
    virtual void OnErrRtnOrderAction(CKELOVazuInputOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// Conditional orders, in the same way.
    virtual void OnRspCondOrderInsert(CKELOVazuInputCondOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnCondOrder(CKELOVazuConditionOrderField*) {}
    virtual void OnErrRtnCondOrderInsert(CKELOVazuInputCondOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRspCondOrderAction(CKELOVazuInputCondOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/) {
    }
    virtual void OnErrRtnCondOrderAction(CKELOVazuInputCondOrderActionField*, CKELOVazuRspInfoField*,
                                         int /*request_id*/) {}

    /// Negotiated orders, in the same way.
    virtual void OnRspNegoOrderInsert(CKELOVazuInputNegoOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnNegoOrder(CKELOVazuNegoOrderField*) {}
    virtual void OnErrRtnNegoOrderInsert(CKELOVazuInputNegoOrderField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnNegoTrade(CKELOVazuNegoTradeField*) {}
    virtual void OnRspNegoOrderAction(CKELOVazuInputNegoOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/) {
    }
    virtual void OnErrRtnNegoOrderAction(CKELOVazuInputNegoOrderActionField*, CKELOVazuRspInfoField*,
                                         int /*request_id*/) {}

    /// The answers to ReqOrderInsertEx and ReqOrderActionEx, whichever front gave them.
    virtual void OnRspOrderInsertEx(CKELOVazuInputOrderExField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRspOrderActionEx(CKELOVazuInputOrderActionExField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// Public flow: a market has a new status.
    virtual void OnRtnMarketStatus(CKELOVazuMarketStatusField*) {}

    /// Transfers: the answer, and on the private flow a late refusal or the transfer's state.
    virtual void OnRspTransferFund(CKELOVazuInputTransferFundField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnErrRtnTransferFund(CKELOVazuInputTransferFundField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRtnTransferFund(CKELOVazuTransferFundField*) {}
    virtual void OnRspTransferPosition(CKELOVazuInputTransferPositionField*, CKELOVazuRspInfoField*,
                                       int /*request_id*/) {}
    virtual void OnErrRtnTransferPosition(CKELOVazuInputTransferPositionField*, CKELOVazuRspInfoField*,
                                          int /*request_id*/) {}
    virtual void OnRtnTransferPosition(CKELOVazuTransferPositionField*) {}

    /// Private flow: transfers made by other systems of the broker.
    virtual void OnRtnPeripheryTransferPosition(CKELOVazuPeripheryTransferPositionField*) {}
    virtual void OnRtnPeripheryTransferFund(CKELOVazuPeripheryTransferFundField*) {}

    /// Inquiries about funds held elsewhere.
    virtual void OnRspInquiryJZFund(CKELOVazuRspInquiryJZFundField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRspInquiryBankAccountFund(CKELOVazuRspInquiryBankAccountFundField*, CKELOVazuRspInfoField*,
                                             int /*request_id*/) {}

    /// Private flow: a notice from the broker.
    virtual void OnRtnTradingNotice(CKELOVazuTradingNoticeField*) {}

    /// The answers to the requests of the same names.
    virtual void OnRspInquiryMaxOrderVolume(CKELOVazuRspInquiryMaxOrderVolumeField*, CKELOVazuRspInfoField*,
                                            int /*request_id*/) {}
    virtual void OnRspInquiryTradeConcentration(CKELOVazuInquiryTradeConcentrationField*, CKELOVazuRspInfoField*,
                                                int /*request_id*/) {}
    virtual void OnRspModifyOpenPosCost(CKELOVazuReqModifyOpenPosCostField*, CKELOVazuRspInfoField*,
                                        int /*request_id*/) {}
    virtual void OnRspInputNodeFundAssignment(CKELOVazuInputNodeFundAssignmentField*, CKELOVazuRspInfoField*,
                                              int /*request_id*/) {}
    virtual void OnRspInquiryNodeFundAssignment(CKELOVazuRspInquiryNodeFundAssignmentField*, CKELOVazuRspInfoField*,
                                                int /*request_id*/) {}

    /// The answers to queries: one call for each row with `is_last` false, then exactly one with a null row and
    /// `is_last` true, which is the only one when nothing was found or when RspInfo tells of an error. Rows give way to
    /// all other callbacks. A query that is lost with its connection is never answered, or never ended: ask again after
    /// a while.
    virtual void OnRspQryExchange(CKELOVazuExchangeField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQrySecurity(CKELOVazuSecurityField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryIPOInfo(CKELOVazuIPOInfoField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {
    }
    virtual void OnRspQryUser(CKELOVazuUserField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryInvestor(CKELOVazuInvestorField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryShareholderAccount(CKELOVazuShareholderAccountField*, CKELOVazuRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryRationalInfo(CKELOVazuRationalInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                      bool /*is_last*/) {}
    virtual void OnRspQryOrder(CKELOVazuOrderField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryOrderAction(CKELOVazuOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                     bool /*is_last*/) {}
    virtual void OnRspQryTrade(CKELOVazuTradeField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryTradingAccount(CKELOVazuTradingAccountField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryPosition(CKELOVazuPositionField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryTradingFee(CKELOVazuTradingFeeField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQryInvestorTradingFee(CKELOVazuInvestorTradingFeeField*, CKELOVazuRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryIPOQuota(CKELOVazuIPOQuotaField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                  bool /*is_last*/) {}
    virtual void OnRspQryOrderFundDetail(CKELOVazuOrderFundDetailField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryFundTransferDetail(CKELOVazuFundTransferDetailField*, CKELOVazuRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryPositionTransferDetail(CKELOVazuPositionTransferDetailField*, CKELOVazuRspInfoField*,
                                                int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryPeripheryPositionTransferDetail(CKELOVazuPeripheryPositionTransferDetailField*,
                                                         CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {
    }
    virtual void OnRspQryPeripheryFundTransferDetail(CKELOVazuPeripheryFundTransferDetailField*, CKELOVazuRspInfoField*,
                                                     int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryBondConversionInfo(CKELOVazuBondConversionInfoField*, CKELOVazuRspInfoField*,
                                            int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryBondPutbackInfo(CKELOVazuBondPutbackInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryInvestorCondOrderLimitParam(CKELOVazuInvestorCondOrderLimitParamField*, CKELOVazuRspInfoField*,
                                                     int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryConditionOrder(CKELOVazuConditionOrderField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryCondOrderAction(CKELOVazuCondOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryTradingNotice(CKELOVazuTradingNoticeField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                       bool /*is_last*/) {}
    virtual void OnRspQryIPONumberResult(CKELOVazuIPONumberResultField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryIPOMatchNumberResult(CKELOVazuIPOMatchNumberResultField*, CKELOVazuRspInfoField*,
                                              int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryShareholderSpecPrivilege(CKELOVazuShareholderSpecPrivilegeField*, CKELOVazuRspInfoField*,
                                                  int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryMarket(CKELOVazuMarketField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryETFFile(CKELOVazuETFFileField*, CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {
    }
    virtual void OnRspQryETFBasket(CKELOVazuETFBasketField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryInvestorPositionLimit(CKELOVazuInvestorPositionLimitField*, CKELOVazuRspInfoField*,
                                               int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryImcParams(CKELOVazuImcParamsField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryImcExchangeRate(CKELOVazuImcExchangeRateField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryHKPriceTickInfo(CKELOVazuHKPriceTickInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryLofFundInfo(CKELOVazuLofFundInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                     bool /*is_last*/) {}
    virtual void OnRspQryPledgePosition(CKELOVazuPledgePositionField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryPledgeInfo(CKELOVazuPledgeInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQrySystemNodeInfo(CKELOVazuSystemNodeInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                        bool /*is_last*/) {}
    virtual void OnRspQryStandardBondPosition(CKELOVazuStandardBondPositionField*, CKELOVazuRspInfoField*,
                                              int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryPrematurityRepoOrder(CKELOVazuPrematurityRepoOrderField*, CKELOVazuRspInfoField*,
                                              int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryNegoOrder(CKELOVazuNegoOrderField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryNegoOrderAction(CKELOVazuNegoOrderActionField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                         bool /*is_last*/) {}
    virtual void OnRspQryNegoTrade(CKELOVazuNegoTradeField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                   bool /*is_last*/) {}
    virtual void OnRspQryNegotiationParam(CKELOVazuNegotiationParamField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                          bool /*is_last*/) {}
    virtual void OnRspQryPublicOfferedFundInfo(CKELOVazuPublicOfferedFundInfoField*, CKELOVazuRspInfoField*,
                                               int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryPublicOfferedFundTradeDetail(CKELOVazuPublicOfferedFundTradeDetailField*,
                                                      CKELOVazuRspInfoField*, int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryTenderInfo(CKELOVazuTenderInfoField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                    bool /*is_last*/) {}
    virtual void OnRspQryAdditionalOfferingInfo(CKELOVazuAdditionalOfferingInfoField*, CKELOVazuRspInfoField*,
                                                int /*request_id*/, bool /*is_last*/) {}
    virtual void OnRspQryAdditionalOfferingQuota(CKELOVazuAdditionalOfferingQuotaField*, CKELOVazuRspInfoField*,
                                                 int /*request_id*/, bool /*is_last*/) {}

    /// The library never deletes your object; keep it until Release has returned.
    virtual ~CKELOVazuTraderSpi() {}
};

/// What you can do, from any thread. A forked child must call none of it, not even Release: a call can hang there, and
/// a request reaches nobody, whatever it returns.
///
/// A request copies its structure, waits for no network, never throws and is no cancellation point:
///    0  it is on its way; the answer comes to the callback of the same name, with your `request_id`
///   -1  not sent: you are not logged in, the connection is down, the structure is null, or memory has run out
///   -2  not sent: the front's limit of such requests in one second is reached. Attempts can count too, so wait a
///       second before you repeat it
class __attribute__((visibility("default"))) CKELOVazuTraderApi {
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
    /// ext_route          Keep a second connection, to an ext front; see RegisterFront and ReqOrderInsertEx.
    ///                    This one connection logs in again by itself after a loss, which no callback tells: requests
    ///                    that were unanswered may not have been sent. Its private flow can begin before
    ///                    OnRspUserLogin, and after a loss goes on where it was, whatever the resume type. Use one
    ///                    account for each object: after a lost main connection the ext front may still know the login
    ///                    before, and run orders under that.
    static CKELOVazuTraderApi* CreateVazuTraderApi(const char* flow_path = nullptr, bool encrypt = false,
                                                   char mode = '0', const char* udp_local_address = nullptr,
                                                   bool ext_route = false);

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

    /// Before Init: addresses written tcp://host:port with a dotted IPv4 host, separated by commas. Those behind an '@'
    /// are ext fronts. When one cannot be reached the next is tried, round and round. One that accepts the connection
    /// keeps its turn, even if it then stays silent or closes it.
    virtual void RegisterFront(char* addresses) = 0;

    /// Before Init, in place of fronts or beside them: name servers, which are asked for a front with this identity.
    /// One that accepts the connection is waited for without a limit. The first answer is the only one, even if empty.
    virtual void RegisterNameServer(char* addresses) = 0;
    virtual void RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) = 0;

    /// Null silences the callbacks; what comes meanwhile counts as heard. Another object takes over from the next
    /// callback on. One may still be running in the first: keep that until Release has returned.
    virtual void RegisterSpi(CKELOVazuTraderSpi* spi) = 0;

    /// Before the login. The private flow has your orders, trades and transfers, the public one the markets' status.
    virtual void SubscribePrivateTopic(KELO_TE_RESUME_TYPE resume_type) = 0;
    virtual void SubscribePublicTopic(KELO_TE_RESUME_TYPE resume_type) = 0;

    /// This and ReqUserLogin need no login. Before the first connection and after OnFrontDisconnected they are kept for
    /// the next one; but they return -1 until Init has a front, which a name server may have yet to tell.
    virtual int ReqGetConnectionInfo(int request_id) = 0;

    /// Call it from OnFrontConnected, every time, and after a refusal or a logout from the callback that tells of it.
    /// From elsewhere it can be a second login on its connection, and your orders be in another session than you think.
    /// No callback follows a -2: before you return from yours, sleep for a second and call it again.
    /// The library sets InterfaceProductInfo, NodeRef, GwInnerIPAddress and GwMacAddress, and fills in InnerIPAddress,
    /// MacAddress, AuthMode and Lang where you leave them empty.
    /// One that is kept for the next connection lacks the measured addresses.
    /// With ext routing it logs in to both fronts. It then returns -1 when there is no ext front, and with -2 only the
    /// ext front gets the login.
    virtual int ReqUserLogin(CKELOVazuReqUserLoginField* request, int request_id) = 0;

    /// From here on, all need the login. The logout's answer also cuts the ext connection: a routed order that is
    /// unanswered then stays unanswered, and may not have been sent.
    virtual int ReqUserLogout(CKELOVazuUserLogoutField* request, int request_id) = 0;
    virtual int ReqUserPasswordUpdate(CKELOVazuUserPasswordUpdateField* request, int request_id) = 0;
    virtual int ReqInputDeviceSerial(CKELOVazuReqInputDeviceSerialField* request, int request_id) = 0;

    virtual int ReqOrderInsert(CKELOVazuInputOrderField* request, int request_id) = 0;
    virtual int ReqPublicOfferedFundOrderInsert(CKELOVazuInputOrderField* request, int request_id) = 0;
    virtual int ReqOrderAction(CKELOVazuInputOrderActionField* request, int request_id) = 0;

    virtual int ReqCondOrderInsert(CKELOVazuInputCondOrderField* request, int request_id) = 0;
    virtual int ReqCondOrderAction(CKELOVazuInputCondOrderActionField* request, int request_id) = 0;
    virtual int ReqNegoOrderInsert(CKELOVazuInputNegoOrderField* request, int request_id) = 0;
    virtual int ReqNegoOrderAction(CKELOVazuInputNegoOrderActionField* request, int request_id) = 0;

    /// With ext routing, these two go to the ext front for the securities that the main front names: fill in ExchangeID
    /// and SecurityID, also in a cancel. Such an order bears the FrontID and SessionID of the login there, which nobody
    /// tells you: know it by your SInfo and its OrderSysID. While you are not logged in there they return -1, and do
    /// not go to the main front instead. When it refuses the login, which no callback tells, that lasts until its next
    /// connection or another ReqUserLogin.
    virtual int ReqOrderInsertEx(CKELOVazuInputOrderExField* request, int request_id) = 0;
    virtual int ReqOrderActionEx(CKELOVazuInputOrderActionExField* request, int request_id) = 0;

    virtual int ReqTransferFund(CKELOVazuInputTransferFundField* request, int request_id) = 0;
    virtual int ReqTransferPosition(CKELOVazuInputTransferPositionField* request, int request_id) = 0;
    virtual int ReqInquiryJZFund(CKELOVazuReqInquiryJZFundField* request, int request_id) = 0;
    virtual int ReqInquiryBankAccountFund(CKELOVazuReqInquiryBankAccountFundField* request, int request_id) = 0;
    virtual int ReqInquiryMaxOrderVolume(CKELOVazuReqInquiryMaxOrderVolumeField* request, int request_id) = 0;
    virtual int ReqInquiryTradeConcentration(CKELOVazuInquiryTradeConcentrationField* request, int request_id) = 0;
    virtual int ReqModifyOpenPosCost(CKELOVazuReqModifyOpenPosCostField* request, int request_id) = 0;
    virtual int ReqInputNodeFundAssignment(CKELOVazuInputNodeFundAssignmentField* request, int request_id) = 0;
    virtual int ReqInquiryNodeFundAssignment(CKELOVazuReqInquiryNodeFundAssignmentField* request, int request_id) = 0;

    /// Queries travel on a connection of their own, to the front's port + 1, and never hold up an order. While it is
    /// down they return -1. The server decides what each member of a filter means, and which value selects everything.
    virtual int ReqQryExchange(CKELOVazuQryExchangeField* filter, int request_id) = 0;
    virtual int ReqQrySecurity(CKELOVazuQrySecurityField* filter, int request_id) = 0;
    virtual int ReqQryIPOInfo(CKELOVazuQryIPOInfoField* filter, int request_id) = 0;
    virtual int ReqQryUser(CKELOVazuQryUserField* filter, int request_id) = 0;
    virtual int ReqQryInvestor(CKELOVazuQryInvestorField* filter, int request_id) = 0;
    virtual int ReqQryShareholderAccount(CKELOVazuQryShareholderAccountField* filter, int request_id) = 0;
    virtual int ReqQryRationalInfo(CKELOVazuQryRationalInfoField* filter, int request_id) = 0;
    virtual int ReqQryOrder(CKELOVazuQryOrderField* filter, int request_id) = 0;
    virtual int ReqQryOrderAction(CKELOVazuQryOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryTrade(CKELOVazuQryTradeField* filter, int request_id) = 0;
    virtual int ReqQryTradingAccount(CKELOVazuQryTradingAccountField* filter, int request_id) = 0;
    virtual int ReqQryPosition(CKELOVazuQryPositionField* filter, int request_id) = 0;
    virtual int ReqQryTradingFee(CKELOVazuQryTradingFeeField* filter, int request_id) = 0;
    virtual int ReqQryInvestorTradingFee(CKELOVazuQryInvestorTradingFeeField* filter, int request_id) = 0;
    virtual int ReqQryIPOQuota(CKELOVazuQryIPOQuotaField* filter, int request_id) = 0;
    virtual int ReqQryOrderFundDetail(CKELOVazuQryOrderFundDetailField* filter, int request_id) = 0;
    virtual int ReqQryFundTransferDetail(CKELOVazuQryFundTransferDetailField* filter, int request_id) = 0;
    virtual int ReqQryPositionTransferDetail(CKELOVazuQryPositionTransferDetailField* filter, int request_id) = 0;
    virtual int ReqQryPeripheryPositionTransferDetail(CKELOVazuQryPeripheryPositionTransferDetailField* filter,
                                                      int request_id) = 0;
    virtual int ReqQryPeripheryFundTransferDetail(CKELOVazuQryPeripheryFundTransferDetailField* filter,
                                                  int request_id) = 0;
    virtual int ReqQryBondConversionInfo(CKELOVazuQryBondConversionInfoField* filter, int request_id) = 0;
    virtual int ReqQryBondPutbackInfo(CKELOVazuQryBondPutbackInfoField* filter, int request_id) = 0;
    virtual int ReqQryInvestorCondOrderLimitParam(CKELOVazuQryInvestorCondOrderLimitParamField* filter,
                                                  int request_id) = 0;
    virtual int ReqQryConditionOrder(CKELOVazuQryConditionOrderField* filter, int request_id) = 0;
    virtual int ReqQryCondOrderAction(CKELOVazuQryCondOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryTradingNotice(CKELOVazuQryTradingNoticeField* filter, int request_id) = 0;
    virtual int ReqQryIPONumberResult(CKELOVazuQryIPONumberResultField* filter, int request_id) = 0;
    virtual int ReqQryIPOMatchNumberResult(CKELOVazuQryIPOMatchNumberResultField* filter, int request_id) = 0;
    virtual int ReqQryShareholderSpecPrivilege(CKELOVazuQryShareholderSpecPrivilegeField* filter, int request_id) = 0;
    virtual int ReqQryMarket(CKELOVazuQryMarketField* filter, int request_id) = 0;
    virtual int ReqQryETFFile(CKELOVazuQryETFFileField* filter, int request_id) = 0;
    virtual int ReqQryETFBasket(CKELOVazuQryETFBasketField* filter, int request_id) = 0;
    virtual int ReqQryInvestorPositionLimit(CKELOVazuQryInvestorPositionLimitField* filter, int request_id) = 0;
    virtual int ReqQryImcParams(CKELOVazuQryImcParamsField* filter, int request_id) = 0;
    virtual int ReqQryImcExchangeRate(CKELOVazuQryImcExchangeRateField* filter, int request_id) = 0;
    virtual int ReqQryHKPriceTickInfo(CKELOVazuQryHKPriceTickInfoField* filter, int request_id) = 0;
    virtual int ReqQryLofFundInfo(CKELOVazuQryLofFundInfoField* filter, int request_id) = 0;
    virtual int ReqQryPledgePosition(CKELOVazuQryPledgePositionField* filter, int request_id) = 0;
    virtual int ReqQryPledgeInfo(CKELOVazuQryPledgeInfoField* filter, int request_id) = 0;
    virtual int ReqQrySystemNodeInfo(CKELOVazuQrySystemNodeInfoField* filter, int request_id) = 0;
    virtual int ReqQryStandardBondPosition(CKELOVazuQryStandardBondPositionField* filter, int request_id) = 0;
    virtual int ReqQryPrematurityRepoOrder(CKELOVazuQryPrematurityRepoOrderField* filter, int request_id) = 0;
    virtual int ReqQryNegoOrder(CKELOVazuQryNegoOrderField* filter, int request_id) = 0;
    virtual int ReqQryNegoOrderAction(CKELOVazuQryNegoOrderActionField* filter, int request_id) = 0;
    virtual int ReqQryNegoTrade(CKELOVazuQryNegoTradeField* filter, int request_id) = 0;
    virtual int ReqQryNegotiationParam(CKELOVazuQryNegotiationParamField* filter, int request_id) = 0;
    virtual int ReqQryPublicOfferedFundInfo(CKELOVazuQryPublicOfferedFundInfoField* filter, int request_id) = 0;
    virtual int ReqQryPublicOfferedFundTradeDetail(CKELOVazuQryPublicOfferedFundTradeDetailField* filter,
                                                   int request_id) = 0;
    virtual int ReqQryTenderInfo(CKELOVazuQryTenderInfoField* filter, int request_id) = 0;
    virtual int ReqQryAdditionalOfferingInfo(CKELOVazuQryAdditionalOfferingInfoField* filter, int request_id) = 0;
    virtual int ReqQryAdditionalOfferingQuota(CKELOVazuQryAdditionalOfferingQuotaField* filter, int request_id) = 0;

protected:
    /// Use Release.
    ~CKELOVazuTraderApi() = default;
};

}  // namespace KELOSTOCKAPI
