// Compiled once for each library.

#include "customer.h"

#include <cstring>

#include "library.h"
#include "measure.h"
#include "support/temporaryfolder.h"

namespace bench {
namespace {

using namespace library;

FIELD(InputOrder) an_order() {
    FIELD(InputOrder) order{};
    order.ExchangeID = '1';
    std::strcpy(order.InvestorID, "00012345");
    std::strcpy(order.ShareholderID, "A123456789");
    std::strcpy(order.SecurityID, "600000");
    order.LimitPrice = 10.5;
    order.VolumeTotalOriginal = 100;
    return order;
}

void count(std::atomic<int>& counter) {
    counter.store(counter.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

class Program final : public Customer, Spi {
public:
    Program(std::string front, char mode) : api_(create(folder_.path().c_str(), false, mode)) {
        api_->RegisterSpi(this);
        api_->RegisterFront(front.data());
        api_->SubscribePrivateTopic(RESUME_FROM_FILE);
        api_->SubscribePublicTopic(RESUME_FROM_FILE);
        api_->Init();
    }
    ~Program() override { api_->Release(); }

    void insert() override { require(api_->ReqOrderInsert(&order_, 1) == 0, "an order is accepted"); }

    void ask_orders() override {
        FIELD(QryOrder) all{};
        require(api_->ReqQryOrder(&all, 1) == 0, "a query is accepted");
    }

private:
    void OnFrontConnected() override {
        FIELD(ReqUserLogin) login{};
        api_->ReqUserLogin(&login, 1);
    }
    void OnRspUserLogin(FIELD(RspUserLogin) *, FIELD(RspInfo) *, int) override { logged_in = true; }
    void OnRspOrderInsert(FIELD(InputOrder) *, FIELD(RspInfo) *, int) override { answered_at = now(); }
    void OnRtnOrder(FIELD(Order) *) override { count(heard); }
    void OnRtnTrade(FIELD(Trade) *) override { count(trades); }
    void OnRspQryOrder(FIELD(Order) * row, FIELD(RspInfo) *, int, bool) override {
        if (row) count(heard);
    }

    alignas(64) FIELD(InputOrder) order_ = an_order();
    const TemporaryFolder folder_;
    Api* const api_;
};

std::unique_ptr<Customer> start(std::string front, char mode) { return std::make_unique<Program>(front, mode); }

}  // namespace

const Library& DESCRIPTION() {
    static const Library description{dialect(), front::bytes_of(an_order()), ORDER_QUERY, start};
    return description;
}

}  // namespace bench
