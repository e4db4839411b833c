// The interface object from its creation to its release: addresses, name servers, losses and the end.

#include <malloc.h>
#include <unistd.h>

#include <cstdlib>
#include <set>

#include "front/nameserver.h"
#include "support/asleep.h"
#include "support/latelogins.h"
#include "support/process.h"
#include "xmdapi/customer.h"

namespace {

using namespace KELOLEV1API;
using namespace front;
using namespace std::chrono_literals;
using KeloBase::Clock;
using KeloBase::SECOND;
using Door = Server::Door;

TEST(Init, WithoutAnAddressOfItsModeStartsNothing) {
    MarketFront front;
    Group group;
    const auto threads = thread_count();
    Customer tcp('0', Customer::MULTICAST), multicast(Customer::MULTICAST, Customer::MULTICAST);
    tcp->RegisterFront(nullptr);
    tcp->RegisterNameServer(nullptr);
    tcp->RegisterDeriveServer(nullptr);
    tcp->RegisterNezoUserInfo(nullptr);
    tcp.derive_from(group);
    tcp.start(group);
    multicast.derive_from(group);
    multicast.start(front.address());

    EXPECT_EQ(thread_count(), threads);
    for (Customer* customer : {&tcp, &multicast}) {
        EXPECT_EQ(customer->send_login(), -1);
        EXPECT_EQ(customer->send_logout(), -1);
        EXPECT_EQ(customer->api()->ReqGetConnectionInfo(1), -1);
        EXPECT_EQ(customer->api()->Join(), 0);
    }

    ASSERT_TRUE(tcp.log_in(front) && multicast.log_in(group));
    const auto running = thread_count();
    tcp->Init(nullptr);
    multicast->Init(nullptr);
    EXPECT_EQ(thread_count(), running) << "a second Init is ignored";
    EXPECT_EQ(front.tcp().accepted(), 1);
}

// ---- Addresses

TEST(Fronts, TheFirstIsChosenByAGeneratorOfOurOwn) {
    std::srand(7);
    const int expected = std::rand();
    MarketFront a, b;
    for (int round = 0; round < 64 && (a.tcp().accepted() == 0 || b.tcp().accepted() == 0); ++round) {
        std::srand(7);
        Customer customer;
        customer.start(a.address() + ",," + b.address() + ",");
        ASSERT_TRUE(customer.wait("OnRspUserLogin"));
        ASSERT_EQ(std::rand(), expected);
    }
    EXPECT_TRUE(a.tcp().accepted() > 0 && b.tcp().accepted() > 0);
}

TEST(Fronts, TheGoodOneIsFoundInAnyList) {
    MarketFront front, refusing;
    refusing.tcp().door(Door::REFUSE);
    const std::string long_address = "a-rather-long-protocol-word" + front.address().substr(3);
    const Codes registrations[] = {{long_address},
                                   {refusing.address() + "," + front.address()},
                                   {"nonsense,tcp://:," + front.address()},
                                   {"", front.address()}};
    for (Codes lists : registrations) {
        Customer customer;
        for (std::string& list : lists) customer->RegisterFront(list.data());
        customer->Init(nullptr);
        EXPECT_TRUE(hurry([&] { return customer.count("OnRspUserLogin") > 0; }, 8s)) << lists[0];
        EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
    }
}

TEST(Fronts, OldNewsOfAFailedConnectLeavesGoodConnectionsAlone) {
    MarketFront front, derive;
    Customer customer;
    customer.derive_from(derive.address() + "," + derive.address());
    customer.start(front.address() + "," + front.address());
    ASSERT_TRUE(customer.wait("OnRspUserLogin") && derive.wait_requests("ReqUserLogin"));

    for (MarketFront* server : {&derive, &front}) {
        Gate gate(customer, "OnRtnMarketStatus");
        front.push("RtnMarketStatus", Values{});
        ASSERT_TRUE(gate.wait_reached());
        server->tcp().door(Door::REFUSE);
        server->tcp().cut();
        for (int i = 0; i < 3; ++i, std::this_thread::sleep_for(20ms)) Clock::advance(SECOND);
        server->tcp().door(Door::OPEN);
        front.tcp().send_heartbeat();
        ASSERT_TRUE(reconnecting(*server, [&] { return server->tcp().subscription(DIALOG).has_value(); }));
        gate.open();
        if (server == &front) {
            ASSERT_TRUE(customer.wait("OnRspUserLogin"));
        }
        take_calls(*server, customer, server == &derive);
        EXPECT_EQ(server->tcp().accepted(), 2);
    }
}

TEST(NameServers, TakeTurnsAndNameTheFrontsForAnIdentity) {
    MarketFront front, derive;
    NameServer names("nonsense," + front.address());
    Record identity = dirty("NezoUserInfo");
    auto given = get<CKELOVazuNezoUserInfoField>(identity.bytes());
    Customer customer;
    customer.derive_from(derive.address());
    customer->RegisterNezoUserInfo(&given);
    given = {};
    customer->RegisterNameServer(("nonsense," + names.address()).data());
    customer->Init(nullptr);
    ASSERT_TRUE(hurry([&] { return customer.count("OnRspUserLogin") > 0; }, 8s));

    Bytes expected = cleaned(identity);
    put<std::int16_t>(expected, 0, 1);  // NezoVer is the library's
    EXPECT_EQ(names.tcp().data().at(0).body, root(0x0111, leaf(0x1009, expected)));
    EXPECT_TRUE(names.tcp().wait_closed());
    EXPECT_TRUE(derive.wait_requests("ReqUserLogin"));
}

// A login needs a session and nothing else, so its result tells whether there is one.
TEST(NameServers, AnAnswerWithoutAnAddressRegistersNothingUnlikeTheCustomersEmptyText) {
    for (const char* nothing : {"", ",,"}) {
        NameServer names(nothing);
        Customer asking, telling;
        asking->RegisterNameServer(names.address().data());
        asking->Init(nullptr);
        ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }) && names.tcp().wait_closed());
        EXPECT_EQ(asking.send_login(), -1);
        telling.start(nothing);
        EXPECT_EQ(telling.send_login(), 0);
    }
}

// ---- Losses

TEST(Loss, NeitherOvertakesTheDataBeforeItNorIsOvertakenByTheNextConnections) {
    MarketFront front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    Gate gate(customer, "OnRtnImcParams");
    front.push("RtnImcParams", Values{});
    ASSERT_TRUE(gate.wait_reached());

    Names expected{"OnRtnImcParams"};
    for (int connection = 2; connection <= 3; ++connection) {
        front.tcp().together([&] {
            for (int i = 0; i < 250; ++i) front.push("RtnMarketStatus", Values{});
            front.tcp().cut();
        });
        ASSERT_TRUE(reconnecting(front, [&] { return front.tcp().subscription(DIALOG).has_value(); }));
        expected.insert(expected.end(), 250, "OnRtnMarketStatus");
        expected.insert(expected.end(), {"OnFrontDisconnected", "OnFrontConnected"});
    }
    customer.logs_in(false);
    front.push("RtnIOPV", Values{});
    expected.push_back("OnRtnIOPV");
    gate.open();
    ASSERT_TRUE(customer.wait("OnRtnIOPV"));
    EXPECT_EQ(customer.names(), expected);
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -15);
}

TEST(Loss, ASilentFrontIsGivenUp) {
    MarketFront front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    front.tcp().mute(true);
    ASSERT_TRUE(hurry([&] { return customer.count("OnFrontDisconnected") > 0; }, 40s));
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -12);
}

TEST(Loss, APackageOfAnUnknownFlowTellsItsReason) {
    MarketFront front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    front.tcp().send(package(9, 1, root(0x3004)));
    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -6);
}

TEST(Loss, WhatNeedsNoLoginWaitsForTheNextConnectionAndTheRestIsRefusedAtOnce) {
    MarketFront front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    customer.logs_in(false);
    Gate gate(customer, "OnRtnImcParams");
    front.push("RtnImcParams", Values{});
    ASSERT_TRUE(gate.wait_reached());
    front.tcp().door(Door::REFUSE);
    front.tcp().cut();
    ASSERT_TRUE(eventually([&] { return customer.subscribe("MarketData") == -1; }));

    CKELOVazuInquiryMarketDataField inquiry{};
    EXPECT_EQ(customer->ReqInquiryMarketDataMirror(&inquiry, 1), -1);
    EXPECT_EQ(customer.subscribe("MarketStatus"), -1);
    EXPECT_EQ(customer->ReqGetConnectionInfo(2), 0);
    EXPECT_EQ(customer.send_logout(3), 0);
    EXPECT_EQ(customer.send_login(4), 0);
    gate.open();
    front.tcp().door(Door::OPEN);
    ASSERT_TRUE(customer.wait_login());

    std::vector<int> ids;
    for (const Package& request : front.tcp().data(2)) ids.push_back(request.id());
    EXPECT_EQ(ids, (std::vector{0x1000, 0x1004, 0x1002}));
    EXPECT_EQ(customer.subscribe("MarketData"), 0);
}

TEST(Loss, ALateLoginIsDroppedUnlessTheCustomerIsAlwaysLate) { test_late_logins<MarketFront, Customer>(); }

TEST(Loss, SubscriptionsFromOtherThreadsNeverTravelAheadOfALogin) {
    constexpr int CONNECTIONS = 60;
    MarketFront front, derive;
    for (MarketFront* server : {&front, &derive}) server->tcp().record(false);
    std::atomic<int> ahead = 0;
    std::set<int> logged_in;  // the front's thread's
    front.on("ReqUserLogin", [&](const Package& request) {
        logged_in.insert(request.connection);
        front.answer(request);
    });
    front.on("ReqSubIOPV", [&](const Package& request) {
        ahead += !logged_in.contains(request.connection);
        front.tcp().cut();
    });

    Customer customer;
    customer.derive_from(derive.address());
    customer.start(front.address());
    const auto subscriber = [&](std::stop_token stop, View kind) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(10us)) customer.subscribe(kind);
    };
    const std::jthread first(subscriber, "IOPV"), second(subscriber, "RapidMarketData");
    EXPECT_TRUE(reconnecting(
        front, [&] { return front.tcp().accepted() >= CONNECTIONS; }, 24h));
    EXPECT_EQ(ahead, 0);
    front.on("ReqUserLogin", {});
    front.on("ReqSubIOPV", {});
}

TEST(Loss, AThousandLeaveNothingBehind) {
    const auto heap = [] { return static_cast<long>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    MarketFront front, derive;
    for (MarketFront* server : {&front, &derive}) server->tcp().record(false);
    derive.on("ReqSubRapidMarketData", [&](const Package&) { derive.push("RtnRapidMarketData", Values{}); });
    Customer customer;
    customer.derive_from(derive.address());
    customer.on_call([&](const Call& call) {
        if (call.name == "OnRspUserLogin")
            customer.subscribe("RapidMarketData", '1', numbered(20, std::to_string(front.tcp().accepted())));
    });
    customer.start(front.address());

    long heap_before = 0;
    std::ptrdiff_t descriptors = 0;
    for (int round = 0; round <= 1050; ++round) {
        ASSERT_TRUE(reconnecting(
            front, [&] { return customer.count("OnRtnRapidMarketData") > 0; }, 1h))
            << round;
        customer.forget();
        if (round == 50) std::tie(heap_before, descriptors) = std::pair(heap(), descriptor_count());
        if (round < 1050) front.tcp().cut();
    }
    EXPECT_LT(heap() - heap_before, 500'000);  // sanitizers have a heap of their own, which this does not see
    EXPECT_TRUE(eventually([&] { return descriptor_count() <= descriptors; }));
}

// ---- The end

struct Scene {
    void start() {
        customer.derive_from(derive.address());
        customer.derive_from(derived);
        customer->RegisterFront(front.address().data());
        customer.start(level1);
    }

    void log_in() {
        start();
        ASSERT_TRUE(customer.wait_login());
    }

    void slow_down(std::size_t after) {
        customer.on_call([this, after](const Call& call) {
            if (customer.count(call.name) > after) std::this_thread::sleep_for(200ms);
        });
    }

    const char mode;
    MarketFront front{}, derive{};
    NameServer names{};
    Group level1{}, derived{};
    Customer customer{mode, mode};
};

TEST(Release, ComesBackFromEveryStateAndEndsTheCallbacks) {
    const struct {
        const char* name;
        char mode;
        void (*enter)(Scene&);
    } states[] = {
        {"not started", '1', [](Scene&) {}},
        {"only a derive server", '1',
         [](Scene& scene) {
             scene.customer.derive_from(scene.derive.address());
             scene.customer->Init(nullptr);
         }},
        {"refused", '1',
         [](Scene& scene) {
             scene.front.tcp().door(Door::REFUSE);
             scene.start();
         }},
        {"connecting", '1',
         [](Scene& scene) {
             scene.front.tcp().door(Door::STALL);
             scene.start();
         }},
        {"connecting to a derive server", '1',
         [](Scene& scene) {
             scene.derive.tcp().door(Door::STALL);
             scene.log_in();
         }},
        {"waiting for a name server", '1',
         [](Scene& scene) {
             scene.customer->RegisterNameServer(scene.names.address().data());
             scene.customer->Init(nullptr);
             ASSERT_TRUE(hurry([&] { return scene.names.tcp().data_count() > 0; }));
         }},
        {"requests that the socket does not take", '1',
         [](Scene& scene) {
             scene.log_in();
             scene.front.tcp().deafen(true);
             scene.customer.subscribe("MarketData", '1', numbered(300'000));
         }},
        {"an hour of returns to hear, and a loss behind them", '1',
         [](Scene& scene) {
             scene.log_in();
             Gate gate(scene.customer, "OnRtnMarketStatus");
             for (int i = 0; i < 18'000; ++i) scene.front.push("RtnMarketStatus", Values{});
             ASSERT_TRUE(gate.wait_reached() && wait_stored(scene.front.tcp()));
             scene.front.tcp().cut();
             ASSERT_TRUE(eventually([&] { return scene.customer.subscribe("IOPV") == -1; }));
             scene.slow_down(100);
             gate.open();
             ASSERT_TRUE(scene.customer.wait("OnRtnMarketStatus", 101));
         }},
        {"before the first join", '2', [](Scene& scene) { scene.start(); }},
        {"an hour of local answers to hear", '2',
         [](Scene& scene) {
             scene.log_in();
             scene.slow_down(0);
             for (int i = 0; i < 18'000; ++i) scene.customer.subscribe(i % 2 ? "IOPV" : "RapidMarketData");
         }},
        {"after silence", '2',
         [](Scene& scene) {
             scene.log_in();
             scene.level1.heartbeats(false);
             ASSERT_TRUE(hurry([&] { return scene.customer.count("OnFrontDisconnected") > 0; }, 12s));
         }},
    };
    for (const auto& [name, mode, enter] : states) {
        SCOPED_TRACE(name);
        Scene scene{mode};
        enter(scene);
        const std::size_t losses = scene.customer.count("OnFrontDisconnected");

        // No wait of the library now ends by its deadline before this test has timed out.
        Clock::advance(-3600 * SECOND);
        scene.customer.release();
        Clock::advance(3600 * SECOND);
        EXPECT_EQ(scene.customer.count("OnFrontDisconnected"), losses) << "it would claim that all was delivered";

        const std::size_t heard = scene.customer.count();
        scene.front.push("RtnMarketStatus", Values{});
        std::this_thread::sleep_for(10ms);
        EXPECT_EQ(scene.customer.count(), heard);
    }
}

TEST(Release, EndsEveryJoin) {
    for (const char mode : {Customer::TCP, Customer::MULTICAST}) {
        Scene scene{mode};
        scene.log_in();
        std::atomic<int> returned{0};
        std::vector<std::jthread> joiners;
        for (int i = 0; i < 2; ++i) {
            std::atomic<pid_t> id{0};
            joiners.emplace_back([&, api = scene.customer.api()] {
                id = gettid();
                returned += api->Join() == 0;
            });
            ASSERT_TRUE(eventually([&] { return id != 0 && is_asleep(id); }));
        }
        EXPECT_EQ(returned, 0);
        scene.customer.release();
        joiners.clear();
        EXPECT_EQ(returned, 2);
    }
}

TEST(Release, AtAnyMomentOfTheStartLeavesNoThreadAndNoDescriptor) {
    MarketFront front, derive;
    Group group;
    const auto threads = thread_count();
    const auto descriptors = descriptor_count();
    for (int round = 0; round < 90; ++round) {
        Customer customer(round % 3 == 0 ? Customer::MULTICAST : Customer::TCP, Customer::MULTICAST);
        customer.derive_from(derive.address());
        customer.derive_from(group);
        customer->RegisterFront(front.address().data());
        customer.start(group);
        Clock::advance(SECOND);
        std::this_thread::sleep_for(round * 20us);
    }
    EXPECT_TRUE(eventually([&] { return thread_count() == threads && descriptor_count() == descriptors; }));
}

}  // namespace
