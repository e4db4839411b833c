#include "xmdapi/customer.h"

#include <cstring>
#include <utility>

#include "support/slots.h"
#include "xmdapi/surface.h"

using namespace KELOLEV1API;
using namespace front;

namespace {

template <class Argument>
Argument argument_of(void (Customer::Spi::*)(Argument));

bool is_text(const Member& member) { return member.size > 8; }

}  // namespace

// It scribbles over every record, as a customer may.
class Customer::Listener final : public Spi {
public:
    explicit Listener(Customer& customer) : customer_(customer) {}

    void OnFrontConnected() override {
        customer_.hear({"OnFrontConnected", "", 0, ""});
        if (customer_.logs_in_) customer_.send_login();
    }

    void OnFrontDisconnected(int reason) override { customer_.hear({"OnFrontDisconnected", "", reason, ""}); }

#define ANSWER(Name, Record)                                                                            \
    void Name(CKELOVazu##Record##Field* record, CKELOVazuRspInfoField* info, int request_id) override { \
        hear(#Name, record, *info, request_id);                                                         \
    }
#define SUBSCRIPTION(Name, By)                                                              \
    void Name(CKELOVazuSpecific##By##Field* record, CKELOVazuRspInfoField* info) override { \
        hear(#Name, record, *info);                                                         \
    }
#define KIND(Name, By, ...)            \
    SUBSCRIPTION(OnRspSub##Name, By)   \
    SUBSCRIPTION(OnRspUnSub##Name, By) \
    void OnRtn##Name(decltype(argument_of(&Spi::OnRtn##Name)) record) override { hear("OnRtn" #Name, record); }
#define INQUIRY(Name, Row, ...)                                                                                 \
    void OnRspInquiry##Name##Mirror(CKELOVazu##Row##Field* row, CKELOVazuRspInfoField* info, int id, bool last) \
        override {                                                                                              \
        hear("OnRspInquiry" #Name "Mirror", row, *info, id, last);                                              \
    }
    ANSWER(OnRspGetConnectionInfo, ConnectionInfo)
    ANSWER(OnRspUserLogin, RspUserLogin)
    ANSWER(OnRspUserLogout, UserLogout)
    EACH_KIND(KIND)
    EACH_INQUIRY(INQUIRY)
#undef KIND

private:
    template <class Structure>
    void hear(View name, Structure* record, const CKELOVazuRspInfoField& info = {}, int id = 0, bool last = false) {
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(record) % alignof(Structure), 0u) << name;
        const Call call{name, record ? bytes_of(*record) : "", info.ErrorID, info.ErrorMsg, id, last};
        if (record) std::memset(record, 0x55, sizeof *record);
        customer_.hear(call);
    }

    Customer& customer_;
};

Customer::Customer(char mode, char derive_mode)
    : spi_(std::make_unique<Listener>(*this)), api_(Api::CreateVazuXMdApi(mode, derive_mode)) {
    KeloBase::Clock::advance(0);
    api_->RegisterSpi(spi());
}

void Customer::release() {
    if (!std::exchange(released_, true)) api_->Release();
}

void Customer::start(std::string fronts) {
    api_->RegisterFront(fronts.data());
    api_->Init(nullptr);
}

void Customer::start(const Group& group, std::string source) {
    api_->RegisterMulticast(group.address().data(), std::string(LOOPBACK).data(), source.data());
    api_->Init(nullptr);
}

void Customer::derive_from(const Group& group) {
    api_->RegisterDeriveMulticast(group.address().data(), std::string(LOOPBACK).data(), nullptr);
}

bool Customer::log_in(const MarketFront& front) {
    start(front.address());
    const bool accepted = wait("OnRspUserLogin") && last().error_id == 0;
    forget();
    return accepted;
}

bool Customer::log_in(const Group& group, const std::string& source) {
    start(group, source);
    const bool accepted = wait_login();
    forget();
    return accepted;
}

int Customer::send_login(int request_id) {
    CKELOVazuReqUserLoginField login{};
    std::strcpy(login.LogInAccount, "reader");
    return api_->ReqUserLogin(&login, request_id);
}

int Customer::send_logout(int request_id) {
    CKELOVazuUserLogoutField logout{"reader"};
    return api_->ReqUserLogout(&logout, request_id);
}

int Customer::subscribe(View kind, char exchange_id, const Codes& codes) {
    return request(kind, 0, exchange_id, codes);
}
int Customer::unsubscribe(View kind, char exchange_id, const Codes& codes) {
    return request(kind, 1, exchange_id, codes);
}

int Customer::request(View kind, std::size_t slot_offset, char exchange_id, Codes codes) {
#define KIND(Name, By, slot, ...) {#Name, slot},
    static const std::map<View, std::size_t> slots{EACH_KIND(KIND)};
    const std::size_t slot = slots.at(kind) + slot_offset;
    if (kind_named(kind).by_market) return call_slot(api_, slot, exchange_id);
    std::vector<char*> list;
    for (std::string& code : codes) list.push_back(code.data());
    list.push_back(nullptr);  // so that an empty list is not a null one
    return call_slot(api_, slot, list.data(), static_cast<int>(codes.size()), exchange_id);
}

Codes Customer::heard(View name) const {
    const MarketKind& kind = kind_named(name);
    Codes codes;
    for (const Call& call : calls("OnRtn" + name)) {
        const Record record(market_data().layout(kind.record), call.record);
        codes.push_back({record.get<char>(kind.by_market ? "MarketID" : "ExchangeID"), ':'});
        if (!kind.by_market) codes.back() += record.text("SecurityID");
    }
    return codes;
}

// ---- Records

const MarketKind& kind_named(View name) {
    const std::vector<MarketKind>& kinds = market_kinds();
    return kinds.at(static_cast<std::size_t>(std::ranges::find(kinds, name, &MarketKind::name) - kinds.begin()));
}

Record record_for(View name, View security) {
    const MarketKind& kind = kind_named(name);
    if (kind.by_market) return market_record(kind.record, {{"MarketID", security[0]}});
    return market_record(kind.record, {{"ExchangeID", security[0]}, {"SecurityID", security.substr(2)}});
}

Codes numbered(std::size_t count, const std::string& prefix) {
    Codes codes;
    for (std::size_t i = 0; i < count; ++i) codes.push_back(prefix + std::to_string(i));
    return codes;
}

Record dirty(View record, unsigned seed) {
    const Layout& layout = market_data().layout(record);
    Bytes bytes = junk(layout.size, seed);
    std::ranges::replace(bytes, '\0', 'x');
    return Record(layout, bytes);
}

Bytes terminated(const Record& record) {
    Bytes bytes = record.bytes();
    for (const Member& member : record.layout().members) {
        if (is_text(member)) bytes[member.offset + member.size - 1] = '\0';
    }
    return bytes;
}

Bytes cleaned(const Record& record) {
    const Bytes from = terminated(record);
    Bytes bytes = zeros(from.size());
    for (const Member& member : record.layout().members) {
        const char* value = &from[member.offset];
        std::memcpy(&bytes[member.offset], value, is_text(member) ? std::strlen(value) : member.size);
    }
    return bytes;
}

// ---- Steps

std::vector<Call> take_calls(MarketFront& server, Customer& customer, bool is_derive_server) {
    constexpr int MARK = 987654;
    const Bytes refusal =
        market_record("SpecificSecurity").leaf() + market_record("RspInfo", {{"ErrorID", MARK}}).leaf();
    server.push(is_derive_server ? "RspSubRapidMarketData" : "RspSubIOPV", refusal);
    EXPECT_TRUE(eventually([&] { return customer.count() > 0 && customer.last().error_id == MARK; }));
    std::vector<Call> calls = customer.calls();
    std::erase_if(calls, [](const Call& call) { return call.error_id == MARK; });
    customer.forget();
    return calls;
}

bool reconnecting(MarketFront& server, const std::function<bool()>& condition, std::chrono::seconds most) {
    auto steps = 2 * most.count();
    return eventually([&] {
        if (condition()) return true;
        if (server.tcp().connected() == 0 && steps-- > 0) KeloBase::Clock::advance(KeloBase::SECOND / 2);
        std::this_thread::sleep_for(std::chrono::microseconds(500));
        return false;
    });
}

Codes passing(Group& group, Customer& customer, View kind, const Codes& securities) {
    customer.forget();
    EXPECT_EQ(customer.subscribe(kind, 'Z', {""}), 0);
    for (const std::string& security : securities) group.send(datagram(kind, record_for(kind, security).bytes()));
    group.send(datagram(kind, record_for(kind, "Z:").bytes()));
    EXPECT_TRUE(eventually([&] { return std::ranges::count(customer.heard(kind), "Z:") > 0; }));
    Codes codes = customer.heard(kind);
    std::erase_if(codes, [](const std::string& code) { return code[0] == 'Z'; });
    return codes;
}

bool wait_joined(Group& derive_group, Customer& customer) {
    constexpr View KIND = "RapidMarketData";
    const std::size_t before = customer.count("OnRtn" + KIND);
    return customer.subscribe(KIND, 'Z', {""}) == 0 && hurry([&] {
               derive_group.send(datagram(KIND, record_for(KIND, "Z:there").bytes()));
               std::this_thread::sleep_for(std::chrono::milliseconds(1));
               return customer.count("OnRtn" + KIND) > before;
           });
}
