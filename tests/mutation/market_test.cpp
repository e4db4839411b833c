// The whole market-data library is fed damaged datagrams and packages. It must survive, terminate every text, and
// deliver exactly the returns that a plain reading of the bytes gives. One object serves all rounds of a test.

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "base/clock.h"
#include "base/kelosem.h"
#include "client/callbacks.h"
#include "front/group.h"
#include "front/marketfront.h"
#include "mutation/loop.h"
#include "records/market-data/traits.h"
#include "support/eventually.h"
#include "support/ownnetwork.h"
#include "xmdapi.h"
#include "xmdapi/surface.h"

namespace mutation {
namespace {

using namespace front;
using namespace KELOLEV1API;
using KeloBase::routes::RecordOf;

constexpr View DERIVED = "RapidMarketData";
constexpr View GREETING = "the group was joined";
constexpr View THE_END = "the end of a round";
constexpr std::size_t LONGEST_CODE = 30;

// ---- The plain reading

/// A kind's name and the record, without its gaps and without what stands behind the end of a text.
using Return = std::pair<View, Bytes>;

/// Level-1 and derived data, which come by different threads.
struct Returns {
    std::vector<Return> level1, derived;

    void add(View kind, const Record& record) {
        Bytes bytes = zeros(record.layout().size);
        for (const auto& [name, offset, size] : record.layout().members) {
            const View value = View(record.bytes()).substr(offset, size);
            put_text(bytes, offset, size, size > 8 ? value.substr(0, std::min(value.find('\0'), size - 1)) : value);
        }
        (kind == DERIVED ? derived : level1).emplace_back(kind, bytes);
    }
};

std::pair<char, std::string> key_of(const Record& record) {
    if (record.layout().find("MarketID")) return {record.get<char>("MarketID"), ""};
    return {record.get<char>("ExchangeID"), record.text("SecurityID").substr(0, LONGEST_CODE)};
}

Record the_end(View record) { return market_record(record, {{"ExchangeID", '1'}, {"SecurityID", THE_END}}); }

// ---- The customer

class Customer : CKELOVazuXMdSpi {
public:
    explicit Customer(char mode) : api(CKELOVazuXMdApi::CreateVazuXMdApi(mode, mode)) {}
    ~Customer() override { api->Release(); }

    void log_in() {
        KeloBase::Clock::advance(0);
        api->RegisterSpi(this);
        api->Init(nullptr);
        KeloBase::Clock::advance(KeloBase::SECOND);
        EXPECT_TRUE(eventually([this] { return logged_in_.load(); }));
    }

    /// Waits for the end of the round on both ways.
    void expect(const Returns& expected) {
        for (int way = 0; way < 2; ++way) ended_.join();
        const Returns heard = std::exchange(heard_, {});
        EXPECT_EQ(heard.level1, expected.level1);
        EXPECT_EQ(heard.derived, expected.derived);
    }

    CKELOVazuXMdApi* const api;
    std::atomic<bool> hears_derived{false};

private:
    using Info = CKELOVazuRspInfoField;

    template <class Structure>
    static void check(const Structure* structure) {
        if (!structure) return;
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(structure) % alignof(Structure), 0u);
        const Bytes image = bytes_of(*structure);
        for (const KeloBase::RecordMember& member : KeloBase::RecordTraits<Structure>::members) {
            if (member.type != KeloBase::MEMBER_STRING) continue;
            EXPECT_LT(image.find('\0', member.offset), member.offset + std::size_t{member.size}) << member.name;
        }
    }

    static void check(const auto* structure, const Info* info) {
        check(structure);
        check(info);
    }

    template <class Structure>
    void hear(View kind, Structure* structure) {
        check(structure);
        const Record record(market_data().layout(market_data().message("Rtn" + std::string(kind)).record),
                            bytes_of(*structure));
        std::memset(structure, 'w', sizeof *structure);  // it is the customer's, and must reach no snapshot
        if (key_of(record).second == THE_END) return ended_.post();
        if (key_of(record).second == GREETING) return void(hears_derived = true);
        heard_.add(kind, record);
    }

    void OnFrontConnected() override {
        CKELOVazuReqUserLoginField login{};
        api->ReqUserLogin(&login, 1);
    }
    void OnFrontDisconnected(int reason) override { ADD_FAILURE() << "disconnected: " << reason; }
    void OnRspUserLogin(CKELOVazuRspUserLoginField* login, Info* info, int) override {
        check(login, info);
        logged_in_ = true;
    }
    void OnRspUserLogout(CKELOVazuUserLogoutField* logout, Info* info, int) override { check(logout, info); }
    void OnRspGetConnectionInfo(CKELOVazuConnectionInfoField* own, Info* info, int) override { check(own, info); }

#define KIND(Name, By, ...)                                                                                 \
    void OnRspSub##Name(CKELOVazuSpecific##By##Field* which, Info* info) override { check(which, info); }   \
    void OnRspUnSub##Name(CKELOVazuSpecific##By##Field* which, Info* info) override { check(which, info); } \
    void OnRtn##Name(RecordOf<&CKELOVazuXMdSpi::OnRtn##Name>* record) override { hear(#Name, record); }
#define INQUIRY(Name, Row, ...) \
    void OnRspInquiry##Name##Mirror(CKELOVazu##Row##Field* row, Info* info, int, bool) override { check(row, info); }
    EACH_KIND(KIND)
    EACH_INQUIRY(INQUIRY)
#undef KIND

    Returns heard_;
    KeloBase::KeloSem ended_;
    std::atomic<bool> logged_in_{false};
};

// ---- Datagrams. Both groups get them all.

class Groups {
public:
    Groups() {
        std::string interface = LOOPBACK;
        customer_.api->RegisterMulticast(level1_.address().data(), interface.data(), nullptr);
        customer_.api->RegisterDeriveMulticast(derive_.address().data(), interface.data(), nullptr);
        customer_.log_in();

        char* all = nullptr;
        char* codes[] = {codes_[0].data(), codes_[1].data()};
#define SUBSCRIBE_Security(Name)                  \
    customer_.api->Subscribe##Name(&all, 1, '1'); \
    customer_.api->Subscribe##Name(codes, 2, '2');
#define SUBSCRIBE_Market(Name) customer_.api->Subscribe##Name('1');
#define KIND(Name, By, ...) SUBSCRIBE_##By(Name)
        EACH_KIND(KIND)

        const Bytes greeting = datagram(DERIVED, the_end(DERIVED).set("SecurityID", GREETING).bytes());
        EXPECT_TRUE(eventually([&] { return derive_.send(greeting), customer_.hears_derived.load(); }));
    }

    void feed(const Input& datagrams) {
        Returns expected;
        for (const Bytes& each : datagrams) {
            level1_.send(each);
            derive_.send(each);
            read(each, expected);
        }
        level1_.send(datagram("MarketData", the_end("MarketData").bytes()));
        derive_.send(datagram(DERIVED, the_end(DERIVED).bytes()));
        customer_.expect(expected);
    }

private:
    void read(View bytes, Returns& expected) const {
        for (const MarketKind& kind : market_kinds()) {
            const Layout& layout = market_data().layout(kind.record);
            if (kind.datagram == 0 || bytes.size() < 2 + layout.size || get<std::uint16_t>(bytes) != kind.datagram) {
                continue;
            }
            const Record record(layout, bytes.substr(2));
            const auto [exchange, code] = key_of(record);
            if (exchange == '1' || (exchange == '2' && std::ranges::count(codes_, code) > 0)) {
                expected.add(kind.name, record);
            }
        }
    }

    [[maybe_unused]] const bool alone_ = enter_own_network();
    std::string codes_[2] = {"000001", std::string(LONGEST_CODE, 'x')};
    Group level1_;
    Group derive_;
    Customer customer_{'2'};
};

// ---- Packages. The front and the derive server send them all.

class Servers {
public:
    Servers() {
        front_.tcp().record(false);
        derive_.tcp().record(false);
        customer_.api->RegisterFront(front_.address().data());
        customer_.api->RegisterDeriveServer(derive_.address().data());
        customer_.log_in();
        EXPECT_TRUE(derive_.tcp().wait_subscribed(DIALOG));
    }

    /// A security that was wrongly changed shows when its turn comes again, in this round or a later one.
    void feed(const Input& bodies) {
        Returns expected;
        for (const Bytes& body : bodies) {
            front_.tcp().publish(DIALOG, body);
            derive_.tcp().publish(DIALOG, body);
            read({.body = body}, expected);
        }
        front_.push("RtnMarketData", the_end("MarketData").leaf());
        derive_.push("RtnRapidMarketData", the_end(DERIVED).leaf());
        customer_.expect(expected);
    }

private:
    void read(const Package& package, Returns& expected) {
        const std::vector<Leaf> leaves = package.leaves();
        for (const MarketKind& kind : market_kinds()) {
            if (package.id() != kind.base + 4) continue;
            const Layout& layout = market_data().layout(kind.record);
            if (kind.record == "MarketData" || kind.record == DERIVED) {
                if (const Record* snapshot = merge(layout, leaves)) expected.add(kind.name, *snapshot);
            } else if (!leaves.empty() && leaves[0].id == layout.id) {
                expected.add(kind.name, Record(layout, leaves[0].record));
            }
        }
    }

    const Record* merge(const Layout& whole, const std::vector<Leaf>& leaves) {
        const auto last = [&](const Layout& layout, std::size_t at_least) {
            std::optional<Record> found;
            for (const Leaf& each : leaves) {
                if (each.id == layout.id && each.record.size() >= at_least) found.emplace(layout, each.record);
            }
            return found;
        };
        const auto slice = [&](View name) { return last(market_data().layout(name), market_data().layout(name).size); };
        const auto snapshot_of = [&](const Record& record) -> Record& {
            return snapshots_[whole.name].try_emplace(key_of(record), whole).first->second;
        };

        if (const auto record = last(whole, 0)) return &(snapshot_of(*record) = *record);
        const auto base = slice(slices_of(whole.name).front());
        if (!base) return nullptr;
        Record& snapshot = snapshot_of(*base);
        for (const View name : slices_of(whole.name)) {
            if (const auto part = slice(name)) snapshot.fill_from(*part);
        }
        return &snapshot;
    }

    [[maybe_unused]] const bool alone_ = enter_own_network();
    std::map<View, std::map<std::pair<char, std::string>, Record>> snapshots_;
    MarketFront front_;
    MarketFront derive_;
    Customer customer_{'1'};
};

template <class Scene>
void feed(const Input& input) {
    static Scene scene;
    scene.feed(input);
}

TEST(Mutation, MarketDatagrams) { run(&Mutator::market_datagrams, feed<Groups>); }
TEST(Mutation, MarketPackages) { run(&Mutator::market_bodies, feed<Servers>); }

}  // namespace
}  // namespace mutation
