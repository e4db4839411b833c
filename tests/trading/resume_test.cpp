// Where the private and the public flow begin, and the files that remember it.

#include <sys/xattr.h>

#include <filesystem>

#include "front/nameserver.h"
#include "trading/scene.h"

namespace {

using namespace library;
using namespace front;
namespace fs = std::filesystem;

constexpr View TODAY = "20250102";

/// The file is written after the callback.
[[nodiscard]] bool comes_to_hold(const std::string& path, const Bytes& content) {
    return eventually([&] { return read_file(path) == content; });
}

void reconnect(Front& front, Customer& customer, const std::function<void()>& meanwhile) {
    front.tcp().together([&] {
        front.tcp().cut();
        meanwhile();
    });
    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2));
}

TEST(Resume, TypeAndFileDecideTheStart) {
    const struct {
        const char* what;
        int type;
        std::optional<Bytes> file;
        int start;
    } cases[] = {
        {"no file", 1, {}, 0},
        {"today's file", 1, position(TODAY, 3), 3},
        {"beyond the front's count", 1, position(TODAY, 120), 5},
        {"yesterday's file", 1, position("20250101", 3), 0},
        {"a short file", 1, position(TODAY, 3).substr(0, 12), 0},
        {"an unterminated day", 1, "202501023" + bytes_of(3), 0},
        {"a negative position", 1, position(TODAY, -3), 0},
        {"from the start", 0, position(TODAY, 3), 0},
        {"from now", 2, position(TODAY, 3), 5},
        {"an unknown type", 7, position(TODAY, 3), 0},
    };
    for (const auto& each : cases) {
        for (const int flow : {PRIVATE, PUBLIC}) {
            SCOPED_TRACE(each.what + std::string(flow == PRIVATE ? ", private" : ", public"));
            Front front;
            const View message = flow == PRIVATE ? "RtnOrder" : "RtnMarketStatus";
            const auto push = [&](int number) { front.push(message, Bytes(1, static_cast<char>(number))); };
            for (int number = 1; number <= 5; ++number) push(number);

            Customer::Options options{.private_flow = {}, .public_flow = {}};
            (flow == PRIVATE ? options.private_flow : options.public_flow) = KELO_TE_RESUME_TYPE{each.type};
            Customer customer(options);
            const std::string path = customer.flow_path() + (flow == PRIVATE ? "/private.flow" : "/public.flow");
            if (each.file) std::ofstream(path, std::ios::binary) << *each.file;
            ASSERT_TRUE(customer.log_in(front));
            EXPECT_EQ(front.tcp().subscription(flow), each.start);

            push(6);
            ASSERT_TRUE(comes_to_hold(path, position(TODAY, 6)));
            Numbers heard;
            for (const Call& call : customer.calls("On" + std::string(message))) heard.push_back(call.record[0]);
            EXPECT_EQ(heard, from_to(each.start + 1, 6));

            EXPECT_FALSE(front.tcp().subscription(flow == PRIVATE ? PUBLIC : PRIVATE));
            EXPECT_EQ(std::distance(fs::directory_iterator(customer.flow_path()), {}), 1);
        }
    }
}

TEST(Resume, TheLoginAsksForThePublicFlowFirstAndWritesNothing) {
    Front front;
    Customer customer({.private_flow = RESUME_FROM_NOW});
    ASSERT_TRUE(customer.log_in(front));
    Numbers asked;
    for (const Package& package : front.tcp().received()) {
        if (package.is_subscribe_request()) asked.push_back(package.flow);
    }
    EXPECT_EQ(asked, (Numbers{DIALOG, PUBLIC, PRIVATE}));
    EXPECT_EQ(read_file(customer.flow_path() + "/private.flow"), "");
    EXPECT_EQ(read_file(customer.flow_path() + "/public.flow"), "");
}

TEST(Resume, EveryLoginAppliesTheTypeAgain) {
    const std::pair<KELO_TE_RESUME_TYPE, Numbers> cases[] = {
        {RESUME_FROM_START, {1, 2, 1, 2, 3, 4, 5}},
        {RESUME_FROM_FILE, {1, 2, 3, 4, 5}},
        {RESUME_FROM_NOW, {1, 2, 5}},
    };
    for (const auto& [type, expected] : cases) {
        SCOPED_TRACE(type);
        Front front;
        Customer customer({.private_flow = type});
        ASSERT_TRUE(customer.log_in(front));
        push_orders(front, 1, 2);
        ASSERT_TRUE(wait_order(customer, 2));
        reconnect(front, customer, [&] { push_orders(front, 3, 4); });
        push_orders(front, 5, 5);
        ASSERT_TRUE(wait_order(customer, 5));
        EXPECT_EQ(order_refs(customer), expected);
    }
}

TEST(Resume, ANewTradingDayBeginsAtZero) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    push_orders(front, 1, 2);
    ASSERT_TRUE(wait_order(customer, 2));
    reconnect(front, customer, [&] {
        front.set_login({{"TradingDay", "20250103"}});
        front.tcp().restart_flow(PRIVATE);
        push_orders(front, 11, 13);
    });
    ASSERT_TRUE(comes_to_hold(customer.flow_path() + "/private.flow", position("20250103", 3)));
    EXPECT_EQ(order_refs(customer), (Numbers{1, 2, 11, 12, 13}));
}

// The end of a login delivers all that has come, and so also what the front sent after its next login answers.
TEST(Resume, LoginsThatDoNotWaitForTheLogoutsAnswerDoubleNothing) {
    for (const KELO_TE_RESUME_TYPE type : {RESUME_FROM_FILE, RESUME_FROM_NOW}) {
        SCOPED_TRACE(type);
        Front front;
        Customer customer({.private_flow = type, .public_flow = type});
        ASSERT_TRUE(customer.log_in(front));
        const auto push = [&](int number) {
            push_orders(front, number, number);
            front.push("RtnMarketStatus", Bytes(1, static_cast<char>(number)));
        };
        push(1);
        ASSERT_TRUE(wait_order(customer, 1));

        Gate gate(customer, "OnRspError");
        ASSERT_TRUE(settle(front, customer) && gate.wait_reached());
        for (int round = 0; round < 2; ++round) ASSERT_TRUE(customer.send_logout() == 0 && customer.send_login() == 0);
        ASSERT_TRUE(customer->ReqGetConnectionInfo(1) == 0 && front.wait_requests("ReqGetConnectionInfo"));
        push(2);
        push(3);
        ASSERT_TRUE(wait_stored(front.tcp()));
        gate.open();

        ASSERT_TRUE(customer.wait("OnRspUserLogin", 3));
        push(4);
        ASSERT_TRUE(wait_order(customer, 4));
        ASSERT_TRUE(eventually([&] { return customer.last("OnRtnMarketStatus").record[0] == 4; }));
        EXPECT_EQ(order_refs(customer), from_to(1, 4));
        EXPECT_EQ(customer.count("OnRtnMarketStatus"), 4u);
    }
}

TEST(Resume, AFrontThatIsBehindIsHeardFromItsOwnCount) {
    Front front;
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    push_orders(front, 1, 5);
    ASSERT_TRUE(wait_order(customer, 5));
    reconnect(front, customer, [&] { front.tcp().restart_flow(PRIVATE, 2); });
    push_orders(front, 6, 6);
    ASSERT_TRUE(comes_to_hold(customer.flow_path() + "/private.flow", position(TODAY, 3)));
    EXPECT_EQ(order_refs(customer), from_to(1, 6));
}

TEST(Resume, NoUserGoesOnAtAnothersPosition) {
    const TemporaryFolder folder;
    if (setxattr(folder.path().c_str(), "user.probe", "", 0, 0) != 0) GTEST_SKIP() << "no extended attributes here";
    Front front;
    push_orders(front, 1, 3);
    front.push("RtnMarketStatus");
    {
        Customer first({.flow_path = folder.path()});
        ASSERT_TRUE(first.log_in(front) && wait_order(first, 3) && first.wait("OnRtnMarketStatus"));
    }

    // From the file, then from memory. The public flow is the same for all.
    ASSERT_TRUE(front.tcp().wait_closed());
    front.set_login({{"UserID", "second"}});
    Customer customer({.flow_path = folder.path()});
    ASSERT_TRUE(customer.log_in(front) && wait_order(customer, 3));
    front.set_login({{"UserID", "third"}});
    ASSERT_TRUE(customer.send_logout() == 0 && customer.send_login() == 0 && customer.wait("OnRtnOrder", 6));
    EXPECT_EQ(order_refs(customer), (Numbers{1, 2, 3, 1, 2, 3}));
    EXPECT_EQ(customer.count("OnRtnMarketStatus"), 0u);
}

TEST(Resume, ANegativeCountIsZero) {
    Front front;
    front.on("ReqUserLogin", [&](const Package&) { front.push("RspUserLogin", {{"PrivateFlowCount", -5}}); });
    Customer customer({.private_flow = RESUME_FROM_NOW});
    ASSERT_TRUE(customer.log_in(front));
    EXPECT_EQ(front.tcp().subscription(PRIVATE), 0u);
}

TEST(Resume, APackageCountsOnceItsCallbackHasReturnedOrThereIsNone) {
    Front front;
    Customer customer;
    const std::string path = customer.flow_path() + "/private.flow";
    ASSERT_TRUE(customer.log_in(front));
    front.tcp().publish(PRIVATE, root(0x7777));
    ASSERT_TRUE(comes_to_hold(path, position(TODAY, 1)));

    Gate gate(customer, "OnRtnOrder");
    push_orders(front, 2, 2);
    ASSERT_TRUE(gate.wait_reached());
    EXPECT_EQ(read_file(path), position(TODAY, 1));
    customer->RegisterSpi(nullptr);
    gate.open();

    push_orders(front, 3, 4);
    ASSERT_TRUE(comes_to_hold(path, position(TODAY, 4)));
    EXPECT_EQ(order_refs(customer), Numbers{2});
}

TEST(Resume, WithoutAUsableFileAReconnectionStillRepeatsNothing) {
    const TemporaryFolder folder;
    Front front;
    Customer customer({.flow_path = folder.path() + "/missing"});
    ASSERT_TRUE(customer.log_in(front));
    push_orders(front, 1, 2);
    ASSERT_TRUE(wait_order(customer, 2));
    reconnect(front, customer, [&] { push_orders(front, 3, 3); });
    ASSERT_TRUE(wait_order(customer, 3));
    EXPECT_EQ(order_refs(customer), from_to(1, 3));
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(Resume, ASecondObjectInTheDirectoryLeavesTheFileAlone) {
    Front front, other_front;
    Customer customer;
    const std::string path = customer.flow_path() + "/private.flow";
    ASSERT_TRUE(customer.log_in(front));
    push_orders(front, 1, 2);
    ASSERT_TRUE(comes_to_hold(path, position(TODAY, 2)));

    push_orders(other_front, 1, 5);
    Customer other({.flow_path = customer.flow_path()});
    ASSERT_TRUE(other.log_in(other_front) && wait_order(other, 5));
    other.release();
    EXPECT_EQ(order_refs(other), from_to(1, 5));
    EXPECT_EQ(read_file(path), position(TODAY, 2));

    // A logout lets go of the file.
    ASSERT_EQ(customer.send_logout(), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogout"));
    Customer next({.flow_path = customer.flow_path()});
    ASSERT_TRUE(next.log_in(other_front) && wait_order(next, 5));
    EXPECT_EQ(order_refs(next), from_to(3, 5));
}

TEST(Resume, TheFlowPathIsADirectoryOrElseTheCurrentOne) {
    const fs::path home = fs::current_path();
    const std::pair<std::string, std::string> cases[] = {
        {"flows", "flows"},
        {"flows/", "flows"},
        {"", "."},
        {"flows" + std::string(249, '/'), "flows"},
        {"flows" + std::string(250, '/'), "."},
    };
    for (const auto& [given, used] : cases) {
        const TemporaryFolder folder;
        fs::current_path(folder.path());
        fs::create_directory("flows");
        Front front;
        Customer customer({.flow_path = given});
        fs::current_path(home);  // a program may move on
        EXPECT_TRUE(customer.log_in(front));
        EXPECT_TRUE(fs::exists(folder.path() + '/' + used + "/private.flow")) << given;
    }
}

// As in a container, where it starts at the root. It may have moved on before a name server tells it the front.
TEST(Resume, AProgramMayGoToItsDataForInitAlone) {
    const fs::path home = fs::current_path();
    const TemporaryFolder start, data, other;
    fs::create_directory(data.path() + "/flows");
    fs::create_directory(other.path() + "/flows");
    Front front;
    NameServer names;

    fs::current_path(start.path());
    Customer customer({.flow_path = "flows"});
    customer->RegisterNameServer(names.address().data());
    fs::current_path(data.path());
    customer->Init();
    fs::current_path(other.path());
    EXPECT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }));
    names.answer(front.address());
    EXPECT_TRUE(customer.wait("OnRspUserLogin"));
    EXPECT_TRUE(fs::exists(data.path() + "/flows/private.flow"));
    fs::current_path(home);
}

}  // namespace
