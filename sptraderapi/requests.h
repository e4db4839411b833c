#pragma once

/// Every request that needs the login and meets no rate window, once: its method (and so its transaction id), its
/// structure and its way.
#define KELO_OPTIONS_REQUESTS(REQUEST)                                                       \
    REQUEST(ReqUserLogout, UserLogout, PLAIN)                                                \
    REQUEST(ReqUserPasswordUpdate, UserPasswordUpdate, SECRET)                               \
    REQUEST(ReqInputDeviceSerial, ReqInputDeviceSerial, PLAIN)                               \
    REQUEST(ReqExerciseInsert, InputExercise, PLAIN)                                         \
    REQUEST(ReqExerciseAction, InputExerciseAction, PLAIN)                                   \
    REQUEST(ReqLockInsert, InputLock, PLAIN)                                                 \
    REQUEST(ReqLockAction, InputLockAction, PLAIN)                                           \
    REQUEST(ReqCombOrderInsert, InputCombOrder, PLAIN)                                       \
    REQUEST(ReqCombOrderAction, InputCombOrderAction, PLAIN)                                 \
    REQUEST(ReqCondOrderInsert, InputCondOrder, PLAIN)                                       \
    REQUEST(ReqCondOrderAction, InputCondOrderAction, PLAIN)                                 \
    REQUEST(ReqCombExerciseInsert, InputCombExercise, PLAIN)                                 \
    REQUEST(ReqCombExerciseAction, InputCombExerciseAction, PLAIN)                           \
    REQUEST(ReqInquiryMaxLockVolume, ReqInquiryMaxLockVolume, PLAIN)                         \
    REQUEST(ReqInquiryMaxCoverVolume, ReqInquiryMaxCoverVolume, PLAIN)                       \
    REQUEST(ReqInquirySplitCombMarginDifference, ReqInquirySplitCombMarginDifference, PLAIN) \
    REQUEST(ReqTransferFund, InputTransferFund, SECRET)                                      \
    REQUEST(ReqTransferStockPosition, InputTransferStockPosition, PLAIN)                     \
    REQUEST(ReqInquiryJZFund, ReqInquiryJZFund, PLAIN)                                       \
    REQUEST(ReqInquiryBankAccountFund, ReqInquiryBankAccountFund, SECRET)                    \
    REQUEST(ReqInquiryStockPosition, ReqInquiryStockPosition, PLAIN)
