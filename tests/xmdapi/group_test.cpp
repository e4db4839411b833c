// Multicast mode, and derived data from a group.

#include <sched.h>

#include <climits>
#include <cstdio>
#include <fstream>

#include "../../xmdapi/multicastsession.h"
#include "client/inbox.h"
#include "network/socket/multicastsocket.h"
#include "support/ownnetwork.h"
#include "xmdapi/customer.h"

namespace {

using namespace KELOLEV1API;
using namespace front;
using namespace std::string_literals;
using namespace std::chrono_literals;

constexpr View RAPID = "RapidMarketData";

std::vector<MarketKind> carried_kinds() {
    std::vector<MarketKind> kinds = market_kinds();
    std::erase_if(kinds, [](const MarketKind& kind) { return kind.datagram == 0; });
    return kinds;
}

struct Groups : testing::Test {
    void SetUp() override {
        customer.derive_from(derived);
        ASSERT_TRUE(customer.log_in(level1) && wait_joined(derived, customer));
        passing(RAPID, {});
        customer.forget();
    }

    Group& group_of(View kind) { return kind == RAPID ? derived : level1; }
    Codes passing(View kind, const Codes& securities) { return ::passing(group_of(kind), customer, kind, securities); }

    void subscribe_to_all() {
        for (const MarketKind& kind : carried_kinds()) ASSERT_EQ(customer.subscribe(kind.name), 0);
    }

    Names kinds_that_pass() {
        Names names;
        for (const MarketKind& kind : carried_kinds()) {
            if (!passing(kind.name, {"1:600000"}).empty()) names.push_back(kind.name);
        }
        return names;
    }

    [[nodiscard]] bool fall_silent(const std::function<bool()>& noticed) {
        level1.heartbeats(false);
        return hurry(noticed, 12s);
    }

    Group level1, derived;
    Customer customer{Customer::MULTICAST, Customer::MULTICAST};
};

TEST_F(Groups, EveryKindHasAFilterOfItsOwnAndIsAnsweredOnceACall) {
    for (const MarketKind& kind : carried_kinds()) {
        for (const bool on : {true, false}) {
            SCOPED_TRACE(kind.name);
            customer.forget();
            const Codes codes{"600000", "600001"};
            ASSERT_EQ(on ? customer.subscribe(kind.name, '1', codes) : customer.unsubscribe(kind.name, '1', codes), 0);
            ASSERT_TRUE(customer.wait(""));
            const Call answer = customer.last();
            EXPECT_EQ(answer.name, (on ? "OnRspSub" : "OnRspUnSub") + kind.name);
            EXPECT_EQ(answer.record, kind.by_market ? zeros(1) : kind.name == RAPID ? '1' + zeros(31) : zeros(32));
            EXPECT_EQ(answer.error_id, 0);
            EXPECT_EQ(answer.error_text, SUCCESS);
            EXPECT_EQ(kinds_that_pass(), on ? Names{kind.name} : Names{});
        }
    }
}

TEST_F(Groups, ARecordComesAsItWasSentOrNotAtAll) {
    for (const MarketKind& kind : carried_kinds()) {
        SCOPED_TRACE(kind.name);
        const auto record = [&](unsigned seed) {
            return dirty(kind.record, seed).set(kind.by_market ? "MarketID" : "ExchangeID", '1');
        };
        const Bytes cut = record(2).bytes();
        Group& group = group_of(kind.name);
        customer.forget();
        ASSERT_EQ(customer.subscribe(kind.name, '1', {""}), 0);
        group.send(datagram(kind.name, record(1).bytes()));
        group.send(datagram(kind.name, cut.substr(0, cut.size() - 1)));
        group.send(datagram(kind.name, cut.substr(0, 1)));
        group.send(datagram(kind.name, "").substr(0, 1));
        group.send(datagram(kind.name, record(3).bytes() + junk(2000)));

        ASSERT_TRUE(customer.wait("", 3));
        const std::vector<Call> calls = customer.calls();
        EXPECT_EQ(calls[0].name, "OnRspSub" + kind.name);
        EXPECT_EQ(calls[1].name, "OnRtn" + kind.name);
        EXPECT_EQ(calls[1].record, terminated(record(1)));
        EXPECT_EQ(calls[2].record, terminated(record(3)));
    }
}

TEST_F(Groups, OtherTypesAndTheOtherGroupsKindsAreIgnored) {
    subscribe_to_all();
    const auto image = [](View kind) { return record_for(kind, "1:600000").bytes() + zeros(100); };
    ASSERT_TRUE(customer.wait("", carried_kinds().size()));
    customer.forget();
    for (const int type : {0, 0x1003, 0x3000, 0x3001, 0x6004, 0x8009, 0xa004, 0xffff}) {
        for (const View kind : {"MarketData", "SimplifyMarketData", "RapidMarketData"}) {
            level1.send(datagram(type, image(kind)));
            derived.send(datagram(type, image(kind)));
        }
    }
    level1.send(datagram(RAPID, image(RAPID)));
    derived.send(datagram("MarketData", image("MarketData")));

    level1.send(datagram("IOPV", image("IOPV")));
    ASSERT_TRUE(customer.wait("OnRtnIOPV"));
    derived.send(datagram(RAPID, record_for(RAPID, "Z:").bytes()));
    ASSERT_TRUE(customer.wait("OnRtnRapidMarketData"));
    EXPECT_EQ(customer.names(), (Names{"OnRtnIOPV", "OnRtnRapidMarketData"}));
    EXPECT_EQ(customer.heard(RAPID), Codes{"Z:"});
}

TEST_F(Groups, NoExchangeMeansTheUsualOnesOfTheKind) {
    const Codes all{"\0:"s, "1:", "2:", "3:", "4:", "8:", "a:", "\xff:"};
    for (const MarketKind& kind : carried_kinds()) {
        const Codes usual = kind.by_market       ? Codes{"1:", "2:", "8:", "a:"}
                            : kind.name == RAPID ? Codes{"1:", "2:"}
                                                 : Codes{"1:", "2:", "4:"};
        ASSERT_EQ(customer.subscribe(kind.name, '\0'), 0);
        EXPECT_EQ(passing(kind.name, all), usual) << kind.name;
        ASSERT_EQ(customer.subscribe(kind.name, '\xff', {""}), 0);
        ASSERT_EQ(customer.unsubscribe(kind.name, '\0'), 0);
        EXPECT_EQ(passing(kind.name, all), Codes{"\xff:"}) << kind.name;
    }
}

TEST_F(Groups, WholeExchangesAndSingleCodesAreKeptApart) {
    const std::string thirty(30, '7');
    const std::string other = thirty.substr(1) + "8";
    const Codes probes{"1:a", "1:ab", "1:b", "2:a", "1:" + thirty, "1:" + other};
    const Codes exchange{"1:a", "1:ab", "1:b", "1:" + thirty, "1:" + other};
    const struct {
        bool on;
        char exchange_id;
        Codes codes, passing;
    } steps[] = {
        {true, '1', {}, {}},
        {true, '1', {"a", "a"}, {"1:a"}},
        {true, '1', {"a", "b", "c", "d"}, {"1:a", "1:b"}},
        {false, '1', {"b", "never"}, {"1:a"}},
        {false, '2', {"a"}, {"1:a"}},
        {false, '\0', {"a"}, {"1:a"}},
        {true, '1', {"00000000"}, exchange},
        {false, '1', {"b"}, exchange},
        {false, '1', {""}, {"1:a"}},
        {true, '1', {""}, exchange},
        {false, '1', {"00000000", "a"}, {}},
        {true, '1', {"0000000", "000000000", thirty + "x"}, {"1:" + thirty}},
        {false, '1', {thirty + "y"}, {}},
    };
    for (const View kind : {View("MarketData"), View("IOPV"), RAPID}) {
        for (const auto& step : steps) {
            ASSERT_EQ(step.on ? customer.subscribe(kind, step.exchange_id, step.codes)
                              : customer.unsubscribe(kind, step.exchange_id, step.codes),
                      0);
            EXPECT_EQ(passing(kind, probes), step.passing) << kind << ", step " << &step - steps;
        }
        ASSERT_EQ(customer.subscribe(kind, '2', {"a", thirty}), 0);
        EXPECT_EQ(passing(kind, {"2:a\0rubbish"s, "2:" + thirty + "x"}), (Codes{"2:a", "2:" + thirty}));
    }
}

TEST_F(Groups, NullListsAndCodes) {
    char* null_code[] = {nullptr};
    for (const auto& [kind, method] : {std::pair{View("MarketData"), &Customer::Api::SubscribeMarketData},
                                       std::pair{RAPID, &Customer::Api::SubscribeRapidMarketData}}) {
        EXPECT_EQ((customer.api()->*method)(nullptr, 1, '5'), -1);
        EXPECT_EQ((customer.api()->*method)(nullptr, 0, '6'), 0);
        EXPECT_EQ((customer.api()->*method)(null_code, -1, '7'), 0);
        EXPECT_EQ((customer.api()->*method)(null_code, 1, '8'), 0);
        EXPECT_EQ((customer.api()->*method)(nullptr, 1, '\0'), 0);
        EXPECT_EQ(passing(kind, {"1:a", "5:a", "6:a", "7:a", "8:a"}), (Codes{"1:a", "8:a"}));
    }
}

TEST_F(Groups, WhatOnlyAFrontCanDoIsRefused) {
    CKELOVazuInquiryMarketDataField inquiry{};
    EXPECT_EQ(customer->ReqGetConnectionInfo(1), -1);
    EXPECT_EQ(customer->ReqInquiryMarketDataMirror(&inquiry, 2), -1);
    for (const View kind : {"SimplifyMarketData", "SPSimplifyMarketData"}) {
        EXPECT_EQ(customer.subscribe(kind), -1);
        EXPECT_EQ(customer.unsubscribe(kind, '\0'), -1);
    }
}

TEST_F(Groups, LoginAndLogoutAreAnsweredHereAndTheLogoutEmptiesTheLevel1Filters) {
    subscribe_to_all();
    const Record given = dirty("ReqUserLogin");
    auto login = get<CKELOVazuReqUserLoginField>(given.bytes(), 4);
    ASSERT_EQ(customer->ReqUserLogin(&login, 8), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogin"));
    const Record expected = market_record("RspUserLogin", {{"LogInAccount", given.text("LogInAccount")},
                                                           {"LogInAccountType", login.LogInAccountType},
                                                           {"DepartmentID", given.text("DepartmentID")}});
    const Call answer = customer.last("OnRspUserLogin");
    EXPECT_EQ(answer.record, cleaned(expected).substr(4));
    EXPECT_EQ(answer.request_id, 8);
    EXPECT_EQ(answer.error_text, SUCCESS);
    EXPECT_EQ(kinds_that_pass().size(), carried_kinds().size());

    ASSERT_EQ(customer.send_logout(9), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogout"));
    EXPECT_EQ(customer.last("OnRspUserLogout").record, "reader" + zeros(10));
    EXPECT_EQ(customer.last("OnRspUserLogout").request_id, 9);
    EXPECT_EQ(kinds_that_pass(), Names{RAPID});
}

TEST_F(Groups, SilenceEndsTheLoginAndEmptiesFourFilters) {
    subscribe_to_all();
    derived.heartbeats(false);
    ASSERT_TRUE(fall_silent([&] { return customer.count("OnFrontDisconnected") > 0; }));
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -1);
    EXPECT_EQ(customer.send_login(), -1);
    EXPECT_EQ(customer.send_logout(), -1);
    for (const MarketKind& kind : carried_kinds()) EXPECT_EQ(customer.subscribe(kind.name), -1) << kind.name;

    level1.heartbeats(true);
    derived.heartbeats(true);
    ASSERT_TRUE(customer.wait_login() && wait_joined(derived, customer));
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 1u);
    EXPECT_EQ(customer.count("OnFrontConnected"), 1u);
    const Names emptied{"MarketData", "PHMarketData", "SpecialMarketData", "SPMarketData"};
    for (const MarketKind& kind : carried_kinds()) {
        EXPECT_EQ(passing(kind.name, {"1:600000"}).empty(), std::ranges::count(emptied, kind.name) > 0)
            << kind.name << ": customers read at OnFrontDisconnected what they must subscribe to again";
    }
}

TEST_F(Groups, SilenceNeitherOvertakesTheDataBeforeItNorIsOvertakenByTheNextJoins) {
    customer.logs_in(false);
    Gate gate(customer, "OnRspSubMarketStatus");
    ASSERT_EQ(customer.subscribe("MarketStatus"), 0);
    ASSERT_TRUE(gate.wait_reached());
    const Bytes status = datagram("MarketStatus", "1x");
    for (int i = 0; i < 250; ++i, std::this_thread::sleep_for(20us)) level1.send(status);
    ASSERT_EQ(customer.send_login(), 0);

    // Unsubscribing is refused from the loss on, and a login is taken from the join on.
    std::size_t answers = 0;
    ASSERT_TRUE(fall_silent([&] { return customer.unsubscribe("IOPV") == -1 || (++answers, false); }));
    ASSERT_TRUE(hurry([&] {
        level1.send(status);
        std::this_thread::sleep_for(1ms);
        return customer.send_logout() == 0;
    }));
    std::atomic<int> taken = 0;
    customer.on_call([&](const Call&) { taken += customer.subscribe("IOPV") == 0; });
    gate.open();
    ASSERT_TRUE(customer.wait("OnRspUserLogout"));
    customer.release();

    const Names names = customer.names();
    const auto loss = std::ranges::find(names, "OnFrontDisconnected");
    ASSERT_EQ(static_cast<std::size_t>(loss - names.begin()), 1 + 250 + 1 + answers);
    EXPECT_EQ(loss[1], "OnFrontConnected");
    EXPECT_EQ(taken, 0) << "the login's answer came after its join had ended";
}

TEST(Multicast, ADeriveGroupServesTcpModeAndOutlivesTheFront) {
    MarketFront front;
    Group derived;
    Customer customer(Customer::TCP, Customer::MULTICAST);
    customer.derive_from(derived);
    ASSERT_TRUE(customer.log_in(front) && wait_joined(derived, customer));
    ASSERT_EQ(customer.subscribe(RAPID), 0);
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_login());
    EXPECT_EQ(passing(derived, customer, RAPID, {"1:600000", "1:600001"}), Codes{"1:600000"});
    EXPECT_TRUE(front.requests("ReqSubRapidMarketData").empty());
}

TEST(Multicast, ALongAddressStaysWholeAndANullArgumentChangesNothing) {
    Group group;
    Customer customer(Customer::MULTICAST);
    std::string address = "a-rather-long-protocol-word" + group.address().substr(3);
    std::string loopback = LOOPBACK;
    customer->RegisterMulticast(address.data(), loopback.data(), nullptr);
    customer->RegisterMulticast(nullptr, nullptr, loopback.data());
    EXPECT_EQ(customer.send_login(), -1);
    customer->Init(nullptr);
    ASSERT_TRUE(customer.wait_login());

    ASSERT_EQ(customer.subscribe("MarketStatus", '\0'), 0);
    group.send_from("127.0.0.2", group.port(), datagram("MarketStatus", "1x"));
    group.send_from(LOOPBACK, 0, datagram("MarketStatus", "2x"));
    group.send(datagram("MarketStatus", "8x"));
    ASSERT_TRUE(customer.wait("OnRtnMarketStatus"));
    EXPECT_EQ(customer.heard("MarketStatus"), Codes{"8:"});
}

// Both interfaces carry the group all the time, so nothing makes the library leave the one that it has joined. Somebody
// else on this host hears the group on the other one.
TEST(Multicast, IsHeardOnlyOnTheInterfaceThatIsNamed) {
    constexpr const char* SECOND = "10.0.0.1";
    if (!enter_own_network() || !add_interface(SECOND)) GTEST_SKIP() << "the system allows no second interface";
    const struct {
        const char *interface, *of_neighbour, *market;
    } cases[] = {{LOOPBACK, SECOND, "1:"}, {SECOND, LOOPBACK, "2:"}};
    for (const auto& [interface, of_neighbour, market] : cases) {
        Group group;
        KeloBase::MulticastSocket neighbour;
        ASSERT_TRUE(neighbour.open() && neighbour.join(group.host().c_str(), group.port(), nullptr, of_neighbour));

        const auto send = [&](View on_loopback, View on_second) {
            group.send(on_loopback);
            group.send_from(SECOND, group.port(), on_second);
        };
        Customer customer(Customer::MULTICAST);
        customer->RegisterMulticast(group.address().data(), std::string(interface).data(), nullptr);
        customer->Init(nullptr);
        ASSERT_TRUE(hurry([&] { return send("hb", "hb"), customer.count("OnRspUserLogin") > 0; }));

        ASSERT_EQ(customer.subscribe("MarketStatus", '\0'), 0);
        send(datagram("MarketStatus", "1x"), datagram("MarketStatus", "2x"));
        ASSERT_TRUE(customer.wait("OnRtnMarketStatus"));
        EXPECT_EQ(customer.heard("MarketStatus"), Codes{market});
    }
}

// Two thousand million datagrams are too many for a test, so this one reaches into the session.
TEST(Multicast, DeliveryGoesOnWhenTheFlowsCountWraps) {
    KeloBase::ChannelReactor reactor(nullptr, 0);
    MulticastSession session(&reactor, {}, std::nullopt);
    session.get_flow()->restart(INT_MAX - 5000);
    KeloBase::VazuFlowReader reader(session.get_flow());
    for (int i = 0; i < 10'000; ++i) {
        const char exchange_id = static_cast<char>('1' + i % 50);
        ASSERT_EQ(session.request(kind::RapidMarketData, SUBSCRIBE, nullptr, 0, exchange_id), 0);
        KeloBase::VazuNode::Header* root = reader.read();
        ASSERT_NE(root, nullptr) << i;
        ASSERT_EQ(*KeloBase::VazuNode::Iterator(root).next()->content(), exchange_id);
    }
}

/// What the system keeps of the mapping that holds `address`, as in "rd wr mr mw me ac".
std::string mapping_flags(const void* address) {
    const auto wanted = reinterpret_cast<std::uintptr_t>(address);
    std::ifstream mappings("/proc/self/smaps");
    bool found = false;
    for (std::string line; std::getline(mappings, line);) {
        std::uintptr_t start, end;
        if (std::sscanf(line.c_str(), "%zx-%zx ", &start, &end) == 2) found = start <= wanted && wanted < end;
        if (found && line.starts_with("VmFlags: ")) return line.substr(9);
    }
    return "";
}

// While the system makes up a huge page, which can take milliseconds, the group's socket overflows.
TEST(Multicast, ABacklogLiesInOrdinaryPages) {
    if (!std::ifstream("/sys/kernel/mm/transparent_hugepage/enabled")) GTEST_SKIP() << "there are no others";
    KeloBase::ChannelReactor reactor(nullptr, 0);
    MulticastSession session(&reactor, {}, std::nullopt);
    KeloBase::VazuFlowReader reader(session.get_flow());
    for (int i = 0; i < 20'000; ++i) session.request(kind::RapidMarketData, SUBSCRIBE, nullptr, 0, '1');
    const void* last = nullptr;
    while (const void* answer = reader.read()) last = answer;
    EXPECT_NE(mapping_flags(last).find("nh"), std::string::npos) << mapping_flags(last);
}

TEST(Cores, AreBoundInTheirOrderAndEachIsToldOf) {
    const int core = sched_getcpu();
    const std::string good = std::to_string(core);
    const auto bound = [&](const std::string& thread) {
        return "INFO: The " + thread + " thread was successfully bound to core[" + good + "].\n";
    };
    const auto failed = [](const std::string& thread, const std::string& number) {
        return "WARNING: Unable to bind " + thread + " thread to core[" + number + "].\n";
    };
    const std::string derive = "derive multicast I/O", lev1 = "lev1 multicast I/O";
    const struct {
        char mode, derive_mode;
        std::string cores, lines;
    } cases[] = {
        {'2', '2', good + ",5000," + good + ",5001", bound("callback") + failed(derive, "5000") + bound(lev1)},
        {'2', '2', ",5000,," + good + "x,", failed("callback", "5000") + bound(derive)},
        {'2', '1', good + ",-1,5000", bound("callback") + failed(lev1, "4294967295")},
        {'2', '2', good, bound("callback")},
        {'2', '2', "", ""},
        {'1', '2', good + "," + good, ""},
    };
    Group group;
    MarketFront front;
    for (const auto& [mode, derive_mode, cores, lines] : cases) {
        Customer customer(mode, derive_mode);
        customer.logs_in(false);
        customer.derive_from(group);
        customer->RegisterFront(front.address().data());
        customer->RegisterMulticast(group.address().data(), std::string(LOOPBACK).data(), nullptr);
        cpu_set_t allowed{};
        std::atomic<bool> asked = false;
        customer.on_call([&](const Call&) { asked = sched_getaffinity(0, sizeof allowed, &allowed) == 0; });
        testing::internal::CaptureStdout();
        customer->Init(cores.c_str());
        EXPECT_EQ(testing::internal::GetCapturedStdout(), lines) << cores;
        ASSERT_TRUE(hurry([&] { return asked.load(); }));
        customer.release();
        if (lines.starts_with(bound("callback"))) {
            EXPECT_TRUE(CPU_COUNT(&allowed) == 1 && CPU_ISSET(static_cast<unsigned>(core), &allowed));
        }
    }

    Customer customer(Customer::MULTICAST);
    customer->RegisterMulticast(group.address().data(), std::string(LOOPBACK).data(), nullptr);
    testing::internal::CaptureStdout();
    customer->Init("first");
    EXPECT_TRUE(testing::internal::GetCapturedStdout().ends_with(" core[0].\n"));
}

}  // namespace
