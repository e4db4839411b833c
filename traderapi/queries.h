#pragma once

/// Every query, once. Of `Order` come the method ReqQryOrder, its filter CKELOVazuQryOrderField, the row
/// QrySearchOrderSet, the result CKELOVazuOrderField and the callback OnRspQryOrder.
#define KELO_STOCK_QUERIES(QUERY)          \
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
