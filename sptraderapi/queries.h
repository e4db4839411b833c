#pragma once

/// Every query, once. Of `Order` come the method ReqQryOrder, its filter CKELOVazuSPQryOrderField, the row
/// QrySearchOrderSet, the result CKELOVazuSPOrderField and the callback OnRspQryOrder.
#define KELO_OPTIONS_QUERIES(QUERY)         \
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
