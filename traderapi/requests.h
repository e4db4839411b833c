#pragma once

/// Every request that needs the login, once: its method (and so its transaction id), its structure, its rule from
/// profile.h, and whether it always goes to the main front.
#define KELO_STOCK_REQUESTS(REQUEST)                                              \
    REQUEST(ReqUserLogout, UserLogout, TRADE, main)                               \
    REQUEST(ReqUserPasswordUpdate, UserPasswordUpdate, SECRET, main)              \
    REQUEST(ReqInputDeviceSerial, ReqInputDeviceSerial, TRADE, main)              \
    REQUEST(ReqOrderInsert, InputOrder, INSERT, main)                             \
    REQUEST(ReqPublicOfferedFundOrderInsert, InputOrder, INSERT, main)            \
    REQUEST(ReqOrderAction, InputOrderAction, ACTION, main)                       \
    REQUEST(ReqCondOrderInsert, InputCondOrder, TRADE, main)                      \
    REQUEST(ReqCondOrderAction, InputCondOrderAction, TRADE, main)                \
    REQUEST(ReqNegoOrderInsert, InputNegoOrder, TRADE, main)                      \
    REQUEST(ReqNegoOrderAction, InputNegoOrderAction, TRADE, main)                \
    REQUEST(ReqOrderInsertEx, InputOrderEx, INSERT, routed)                       \
    REQUEST(ReqOrderActionEx, InputOrderActionEx, ACTION, routed)                 \
    REQUEST(ReqTransferFund, InputTransferFund, SECRET, main)                     \
    REQUEST(ReqTransferPosition, InputTransferPosition, TRADE, main)              \
    REQUEST(ReqInquiryJZFund, ReqInquiryJZFund, TRADE, main)                      \
    REQUEST(ReqInquiryBankAccountFund, ReqInquiryBankAccountFund, SECRET, main)   \
    REQUEST(ReqInquiryMaxOrderVolume, ReqInquiryMaxOrderVolume, TRADE, main)      \
    REQUEST(ReqInquiryTradeConcentration, InquiryTradeConcentration, TRADE, main) \
    REQUEST(ReqModifyOpenPosCost, ReqModifyOpenPosCost, TRADE, main)              \
    REQUEST(ReqInputNodeFundAssignment, InputNodeFundAssignment, TRADE, main)     \
    REQUEST(ReqInquiryNodeFundAssignment, ReqInquiryNodeFundAssignment, TRADE, main)
