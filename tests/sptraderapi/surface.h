#pragma once

// The interface as programs that are already compiled know it. It must not be derived from the library's tables.

#include <cstddef>

constexpr std::size_t LOGIN_SLOT = 9;

/// The methods up to the login: slot, name.
#define EACH_FIRST_METHOD(METHOD)    \
    METHOD(0, Release)               \
    METHOD(1, Init)                  \
    METHOD(2, Join)                  \
    METHOD(3, RegisterFront)         \
    METHOD(4, RegisterNameServer)    \
    METHOD(5, RegisterSpi)           \
    METHOD(6, SubscribePrivateTopic) \
    METHOD(7, SubscribePublicTopic)  \
    METHOD(8, ReqGetConnectionInfo)  \
    METHOD(LOGIN_SLOT, ReqUserLogin)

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

/// The queries: slot of the method, slot of the callback, name.
#define EACH_QUERY(QUERY)                           \
    QUERY(33, 56, Exchange)                         \
    QUERY(34, 57, MarketData)                       \
    QUERY(35, 58, Security)                         \
    QUERY(36, 59, BUProxy)                          \
    QUERY(37, 60, User)                             \
    QUERY(38, 61, Investor)                         \
    QUERY(39, 62, ShareholderAccount)               \
    QUERY(40, 63, TradingAccount)                   \
    QUERY(41, 64, Order)                            \
    QUERY(42, 65, Trade)                            \
    QUERY(43, 66, Position)                         \
    QUERY(44, 67, TradingFee)                       \
    QUERY(45, 68, InvestorTradingFee)               \
    QUERY(46, 69, InvestorMarginFee)                \
    QUERY(47, 70, OrderFundDetail)                  \
    QUERY(48, 71, FundTransferDetail)               \
    QUERY(49, 72, PositionTransferDetail)           \
    QUERY(50, 73, OrderAction)                      \
    QUERY(51, 74, StockPosition)                    \
    QUERY(52, 75, Lock)                             \
    QUERY(53, 76, Exercise)                         \
    QUERY(54, 77, LockPosition)                     \
    QUERY(55, 78, ExerciseAction)                   \
    QUERY(56, 79, LockAction)                       \
    QUERY(57, 80, StockPositionTransferDetail)      \
    QUERY(58, 81, TradingNotice)                    \
    QUERY(59, 82, StockDisposal)                    \
    QUERY(60, 83, StockDisposalAction)              \
    QUERY(61, 84, CondOrder)                        \
    QUERY(62, 85, CondOrderAction)                  \
    QUERY(63, 86, InvestorLimitPosition)            \
    QUERY(64, 87, InvestorLimitAmount)              \
    QUERY(65, 88, CombOrderAction)                  \
    QUERY(66, 89, CombOrder)                        \
    QUERY(67, 90, CombPosition)                     \
    QUERY(68, 91, CombPosDetail)                    \
    QUERY(69, 92, ExerciseAppointment)              \
    QUERY(70, 93, InsufficientCoveredStockPosition) \
    QUERY(71, 94, CombSecurity)                     \
    QUERY(72, 95, CombExercise)                     \
    QUERY(73, 96, CombExerciseAction)
