#pragma once

// The interface as programs that are already compiled know it. It must not be derived from the library's tables.

#include <cstddef>

constexpr std::size_t LOGIN_SLOT = 10;

/// The methods up to the login: slot, name.
#define EACH_FIRST_METHOD(METHOD)    \
    METHOD(0, Release)               \
    METHOD(1, Init)                  \
    METHOD(2, Join)                  \
    METHOD(3, RegisterFront)         \
    METHOD(4, RegisterNameServer)    \
    METHOD(5, RegisterNezoUserInfo)  \
    METHOD(6, RegisterSpi)           \
    METHOD(7, SubscribePrivateTopic) \
    METHOD(8, SubscribePublicTopic)  \
    METHOD(9, ReqGetConnectionInfo)  \
    METHOD(LOGIN_SLOT, ReqUserLogin)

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

/// The queries: slot of the method, slot of the callback, name.
#define EACH_QUERY(QUERY)                          \
    QUERY(32, 45, Exchange)                        \
    QUERY(33, 46, Security)                        \
    QUERY(34, 47, IPOInfo)                         \
    QUERY(35, 48, User)                            \
    QUERY(36, 49, Investor)                        \
    QUERY(37, 50, ShareholderAccount)              \
    QUERY(38, 51, RationalInfo)                    \
    QUERY(39, 52, Order)                           \
    QUERY(40, 53, OrderAction)                     \
    QUERY(41, 54, Trade)                           \
    QUERY(42, 55, TradingAccount)                  \
    QUERY(43, 56, Position)                        \
    QUERY(44, 57, TradingFee)                      \
    QUERY(45, 58, InvestorTradingFee)              \
    QUERY(46, 59, IPOQuota)                        \
    QUERY(47, 60, OrderFundDetail)                 \
    QUERY(48, 61, FundTransferDetail)              \
    QUERY(49, 62, PositionTransferDetail)          \
    QUERY(50, 63, PeripheryPositionTransferDetail) \
    QUERY(51, 64, PeripheryFundTransferDetail)     \
    QUERY(52, 65, BondConversionInfo)              \
    QUERY(53, 66, BondPutbackInfo)                 \
    QUERY(54, 67, InvestorCondOrderLimitParam)     \
    QUERY(55, 68, ConditionOrder)                  \
    QUERY(56, 69, CondOrderAction)                 \
    QUERY(57, 70, TradingNotice)                   \
    QUERY(58, 71, IPONumberResult)                 \
    QUERY(59, 72, IPOMatchNumberResult)            \
    QUERY(60, 73, ShareholderSpecPrivilege)        \
    QUERY(61, 74, Market)                          \
    QUERY(62, 75, ETFFile)                         \
    QUERY(63, 76, ETFBasket)                       \
    QUERY(64, 77, InvestorPositionLimit)           \
    QUERY(65, 78, ImcParams)                       \
    QUERY(66, 79, ImcExchangeRate)                 \
    QUERY(67, 80, HKPriceTickInfo)                 \
    QUERY(68, 81, LofFundInfo)                     \
    QUERY(69, 82, PledgePosition)                  \
    QUERY(70, 83, PledgeInfo)                      \
    QUERY(71, 84, SystemNodeInfo)                  \
    QUERY(72, 85, StandardBondPosition)            \
    QUERY(73, 86, PrematurityRepoOrder)            \
    QUERY(74, 87, NegoOrder)                       \
    QUERY(75, 88, NegoOrderAction)                 \
    QUERY(76, 89, NegoTrade)                       \
    QUERY(77, 90, NegotiationParam)                \
    QUERY(78, 91, PublicOfferedFundInfo)           \
    QUERY(79, 92, PublicOfferedFundTradeDetail)    \
    QUERY(80, 93, TenderInfo)                      \
    QUERY(81, 94, AdditionalOfferingInfo)          \
    QUERY(82, 95, AdditionalOfferingQuota)
