// What a customer's trust hangs on: whatever the front, the network or the program does, no return is lost or doubled,
// no order travels twice or without its login, and Release comes back.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <fstream>
#include <random>
#include <set>
#include <thread>

#include "base/clock.h"
#include "front/nameserver.h"
#include "support/asleep.h"
#include "support/process.h"
#include "trading/scene.h"

using namespace library;
using namespace front;
using namespace std::chrono_literals;
using KeloBase::Clock;
using KeloBase::SECOND;
using Door = Server::Door;

namespace {

/// The OrderRef of every order and trade return, as heard.
std::vector<int> returns(const Customer& customer) {
    std::vector<int> numbers;
    for (const Call& call : customer.calls()) {
        if (call.name == "OnRtnOrder") numbers.push_back(call.as<FIELD(Order)>().OrderRef);
        if (call.name == "OnRtnTrade") numbers.push_back(call.as<FIELD(Trade)>().OrderRef);
    }
    return numbers;
}

/// Waits for `condition`, and skips the library's second of patience whenever the front has no connection.
bool reconnecting(Front& front, const std::function<bool()>& condition) {
    return eventually([&] {
        if (condition()) return true;
        if (front.tcp().connected() == 0) Clock::advance(SECOND / 2);
        std::this_thread::sleep_for(500us);
        return false;
    });
}

// ---- Broken connections

TEST(Survival, ABreakAtAnyByteOfAReturnLosesAndDoublesNothing) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    const std::size_t bytes =
        3 * 3 * HEADER_SIZE + sizeof(FIELD(Order)) + sizeof(FIELD(MarketStatus)) + sizeof(FIELD(Trade));

    int number = 0;
    for (std::size_t cut = 0; cut <= bytes; ++cut) {
        const int connection = front.tcp().accepted();
        front.tcp().together([&] {
            front.tcp().cut_after(cut);
            front.push("RtnOrder", {{"OrderRef", ++number}});
            front.push("RtnMarketStatus");
            front.push("RtnTrade", {{"OrderRef", ++number}});
        });
        ASSERT_TRUE(reconnecting(front, [&] {
            return front.tcp().accepted() > connection && front.tcp().subscription(PRIVATE) &&
                   customer.count("OnRspUserLogin") > cut + 1 && customer.count("OnRtnTrade") > cut &&
                   customer.count("OnRtnMarketStatus") > cut;
        })) << cut;
    }
    customer.release();
    EXPECT_EQ(returns(customer), from_to(1, number));
    EXPECT_EQ(customer.count("OnRtnMarketStatus"), bytes + 1);
}

TEST(Survival, ABreakAtAnyByteOfTheLoginLosesAndDoublesNothing) {
    Front front;
    const std::size_t bytes = 6 * HEADER_SIZE + sizeof(FIELD(RspUserLogin)) + sizeof(FIELD(RspInfo));
    int number = 0;
    std::atomic<std::size_t> cut{0};
    front.tcp().on_accept([&] {
        if (cut <= bytes) front.tcp().cut_after(cut++);
    });
    for (; number < 3; ++number) front.push("RtnOrder", {{"OrderRef", number + 1}});

    Customer customer({.public_flow = {}});
    customer.start(front.address());
    // From the second login on, the flow asked for at the connect comes ahead of the answer and moves the breaks.
    for (std::size_t seen = 0; seen <= bytes; seen = cut) ASSERT_TRUE(reconnecting(front, [&] { return cut > seen; }));
    front.push("RtnOrder", {{"OrderRef", ++number}});
    ASSERT_TRUE(reconnecting(front, [&] { return customer.count("OnRtnOrder") >= 4; }));
    customer.release();

    EXPECT_EQ(returns(customer), from_to(1, number));
    bool connected = false;
    for (std::string_view name : customer.names()) {
        ASSERT_EQ(connected, name != "OnFrontConnected") << name;
        connected = name != "OnFrontDisconnected";
    }
}

TEST(Survival, AKilledProgramSkipsNothingAndHearsOnlyTheLastReturnAgain) {
    constexpr int COUNT = 5000;
    Front front;
    for (int number = 1; number <= COUNT; ++number) front.push("RtnOrder", {{"OrderRef", number}});
    const TemporaryFolder folder;
    std::mt19937 random(1);

    int last = 0;
    int runs = 0;
    for (; last < COUNT; ++runs) {
        // A pipe in packet mode takes only a few writes, so that the kill finds it in the middle of the flow.
        int ends[2];
        ASSERT_EQ(pipe2(ends, O_CLOEXEC | O_DIRECT), 0);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
        std::string arguments[] = {MORTAL_CUSTOMER, front.address(), folder.path()};
        char* argv[] = {arguments[0].data(), arguments[1].data(), arguments[2].data(), nullptr};
        pid_t child;
        ASSERT_EQ(posix_spawn(&child, argv[0], &actions, nullptr, argv, environ), 0);
        posix_spawn_file_actions_destroy(&actions);
        close(ends[1]);

        const int kill_at = std::min(last + 1 + static_cast<int>(random() % 200), COUNT);
        bool first = true;
        for (int number; read(ends[0], &number, sizeof number) == sizeof number; first = false) {
            const bool in_order = number == last + 1 || (first && number == last);
            EXPECT_TRUE(in_order) << number << " after " << last;
            last = number;
            if (number >= kill_at || !in_order) kill(child, SIGKILL);
        }
        close(ends[0]);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL);
        ASSERT_FALSE(HasFailure());
    }
    EXPECT_GT(runs, 20);
}

TEST(Survival, AThousandLoginsOnABusyFlow) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));

    // Returns come right before and right behind every answer, and from a thread of their own.
    int number = 0;
    const auto burst = [&] {
        front.tcp().together([&] {
            for (int i = 0; i < 3; ++i) front.push("RtnOrder", {{"OrderRef", ++number}});
        });
    };
    for (const char* request : {"ReqUserLogin", "ReqUserLogout"}) {
        front.on(request, [&](const Package& package) {
            burst();
            front.answer(package);
            burst();
        });
    }
    std::jthread feeder([&](std::stop_token stop) {
        for (int i = 0; i < 10'000 && !stop.stop_requested(); ++i, std::this_thread::sleep_for(200us)) burst();
    });

    customer.on_call([&](const Call& call) {
        if (call.name == "OnRspUserLogout") customer.send_login();
        if (call.name == "OnRspUserLogin" && customer.count(call.name) <= 1000) customer.send_logout();
    });
    customer.send_logout();
    ASSERT_TRUE(customer.wait("OnRspUserLogin", 1001, 200s));
    feeder = {};
    const auto count = front.tcp().count(PRIVATE);
    ASSERT_TRUE(customer.wait("OnRtnOrder", count));
    customer.release();
    EXPECT_EQ(returns(customer), from_to(1, static_cast<int>(count)));
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

// ---- News that is late, because a callback takes its time

TEST(Survival, ALossNeitherOvertakesTheAnswersBeforeItNorIsOvertakenByLaterOnes) {
    Front front;
    front.on("ReqUserLogin", [&](const Package& request) {
        front.answer(request);
        if (request.connection > 1) return;
        for (int i = 0; i < 250; ++i) front.push("RspError");
        front.tcp().cut();
        front.set_login({{"SessionID", 200}});
    });
    Customer customer({.logs_in = false});
    Gate gate(customer, "OnFrontConnected");
    customer.start(front.address());
    ASSERT_TRUE(gate.wait_reached());
    ASSERT_EQ(customer.send_login(), 0);
    ASSERT_TRUE(reconnecting(front, [&] { return front.tcp().accepted() == 2 && front.tcp().subscription(DIALOG); }));
    ASSERT_EQ(customer->ReqGetConnectionInfo(5), 0);
    ASSERT_TRUE(front.wait_requests("ReqGetConnectionInfo"));
    gate.open();
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));

    Names expected{"OnFrontConnected", "OnRspUserLogin"};
    expected.insert(expected.end(), 250, "OnRspError");
    expected.insert(expected.end(), {"OnFrontDisconnected", "OnFrontConnected", "OnRspGetConnectionInfo"});
    EXPECT_EQ(customer.names(), expected);
    EXPECT_EQ(customer.send_order(1), -1) << "the first connection's login does not hold for the second";

    ASSERT_EQ(customer.send_login(), 0);
    front.push("RtnOrder", {{"OrderRef", 1}});
    ASSERT_TRUE(customer.wait("OnRtnOrder"));
    ASSERT_TRUE(front.query().wait_logins());
    EXPECT_EQ(front.query().logins().front().get("SessionID"), 200);
}

TEST(Survival, ReturnsReceivedBeforeALossAreHeardEvenIfTheNextLoginWouldSkipThem) {
    Front front;
    Customer customer({.private_flow = RESUME_FROM_NOW});
    ASSERT_TRUE(customer.log_in(front));
    Gate gate(customer, "OnRtnOrder");
    for (int number = 1; number <= 250; ++number) front.push("RtnOrder", {{"OrderRef", number}});
    ASSERT_TRUE(gate.wait_reached());
    ASSERT_TRUE(eventually([&] { return front.tcp().unsent() == 0; }));
    front.tcp().door(Door::REFUSE);
    front.tcp().cut();

    // The library knows of the loss although the customer has not heard of it.
    FIELD(QryExchange) filter{};
    ASSERT_TRUE(eventually([&] { return customer->ReqQryExchange(&filter, 1) == -1; }));
    EXPECT_EQ(customer.send_order(1), -1);
    EXPECT_EQ(customer->ReqGetConnectionInfo(2), 0);

    gate.open();
    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    EXPECT_EQ(returns(customer), from_to(1, 250));
    front.tcp().door(Door::OPEN);
    ASSERT_TRUE(customer.wait_hurried("OnRspGetConnectionInfo"));
    EXPECT_TRUE(front.requests("ReqOrderInsert").empty());
}

TEST(Survival, OldNewsOfAFailedConnectLeavesAGoodConnectionAlone) {
    Front front;
    Front spare;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front, front.address() + "," + spare.address()));
    ASSERT_TRUE(front.query().wait_logins(1));
    Gate gate(customer, "OnFrontDisconnected");
    front.tcp().door(Door::REFUSE);
    front.tcp().cut();
    ASSERT_TRUE(gate.wait_reached());
    for (int i = 0; i < 3; ++i, std::this_thread::sleep_for(20ms)) Clock::advance(SECOND);
    front.tcp().door(Door::OPEN);
    ASSERT_TRUE(reconnecting(front, [&] { return front.tcp().subscription(DIALOG).has_value(); }));

    gate.open();
    ASSERT_TRUE(customer.wait("OnRspUserLogin", 2));
    EXPECT_EQ(front.tcp().accepted(), 2);
    EXPECT_EQ(spare.tcp().accepted(), 0);
    EXPECT_TRUE(front.query().wait_logins(2)) << "the queries stay with the same front";
}

// ---- Fronts that misbehave

// Threads that sleep and threads that spin read their sockets in different ways.
struct EitherMode : testing::TestWithParam<char> {};
INSTANTIATE_TEST_SUITE_P(Survival, EitherMode, testing::Values('0', '2'),
                         [](const auto& each) { return each.param == '0' ? "Sleeping" : "Spinning"; });

TEST_P(EitherMode, EveryKindOfBadFrontEndsInANewLoginAndAWholeFlow) {
    struct Case {
        const char* name;
        std::function<void(Front&)> misbehave;
        int reason;  // 0: the connection stays
    };
    const auto send = [](Bytes bytes) { return [bytes](Front& front) { front.tcp().send(bytes); }; };
    const auto publish = [](Bytes body) { return [body](Front& front) { front.tcp().publish(DIALOG, body); }; };
    const int order_return = dialect().message("RtnOrder").id;
    const Case cases[] = {
        {"reset", [](Front& front) { front.tcp().reset(); }, -4},
        {"unknown flow", send(package(9, 1, root(order_return))), -6},
        {"gap", send(package(PRIVATE, 3, root(order_return))), -7},
        {"repetition", [](Front& front) { front.tcp().repeat(PRIVATE, 1); }, -7},
        {"numbered heartbeat", send(header(0, 0, 1)), -8},
        {"body shorter than a root", send(package(PRIVATE, 2, "abc")), -9},
        {"body too long", send(header(4097, PRIVATE, 2)), -9},
        {"address for a leaf", send(package(PRIVATE, 2, root(order_return, Bytes(8, '\x80')))), -11},
        {"silence",
         [](Front& front) {
             front.tcp().heartbeats(false);
             const KeloBase::Micros end = Clock::monotonic() + 40 * SECOND;
             EXPECT_TRUE(hurry([&] { return front.tcp().connected() == 0 || Clock::monotonic() > end; }, 40s));
         },
         LEAVES_A_SILENT_FRONT ? -12 : 0},
        {"unknown transaction", publish(root(0x7777, leaf(1, junk(100)))), 0},
        {"answer without leaves", publish(root(dialect().message("RspOrderInsert").id)), 0},
        {"login answer of one byte",
         publish(root(dialect().message("RspUserLogin").id, leaf(0x0108, "x") + leaf(0x0106, ""))), 0},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        Front front;
        Customer customer({.mode = GetParam()});
        ASSERT_TRUE(customer.log_in(front));
        front.push("RtnOrder", {{"OrderRef", 1}});
        ASSERT_TRUE(customer.wait("OnRtnOrder"));

        each.misbehave(front);
        ASSERT_TRUE(each.reason == 0 || customer.wait("OnFrontDisconnected"));  // or a heartbeat may find it first
        front.push("RtnOrder", {{"OrderRef", 2}});
        ASSERT_TRUE(reconnecting(front, [&] { return customer.count("OnRtnOrder") >= 2; }));
        customer.release();
        EXPECT_EQ(returns(customer), from_to(1, 2));
        const std::vector<Call> losses = customer.calls("OnFrontDisconnected");
        EXPECT_EQ(losses.empty() ? 0 : losses.front().error_id, each.reason);
    }
}

TEST_P(EitherMode, FrontsThatRefuseOrIgnoreAConnectArePassedOver) {
    Front refusing, stalling, front;
    refusing.tcp().door(Door::REFUSE);
    stalling.tcp().door(Door::STALL);
    Customer customer({.mode = GetParam()});
    customer.start(refusing.address() + "," + stalling.address() + "," + front.address());
    ASSERT_TRUE(hurry([&] { return customer.count("OnRspUserLogin") > 0; }, 60s));
    front.push("RtnOrder");
    EXPECT_TRUE(customer.wait("OnRtnOrder"));
}

TEST(Survival, AFrontThatAcceptsAndClosesAtOnceIsTriedUntilItServes) {
    Front front;
    front.tcp().door(Door::ACCEPT_AND_CLOSE);
    Customer customer;
    customer.start(front.address());
    ASSERT_TRUE(reconnecting(front, [&] { return customer.count("OnFrontDisconnected") >= 20; }));
    front.tcp().door(Door::OPEN);
    ASSERT_TRUE(reconnecting(front, [&] { return customer.send_order(1) == 0; }));
    EXPECT_TRUE(customer.wait("OnRspOrderInsert"));
}

// ---- Customer threads

TEST(Survival, OrdersFromManyThreadsTravelAtMostOnceAndNeverAheadOfTheLogin) {
    constexpr int THREADS = 3;
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));

    std::vector<std::vector<int>> accepted(THREADS);
    std::vector<std::jthread> senders;
    for (int t = 0; t < THREADS; ++t) {
        senders.emplace_back([&, t](std::stop_token stop) {
            FIELD(QryOrder) filter{};
            for (int id = t; !stop.stop_requested(); id += THREADS) {
                if (customer.send_order(id) == 0) accepted[static_cast<std::size_t>(t)].push_back(id);
                if (id % 16 != t) continue;
                customer->ReqQryOrder(&filter, id);
                std::this_thread::sleep_for(300us);
            }
        });
    }
    for (int round = 0; round < 100; ++round) {
        const std::size_t logins = customer.count("OnRspUserLogin");
        round % 2 ? front.tcp().cut() : front.tcp().reset();
        ASSERT_TRUE(reconnecting(front, [&] { return customer.count("OnRspUserLogin") > logins; }));
        std::this_thread::sleep_for(1ms);
    }
    senders.clear();
    customer.release();

    std::set<int> may_travel;
    for (const std::vector<int>& ids : accepted) may_travel.insert(ids.begin(), ids.end());
    int last[THREADS] = {-1, -1, -1};
    for (const Package& package : front.requests()) {
        const bool is_login = package.id() == dialect().message("ReqUserLogin").id;
        ASSERT_TRUE(is_login || package.number > 1) << "connection " << package.connection;
        if (is_login) continue;
        const int id = front.record(package).get("RequestID");
        ASSERT_TRUE(may_travel.contains(id)) << id << " was refused";
        ASSERT_GT(id, std::exchange(last[id % THREADS], id));
    }
    EXPECT_GT(last[0], 0);
    for (const Query& query : front.query().queries()) ASSERT_TRUE(query.after_login);
}

// ---- Release

TEST(Release, ComesBackFromEveryStateAndEndsTheCallbacks) {
    struct Scene {
        Front front;
        Front ext;
        NameServer names;
        Customer customer{{.mode = '1', .ext_route = true}};

        std::string fronts() const { return with_ext(front, ext); }
        void start() { customer.start(fronts()); }
        void ask_name_server() {
            customer->RegisterNameServer(names.address().data());
            customer->Init();
            ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }));
        }
    };
    const std::pair<const char*, void (*)(Scene&)> states[] = {
        {"refused",
         [](Scene& scene) {
             scene.front.tcp().door(Door::REFUSE);
             scene.start();
         }},
        {"connecting",
         [](Scene& scene) {
             scene.front.tcp().door(Door::STALL);
             scene.start();
         }},
        {"waiting for the query port",
         [](Scene& scene) {
             scene.front.query().tcp().door(Door::STALL);
             scene.start();
             ASSERT_TRUE(scene.front.tcp().wait_subscribed(PRIVATE));
             std::this_thread::sleep_for(20ms);
         }},
        {"waiting for a name server", [](Scene& scene) { scene.ask_name_server(); }},
        {"a name server answers",
         [](Scene& scene) {
             scene.ask_name_server();
             scene.names.answer(scene.fronts());
             scene.names.answer(scene.fronts());
         }},
        {"on UDP",
         [](Scene& scene) {
             ASSERT_TRUE(scene.customer.log_in(scene.front, scene.fronts()));
             ASSERT_TRUE(scene.front.offer_udp().wait_subscribed(DIALOG));
         }},
        {"orders that the socket does not take",
         [](Scene& scene) {
             ASSERT_TRUE(scene.customer.log_in(scene.front, scene.fronts()));
             scene.front.tcp().deafen(true);
             for (int id = 0; id < 100'000; ++id) scene.customer.send_order(id);
         }},
        {"an hour of returns to hear, and a loss behind them",
         [](Scene& scene) {
             ASSERT_TRUE(scene.customer.log_in(scene.front, scene.fronts()));
             scene.customer.on_call([](const Call&) { std::this_thread::sleep_for(200ms); });
             for (int i = 0; i < 18'000; ++i) scene.front.push("RtnMarketStatus");
             scene.front.tcp().cut();
             ASSERT_TRUE(scene.customer.wait("OnRtnMarketStatus"));
         }},
    };
    for (const auto& [name, enter] : states) {
        SCOPED_TRACE(name);
        Scene scene;
        enter(scene);

        // No wait of the library now ends by its deadline before this test has timed out.
        Clock::advance(-3600 * SECOND);
        scene.customer.release();
        Clock::advance(3600 * SECOND);

        const std::size_t heard = scene.customer.count();
        scene.front.push("RtnMarketStatus");
        std::this_thread::sleep_for(10ms);
        EXPECT_EQ(scene.customer.count(), heard);
    }
}

TEST(Release, EndsEveryJoin) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    std::atomic<int> returned{0};
    std::vector<std::jthread> joiners;
    for (int i = 0; i < 2; ++i) {
        std::atomic<pid_t> id{0};
        joiners.emplace_back([&] {
            Customer::Api* api = customer.api();
            id = gettid();
            returned += api->Join() == 0;
        });
        ASSERT_TRUE(eventually([&] { return id != 0 && is_asleep(id); }));
    }
    EXPECT_EQ(returned, 0);
    customer.release();
    joiners.clear();
    EXPECT_EQ(returned, 2);
}

TEST(Release, AtAnyMomentOfTheStartLeavesNoThreadAndNoDescriptor) {
    Front front;
    for (int number = 1; number <= 50; ++number) front.push("RtnOrder", {{"OrderRef", number}});
    const auto threads = thread_count();
    const auto descriptors = descriptor_count();

    const TemporaryFolder folder;
    std::vector<int> heard;
    for (int round = 0; round <= 200; ++round) {
        Customer customer({.flow_path = folder.path(), .mode = round % 8 == 0 ? '2' : '0'});
        customer.start(front.address());
        std::this_thread::sleep_for(round * 10us);
        ASSERT_TRUE(round < 200 || customer.wait("OnRtnOrder", 50 - heard.size()));
        customer.release();
        std::ranges::copy(returns(customer), std::back_inserter(heard));
    }
    EXPECT_EQ(heard, from_to(1, 50));
    EXPECT_TRUE(eventually([&] { return thread_count() == threads; }));
    EXPECT_TRUE(eventually([&] { return descriptor_count() == descriptors; }));
}

TEST(Release, TellsOfNoLossWhoseReturnsItCutsOff) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    customer.on_call([&](const Call&) {
        const std::size_t heard = customer.count("OnRtnOrder");
        ASSERT_TRUE(heard != 1 || eventually([&] { return customer.send_order(1) == -1; })) << "no loss";
        if (heard >= 150) std::this_thread::sleep_for(50ms);  // these come with the news of the loss, ahead of it
    });
    push_orders(front, 1, 300);
    ASSERT_TRUE(customer.wait("OnRtnOrder") && eventually([&] { return front.tcp().unsent() == 0; }));
    front.tcp().cut();
    ASSERT_TRUE(customer.wait("OnRtnOrder", 150));
    customer.release();
    EXPECT_LT(customer.count("OnRtnOrder"), 300u);
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

TEST(Release, SendsWhatWasAcceptedJustBefore) {
    Front front;
    front.on("ReqOrderInsert", [](const Package&) {});
    for (std::size_t round = 1; round <= 50; ++round) {
        Customer customer;
        ASSERT_TRUE(customer.log_in(front));
        ASSERT_EQ(customer.send_order(1), 0);
        customer.release();
        ASSERT_TRUE(front.wait_requests("ReqOrderInsert", round));
    }
}

// A close would answer the front's next write with a reset, and there it stops reading. So the front is left to close.
TEST(Release, WaitsUntilTheFrontHasReadAllAndClosed) {
    for (const int orders : {20, 5000}) {  // its system takes the few at once, but not the many
        Front front;
        Customer customer;
        ASSERT_TRUE(customer.log_in(front) && front.query().wait_logins());
        front.tcp().deafen(true);
        for (int id = 1; id <= orders; ++id) ASSERT_EQ(customer.send_order(id), 0);
        EXPECT_TRUE(release_before_reading(customer, front.tcp()));
        EXPECT_EQ(front.requests("ReqOrderInsert").size(), static_cast<std::size_t>(orders));
    }
}

}  // namespace
