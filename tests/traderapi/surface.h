#pragma once

// The interface as programs that are already compiled know it. It must not be derived from the library's tables.

#include <cstddef>

constexpr std::size_t LOGIN_SLOT = 10, FIRST_QUERY_SLOT = 32, METHOD_SLOTS = 83, CALLBACK_SLOTS = 96;

/// The methods up to the login, in the order of their slots.
#define EACH_FIRST_METHOD(METHOD) \
    METHOD(Release)               \
    METHOD(Init)                  \
    METHOD(Join)                  \
    METHOD(RegisterFront)         \
    METHOD(RegisterNameServer)    \
    METHOD(RegisterNezoUserInfo)  \
    METHOD(RegisterSpi)           \
    METHOD(SubscribePrivateTopic) \
    METHOD(SubscribePublicTopic)  \
    METHOD(ReqGetConnectionInfo)  \
    METHOD(ReqUserLogin)

/// The requests that need the login: slot, name without "Req", structure.
#define EACH_REQUEST(REQUEST)                                         \
    REQUEST(11, UserLogout, UserLogout)                               \
    REQUEST(12, UserPasswordUpdate, UserPasswordUpdate)               \
    REQUEST(13, InputDeviceSerial, ReqInputDeviceSerial)              \
    REQUEST(14, OrderInsert, InputOrder)                              \
    REQUEST(15, PublicOfferedFundOrderInsert, InputOrder)             \
    REQUEST(16, OrderAction, InputOrderAction)                        \
    REQUEST(17, CondOrderInsert, InputCondOrder)                      \
    REQUEST(18, CondOrderAction, InputCondOrderAction)                \
    REQUEST(19, NegoOrderInsert, InputNegoOrder)                      \
    REQUEST(20, NegoOrderAction, InputNegoOrderAction)                \
    REQUEST(21, OrderInsertEx, InputOrderEx)                          \
    REQUEST(22, OrderActionEx, InputOrderActionEx)                    \
    REQUEST(23, TransferFund, InputTransferFund)                      \
    REQUEST(24, TransferPosition, InputTransferPosition)              \
    REQUEST(25, InquiryJZFund, ReqInquiryJZFund)                      \
    REQUEST(26, InquiryBankAccountFund, ReqInquiryBankAccountFund)    \
    REQUEST(27, InquiryMaxOrderVolume, ReqInquiryMaxOrderVolume)      \
    REQUEST(28, InquiryTradeConcentration, InquiryTradeConcentration) \
    REQUEST(29, ModifyOpenPosCost, ReqModifyOpenPosCost)              \
    REQUEST(30, InputNodeFundAssignment, InputNodeFundAssignment)     \
    REQUEST(31, InquiryNodeFundAssignment, ReqInquiryNodeFundAssignment)

/// The callbacks that are given a record: slot, name without "On" (which is the message's), structure.
#define EACH_CALLBACK(ANSWER, RETURN)                                   \
    ANSWER(3, RspGetConnectionInfo, ConnectionInfo)                     \
    ANSWER(4, RspUserLogin, RspUserLogin)                               \
    ANSWER(5, RspUserLogout, UserLogout)                                \
    ANSWER(6, RspUserPasswordUpdate, UserPasswordUpdate)                \
    ANSWER(7, RspInputDeviceSerial, RspInputDeviceSerial)               \
    ANSWER(8, RspOrderInsert, InputOrder)                               \
    ANSWER(9, RspPublicOfferedFundOrderInsert, InputOrder)              \
    RETURN(10, RtnOrder, Order)                                         \
    ANSWER(11, ErrRtnOrderInsert, InputOrder)                           \
    RETURN(12, RtnTrade, Trade)                                         \
    ANSWER(13, RspOrderAction, InputOrderAction)                        \
    ANSWER(14, ErrRtnOrderAction, InputOrderAction)                     \
    ANSWER(15, RspCondOrderInsert, InputCondOrder)                      \
    RETURN(16, RtnCondOrder, ConditionOrder)                            \
    ANSWER(17, ErrRtnCondOrderInsert, InputCondOrder)                   \
    ANSWER(18, RspCondOrderAction, InputCondOrderAction)                \
    ANSWER(19, ErrRtnCondOrderAction, InputCondOrderAction)             \
    ANSWER(20, RspNegoOrderInsert, InputNegoOrder)                      \
    RETURN(21, RtnNegoOrder, NegoOrder)                                 \
    ANSWER(22, ErrRtnNegoOrderInsert, InputNegoOrder)                   \
    RETURN(23, RtnNegoTrade, NegoTrade)                                 \
    ANSWER(24, RspNegoOrderAction, InputNegoOrderAction)                \
    ANSWER(25, ErrRtnNegoOrderAction, InputNegoOrderAction)             \
    ANSWER(26, RspOrderInsertEx, InputOrderEx)                          \
    ANSWER(27, RspOrderActionEx, InputOrderActionEx)                    \
    RETURN(28, RtnMarketStatus, MarketStatus)                           \
    ANSWER(29, RspTransferFund, InputTransferFund)                      \
    ANSWER(30, ErrRtnTransferFund, InputTransferFund)                   \
    RETURN(31, RtnTransferFund, TransferFund)                           \
    ANSWER(32, RspTransferPosition, InputTransferPosition)              \
    ANSWER(33, ErrRtnTransferPosition, InputTransferPosition)           \
    RETURN(34, RtnTransferPosition, TransferPosition)                   \
    RETURN(35, RtnPeripheryTransferPosition, PeripheryTransferPosition) \
    RETURN(36, RtnPeripheryTransferFund, PeripheryTransferFund)         \
    ANSWER(37, RspInquiryJZFund, RspInquiryJZFund)                      \
    ANSWER(38, RspInquiryBankAccountFund, RspInquiryBankAccountFund)    \
    RETURN(39, RtnTradingNotice, TradingNotice)                         \
    ANSWER(40, RspInquiryMaxOrderVolume, RspInquiryMaxOrderVolume)      \
    ANSWER(41, RspInquiryTradeConcentration, InquiryTradeConcentration) \
    ANSWER(42, RspModifyOpenPosCost, ReqModifyOpenPosCost)              \
    ANSWER(43, RspInputNodeFundAssignment, InputNodeFundAssignment)     \
    ANSWER(44, RspInquiryNodeFundAssignment, RspInquiryNodeFundAssignment)

/// The queries in the order of their slots: the methods from 32 on, the callbacks from 45 on.
#define EACH_QUERY(QUERY)                  \
    QUERY(Exchange)                        \
    QUERY(Security)                        \
    QUERY(IPOInfo)                         \
    QUERY(User)                            \
    QUERY(Investor)                        \
    QUERY(ShareholderAccount)              \
    QUERY(RationalInfo)                    \
    QUERY(Order)                           \
    QUERY(OrderAction)                     \
    QUERY(Trade)                           \
    QUERY(TradingAccount)                  \
    QUERY(Position)                        \
    QUERY(TradingFee)                      \
    QUERY(InvestorTradingFee)              \
    QUERY(IPOQuota)                        \
    QUERY(OrderFundDetail)                 \
    QUERY(FundTransferDetail)              \
    QUERY(PositionTransferDetail)          \
    QUERY(PeripheryPositionTransferDetail) \
    QUERY(PeripheryFundTransferDetail)     \
    QUERY(BondConversionInfo)              \
    QUERY(BondPutbackInfo)                 \
    QUERY(InvestorCondOrderLimitParam)     \
    QUERY(ConditionOrder)                  \
    QUERY(CondOrderAction)                 \
    QUERY(TradingNotice)                   \
    QUERY(IPONumberResult)                 \
    QUERY(IPOMatchNumberResult)            \
    QUERY(ShareholderSpecPrivilege)        \
    QUERY(Market)                          \
    QUERY(ETFFile)                         \
    QUERY(ETFBasket)                       \
    QUERY(InvestorPositionLimit)           \
    QUERY(ImcParams)                       \
    QUERY(ImcExchangeRate)                 \
    QUERY(HKPriceTickInfo)                 \
    QUERY(LofFundInfo)                     \
    QUERY(PledgePosition)                  \
    QUERY(PledgeInfo)                      \
    QUERY(SystemNodeInfo)                  \
    QUERY(StandardBondPosition)            \
    QUERY(PrematurityRepoOrder)            \
    QUERY(NegoOrder)                       \
    QUERY(NegoOrderAction)                 \
    QUERY(NegoTrade)                       \
    QUERY(NegotiationParam)                \
    QUERY(PublicOfferedFundInfo)           \
    QUERY(PublicOfferedFundTradeDetail)    \
    QUERY(TenderInfo)                      \
    QUERY(AdditionalOfferingInfo)          \
    QUERY(AdditionalOfferingQuota)
