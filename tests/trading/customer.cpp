#include "trading/customer.h"

#include <utility>

#include "base/clock.h"
#include "surface.h"

using namespace library;

/// Writes into every record when it has noted it, as a customer may.
class Customer::Listener final : public Spi {
public:
    explicit Listener(Customer& customer) : customer_(customer) {}

    void OnFrontConnected() override {
        hear("OnFrontConnected", nullptr, 0);
        if (customer_.logs_in_) customer_.send_login();
    }

    void OnFrontDisconnected(int reason) override {
        const FIELD(RspInfo) info{reason, ""};
        hear("OnFrontDisconnected", nullptr, 0, &info);
    }

    void OnRspError(FIELD(RspInfo) * info, int request_id, bool is_last) override {
        hear("OnRspError", nullptr, 0, info, request_id, is_last);
    }

#define ANSWER(slot, Name, Record)                                                          \
    void On##Name(FIELD(Record) * record, FIELD(RspInfo) * info, int request_id) override { \
        hear("On" #Name, record, sizeof *record, info, request_id);                         \
    }
#define RETURN(slot, Name, Record) \
    void On##Name(FIELD(Record) * record) override { hear("On" #Name, record, sizeof *record); }
#define QUERY(method, slot, Name)                                                               \
    void OnRspQry##Name(FIELD(Name) * row, FIELD(RspInfo) * info, int id, bool last) override { \
        hear("OnRspQry" #Name, row, sizeof *row, info, id, last);                               \
    }
    EACH_CALLBACK(ANSWER, RETURN)
    EACH_QUERY(QUERY)

private:
    [[gnu::noinline]] void hear(std::string_view name, void* record, std::size_t size,
                                const FIELD(RspInfo) * info = nullptr, int request_id = 0, bool is_last = false) {
        customer_.hear({name, record ? front::Bytes(static_cast<const char*>(record), size) : "",
                        info ? info->ErrorID : 0, info ? info->ErrorMsg : "", request_id, is_last});
        if (record) std::memset(record, 0, size);
    }

    Customer& customer_;
};

Customer::Customer(const Options& options)
    : options_(options),
      flow_path_(options.flow_path ? *options.flow_path : folder_.emplace().path()),
      spi_(std::make_unique<Listener>(*this)),
      api_(create(flow_path_.c_str(), options.encrypt, options.mode, options.udp_local_address, options.ext_route)),
      logs_in_(options.logs_in) {
    KeloBase::Clock::advance(0);
    api_->RegisterSpi(spi());
    if (options.private_flow) api_->SubscribePrivateTopic(*options.private_flow);
    if (options.public_flow) api_->SubscribePublicTopic(*options.public_flow);
}

Customer::~Customer() { release(); }

void Customer::release() {
    if (!std::exchange(released_, true)) api_->Release();
}

void Customer::start(std::string addresses) {
    api_->RegisterFront(addresses.data());
    api_->Init();
}

bool Customer::log_in(front::TradingFront& front, const std::string& addresses) {
    start(addresses.empty() ? front.address() : addresses);
    return wait("OnRspUserLogin") && last("OnRspUserLogin").error_id == 0 &&
           (!options_.private_flow || front.tcp().wait_subscribed(front::PRIVATE)) &&
           (!options_.public_flow || front.tcp().wait_subscribed(front::PUBLIC));
}

int Customer::send_login(int request_id) {
    FIELD(ReqUserLogin) login{};
    std::strcpy(login.LogInAccount, "trader");
    return api_->ReqUserLogin(&login, request_id);
}

int Customer::send_logout(int request_id) {
    FIELD(UserLogout) logout{};
    std::strcpy(logout.UserID, "trader");
    return api_->ReqUserLogout(&logout, request_id);
}

int Customer::send_order(int request_id) {
    FIELD(InputOrder) order{};
    order.ExchangeID = '1';
    std::strcpy(order.SecurityID, "600000");
    order.VolumeTotalOriginal = 100;
    order.OrderRef = request_id;
    return api_->ReqOrderInsert(&order, request_id);
}
