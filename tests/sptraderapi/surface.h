#pragma once

// The interface as programs that are already compiled know it. It must not be derived from the library's tables.

#include <cstddef>

constexpr std::size_t LOGIN_SLOT = 9, FIRST_QUERY_SLOT = 33, METHOD_SLOTS = 74, CALLBACK_SLOTS = 97;

/// The methods up to the login, in the order of their slots.
#define EACH_FIRST_METHOD(METHOD) \
    METHOD(Release)               \
    METHOD(Init)                  \
    METHOD(Join)                  \
    METHOD(RegisterFront)         \
    METHOD(RegisterNameServer)    \
    METHOD(RegisterSpi)           \
    METHOD(SubscribePrivateTopic) \
    METHOD(SubscribePublicTopic)  \
    METHOD(ReqGetConnectionInfo)  \
    METHOD(ReqUserLogin)

/// The requests that need the login: slot, name without "Req", structure.
#define EACH_REQUEST(REQUEST)                                                          \
    REQUEST(10, UserLogout, UserLogout)                                                \
    REQUEST(11, UserPasswordUpdate, UserPasswordUpdate)                                \
    REQUEST(12, InputDeviceSerial, ReqInputDeviceSerial)                               \
    REQUEST(13, OrderInsert, InputOrder)                                               \
    REQUEST(14, OrderAction, InputOrderAction)                                         \
    REQUEST(15, ExerciseInsert, InputExercise)                                         \
    REQUEST(16, ExerciseAction, InputExerciseAction)                                   \
    REQUEST(17, LockInsert, InputLock)                                                 \
    REQUEST(18, LockAction, InputLockAction)                                           \
    REQUEST(19, CombOrderInsert, InputCombOrder)                                       \
    REQUEST(20, CombOrderAction, InputCombOrderAction)                                 \
    REQUEST(21, CondOrderInsert, InputCondOrder)                                       \
    REQUEST(22, CondOrderAction, InputCondOrderAction)                                 \
    REQUEST(23, CombExerciseInsert, InputCombExercise)                                 \
    REQUEST(24, CombExerciseAction, InputCombExerciseAction)                           \
    REQUEST(25, InquiryMaxLockVolume, ReqInquiryMaxLockVolume)                         \
    REQUEST(26, InquiryMaxCoverVolume, ReqInquiryMaxCoverVolume)                       \
    REQUEST(27, InquirySplitCombMarginDifference, ReqInquirySplitCombMarginDifference) \
    REQUEST(28, TransferFund, InputTransferFund)                                       \
    REQUEST(29, TransferStockPosition, InputTransferStockPosition)                     \
    REQUEST(30, InquiryJZFund, ReqInquiryJZFund)                                       \
    REQUEST(31, InquiryBankAccountFund, ReqInquiryBankAccountFund)                     \
    REQUEST(32, InquiryStockPosition, ReqInquiryStockPosition)

/// The callbacks that are given a record: slot, name without "On" (which is the message's), structure.
#define EACH_CALLBACK(ANSWER, RETURN)                                                    \
    ANSWER(3, RspGetConnectionInfo, ConnectionInfo)                                      \
    ANSWER(4, RspUserLogin, RspUserLogin)                                                \
    ANSWER(5, RspUserLogout, UserLogout)                                                 \
    ANSWER(6, RspUserPasswordUpdate, UserPasswordUpdate)                                 \
    ANSWER(7, RspInputDeviceSerial, RspInputDeviceSerial)                                \
    ANSWER(8, RspOrderInsert, InputOrder)                                                \
    RETURN(9, RtnOrder, Order)                                                           \
    ANSWER(10, ErrRtnOrderInsert, InputOrder)                                            \
    ANSWER(11, RspOrderAction, InputOrderAction)                                         \
    ANSWER(12, ErrRtnOrderAction, InputOrderAction)                                      \
    RETURN(13, RtnTrade, Trade)                                                          \
    ANSWER(14, RspExerciseInsert, InputExercise)                                         \
    RETURN(15, RtnExercise, Exercise)                                                    \
    ANSWER(16, ErrRtnExerciseInsert, InputExercise)                                      \
    ANSWER(17, RspExerciseAction, InputExerciseAction)                                   \
    ANSWER(18, ErrRtnExerciseAction, InputExerciseAction)                                \
    ANSWER(19, RspLockInsert, InputLock)                                                 \
    RETURN(20, RtnLock, Lock)                                                            \
    ANSWER(21, ErrRtnLockInsert, InputLock)                                              \
    ANSWER(22, RspLockAction, InputLockAction)                                           \
    ANSWER(23, ErrRtnLockAction, InputLockAction)                                        \
    RETURN(24, RtnStockDisposal, StockDisposal)                                          \
    ANSWER(25, RspCombOrderInsert, InputCombOrder)                                       \
    RETURN(26, RtnCombOrder, CombOrder)                                                  \
    ANSWER(27, ErrRtnCombOrderInsert, InputCombOrder)                                    \
    ANSWER(28, RspCombOrderAction, InputCombOrderAction)                                 \
    ANSWER(29, ErrRtnCombOrderAction, InputCombOrderAction)                              \
    ANSWER(30, RspCondOrderInsert, InputCondOrder)                                       \
    RETURN(31, RtnCondOrder, ConditionOrder)                                             \
    ANSWER(32, ErrRtnCondOrderInsert, InputCondOrder)                                    \
    ANSWER(33, RspCondOrderAction, InputCondOrderAction)                                 \
    ANSWER(34, ErrRtnCondOrderAction, InputCondOrderAction)                              \
    ANSWER(35, RspCombExerciseInsert, InputCombExercise)                                 \
    RETURN(36, RtnCombExercise, CombExercise)                                            \
    ANSWER(37, ErrRtnCombExerciseInsert, InputCombExercise)                              \
    ANSWER(38, RspCombExerciseAction, InputCombExerciseAction)                           \
    ANSWER(39, ErrRtnCombExerciseAction, InputCombExerciseAction)                        \
    ANSWER(40, RspInquiryMaxLockVolume, RspInquiryMaxLockVolume)                         \
    ANSWER(41, RspInquiryMaxCoverVolume, RspInquiryMaxCoverVolume)                       \
    ANSWER(42, RspInquirySplitCombMarginDifference, RspInquirySplitCombMarginDifference) \
    ANSWER(43, RspTransferFund, InputTransferFund)                                       \
    RETURN(44, RtnTransferFund, TransferFund)                                            \
    ANSWER(45, ErrRtnTransferFund, InputTransferFund)                                    \
    RETURN(46, RtnTransferPosition, TransferPosition)                                    \
    ANSWER(47, ErrRtnTransferPosition, InputTransferPosition)                            \
    ANSWER(48, RspTransferStockPosition, InputTransferStockPosition)                     \
    RETURN(49, RtnTransferStockPosition, TransferStockPosition)                          \
    ANSWER(50, ErrRtnTransferStockPosition, InputTransferStockPosition)                  \
    ANSWER(51, RspInquiryJZFund, RspInquiryJZFund)                                       \
    ANSWER(52, RspInquiryBankAccountFund, RspInquiryBankAccountFund)                     \
    ANSWER(53, RspInquiryStockPosition, RspInquiryStockPosition)                         \
    RETURN(54, RtnMarketStatus, MarketStatus)                                            \
    RETURN(55, RtnTradingNotice, TradingNotice)

/// The queries in the order of their slots: the methods from 33 on, the callbacks from 56 on.
#define EACH_QUERY(QUERY)                   \
    QUERY(Exchange)                         \
    QUERY(MarketData)                       \
    QUERY(Security)                         \
    QUERY(BUProxy)                          \
    QUERY(User)                             \
    QUERY(Investor)                         \
    QUERY(ShareholderAccount)               \
    QUERY(TradingAccount)                   \
    QUERY(Order)                            \
    QUERY(Trade)                            \
    QUERY(Position)                         \
    QUERY(TradingFee)                       \
    QUERY(InvestorTradingFee)               \
    QUERY(InvestorMarginFee)                \
    QUERY(OrderFundDetail)                  \
    QUERY(FundTransferDetail)               \
    QUERY(PositionTransferDetail)           \
    QUERY(OrderAction)                      \
    QUERY(StockPosition)                    \
    QUERY(Lock)                             \
    QUERY(Exercise)                         \
    QUERY(LockPosition)                     \
    QUERY(ExerciseAction)                   \
    QUERY(LockAction)                       \
    QUERY(StockPositionTransferDetail)      \
    QUERY(TradingNotice)                    \
    QUERY(StockDisposal)                    \
    QUERY(StockDisposalAction)              \
    QUERY(CondOrder)                        \
    QUERY(CondOrderAction)                  \
    QUERY(InvestorLimitPosition)            \
    QUERY(InvestorLimitAmount)              \
    QUERY(CombOrderAction)                  \
    QUERY(CombOrder)                        \
    QUERY(CombPosition)                     \
    QUERY(CombPosDetail)                    \
    QUERY(ExerciseAppointment)              \
    QUERY(InsufficientCoveredStockPosition) \
    QUERY(CombSecurity)                     \
    QUERY(CombExercise)                     \
    QUERY(CombExerciseAction)
