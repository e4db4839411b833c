// The second trade connection, and the orders that go there.

#include "trading/scene.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;

class Ext : public testing::Test {
protected:
    explicit Ext(char mode = '0', KELO_TE_RESUME_TYPE type = RESUME_FROM_FILE)
        : customer({.mode = mode, .ext_route = true, .private_flow = type}) {}

    std::string addresses() const { return front.address() + '@' + ext.address(); }

    void log_in() {
        ASSERT_TRUE(customer.log_in(front, addresses()) && ext.tcp().wait_subscribed(PRIVATE));
        front.route('1', "600000");
        ASSERT_TRUE(settle(front, customer) && settle(ext, customer));
    }

    int order(char exchange = '1', View security = "600000") {
        CKELOVazuInputOrderExField input{};
        input.ExchangeID = exchange;
        security.copy(input.SecurityID, sizeof input.SecurityID);
        return customer->ReqOrderInsertEx(&input, ++last_id);
    }

    int cancel(char exchange, View security) {
        CKELOVazuInputOrderActionExField input{};
        input.ExchangeID = exchange;
        security.copy(input.SecurityID, sizeof input.SecurityID);
        return customer->ReqOrderActionEx(&input, ++last_id);
    }

    /// Which front has answered the request that `send` makes.
    std::string way_of(const std::function<int()>& send) {
        customer.forget();
        const std::size_t before = ext.requests().size();
        if (send() != 0) return "refused";
        EXPECT_TRUE(customer.wait(""));
        EXPECT_EQ(customer.last().request_id, last_id);
        return ext.requests().size() > before ? "ext" : "main";
    }

    [[nodiscard]] bool wait_ext_order() {
        const std::size_t before = ext.requests("ReqOrderInsertEx").size();
        return eventually([&] { return order() == 0; }) && ext.wait_requests("ReqOrderInsertEx", before + 1);
    }

    /// The ext front would serve anybody, so this looks at what the present connection has brought.
    [[nodiscard]] bool wait_ext_login() {
        return eventually([this] {
            const std::vector<Package> data = ext.tcp().data(ext.tcp().accepted());
            return !data.empty() && data[0].id() == ext.requests("ReqUserLogin").at(0).id();
        });
    }

    TradingFront front, ext;
    Customer customer;
    int last_id = 0;
};

TEST_F(Ext, TheMainFrontsTableDecides) {
    log_in();
    for (const View security : {"1", "999999", "0", "1000000", "-5", "abc", "300001"}) front.route('2', security);
    front.route('2', "300001", false);
    front.route('3', "7");
    ext.route('1', "8");
    front.tcp().publish(DIALOG, root(0x1039, leaf(0x0121, "19")));
    front.tcp().publish(DIALOG, root(0x1039, leaf(0x011f, "110") + leaf(0x011f, "111")));
    ASSERT_TRUE(settle(front, customer) && settle(ext, customer));

    const std::tuple<char, View, View> cases[] = {
        {'1', "600000", "ext"},
        {'2', "600000", "main"},
        {'1', "600000.SH", "ext"},
        {'1', "600001", "main"},
        {'2', "000001", "ext"},
        {'1', "000001", "main"},
        {'2', "999999", "ext"},
        {'2', "0", "main"},
        {'2', "", "main"},
        {'2', "1000000", "main"},
        {'1', "1000001", "main"},
        {'2', "-5", "main"},
        {'2', "300001", "main"},
        {'3', "7", "main"},
        {'1', "8", "main"},
        {'1', "9", "main"},
        {'1', "10", "ext"},
        {'1', "11", "main"},
        {'1', "9999999999999999999999999999999", "main"},
    };
    for (const auto& each : cases) {
        const char exchange = std::get<0>(each);
        const View security = std::get<1>(each);
        EXPECT_EQ(way_of([&] { return order(exchange, security); }), std::get<2>(each)) << exchange << ' ' << security;
        EXPECT_EQ(way_of([&] { return cancel(exchange, security); }), std::get<2>(each)) << exchange << ' ' << security;
    }
    EXPECT_EQ(way_of([&] { return customer.send_order(++last_id); }), "main") << "the plain insert is never routed";
}

TEST(ExtRoute, NeedsBothTheFlagAndAFront) {
    TradingFront front, ext;
    Customer without_front({.ext_route = true, .logs_in = false});
    without_front.start(front.address());
    ASSERT_TRUE(without_front.wait("OnFrontConnected"));
    EXPECT_EQ(without_front.send_login(), -1);
    without_front.release();

    Customer without_flag;
    ASSERT_TRUE(without_flag.log_in(front, front.address() + '@' + ext.address()));
    front.route('1', "600000");
    ASSERT_TRUE(settle(front, without_flag));
    CKELOVazuInputOrderExField input{};
    input.ExchangeID = '1';
    std::strcpy(input.SecurityID, "600000");
    ASSERT_TRUE(without_flag->ReqOrderInsertEx(&input, 1) == 0 && front.wait_requests("ReqOrderInsertEx"));
    EXPECT_EQ(ext.tcp().accepted(), 0);
}

TEST_F(Ext, HasItsOwnPrivateFlowDayAndFileAndNothingElse) {
    ext.set_login({{"TradingDay", "20250103"}});
    push_orders(ext, 1, 3);
    const std::string path = customer.flow_path() + "/private_ext.flow";
    std::ofstream(path, std::ios::binary) << position("20250103", 2);
    log_in();
    ASSERT_TRUE(eventually([&] { return read_file(path) == position("20250103", 3); }));
    EXPECT_EQ(order_refs(customer), Numbers{3});
    EXPECT_EQ(read_file(customer.flow_path() + "/private.flow"), "");
    EXPECT_EQ(customer.count("OnRspUserLogin"), 1u);
    EXPECT_EQ(customer.count("OnFrontConnected"), 1u);
    EXPECT_FALSE(ext.tcp().subscription(PUBLIC));
    EXPECT_EQ(ext.query().tcp().accepted(), 0);
}

TEST_F(Ext, LogsInAgainByItselfAfterItsOwnLoss) {
    log_in();
    push_orders(ext, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1));
    ext.tcp().door(Server::Door::REFUSE);
    ext.tcp().cut();
    ASSERT_TRUE(eventually([&] { return order() == -1; }));
    EXPECT_EQ(customer.send_order(1), 0);

    push_orders(ext, 2, 2);
    ext.tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(customer.wait_hurried("OnRtnOrder", 2) && wait_ext_order());
    EXPECT_EQ(order_refs(customer), from_to(1, 2));
    Bytes login(front.requests("ReqUserLogin").at(0).leaf());
    put(login, 0, 0);  // UserRequestID
    EXPECT_EQ(ext.tcp().data(2).at(0).leaf(), login);
    EXPECT_TRUE(front.requests("ReqOrderInsertEx").empty());
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

// The loss is heard of when the next connection has already brought returns that its login answer does not count.
TEST_F(Ext, ALossBehindASlowCallbackDoublesNothing) {
    log_in();
    push_orders(ext, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1));
    Gate gate(customer, "OnRspError");
    ASSERT_TRUE(settle(front, customer) && gate.wait_reached());
    ext.tcp().cut();
    ASSERT_TRUE(hurry([&] { return ext.requests("ReqUserLogin").size() == 2; }) && ext.tcp().wait_subscribed(PRIVATE));
    ext.on("ReqUserLogin", [](const Package&) {});
    push_orders(ext, 2, 3);
    ASSERT_TRUE(wait_stored(ext.tcp()));
    gate.open();

    ASSERT_TRUE(wait_ext_order());
    push_orders(ext, 4, 4);
    ASSERT_TRUE(wait_order(customer, 4));
    EXPECT_EQ(order_refs(customer), from_to(1, 4));
}

class ExtResume : public Ext, public testing::WithParamInterface<KELO_TE_RESUME_TYPE> {
protected:
    ExtResume() : Ext('0', GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, ExtResume, testing::Values(RESUME_FROM_START, RESUME_FROM_NOW));

TEST_P(ExtResume, OnlyTheCustomersLoginAppliesTheType) {
    log_in();
    push_orders(ext, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1));
    ext.tcp().door(Server::Door::REFUSE);
    ext.tcp().cut();
    ASSERT_TRUE(eventually([&] { return order() == -1; }) && settle(front, customer));
    push_orders(ext, 2, 2);
    ext.tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(hurry([&] { return order() == 0; }));
    push_orders(ext, 3, 3);
    ASSERT_TRUE(wait_order(customer, 3));
    EXPECT_EQ(order_refs(customer), from_to(1, 3));

    ASSERT_TRUE(customer.send_logout() == 0 && customer.wait("OnRspUserLogout"));
    customer.forget();
    push_orders(ext, 4, 4);
    ASSERT_TRUE(customer.send_login() == 0 && wait_ext_order());
    push_orders(ext, 5, 5);
    ASSERT_TRUE(wait_order(customer, 5));
    EXPECT_EQ(order_refs(customer), from_to(GetParam() == RESUME_FROM_START ? 1 : 5, 5));
}

TEST_F(Ext, ARefusedLoginReachesNobodyAndItsOrdersGoNowhere) {
    ext.set_error("ReqUserLogin", {3, "no"});
    ASSERT_TRUE(customer.log_in(front, addresses()) && ext.wait_requests("ReqUserLogin"));
    front.route('1', "600000");
    ASSERT_TRUE(settle(front, customer) && settle(ext, customer));
    EXPECT_EQ(order(), -1);
    EXPECT_EQ(customer.count("OnRspUserLogin"), 1u);

    ext.set_error("ReqUserLogin", {});
    ext.tcp().cut();
    ASSERT_TRUE(hurry([&] { return ext.tcp().accepted() == 2; }) && wait_ext_order());
}

// The customer logs in from the callback that has just started the ext connection.
TEST(ExtRoute, TheLoginIsNotLostInTheRaceWithTheConnect) {
    for (int round = 0; round < 30; ++round) {
        TradingFront front, ext;
        Customer customer({.ext_route = true});
        customer.on_call([round](const Call&) {
            const auto until = std::chrono::steady_clock::now() + std::chrono::microseconds(5 * round);
            while (std::chrono::steady_clock::now() < until) {
            }
        });
        ASSERT_TRUE(customer.log_in(front, front.address() + '@' + ext.address()) &&
                    ext.tcp().wait_subscribed(PRIVATE));
        EXPECT_EQ(ext.requests("ReqUserLogin").size(), 1u);
    }
}

TEST_F(Ext, FollowsTheMainConnection) {
    log_in();
    customer.logs_in(false);
    front.tcp().door(Server::Door::REFUSE);
    front.tcp().cut();
    ASSERT_TRUE(customer.wait("OnFrontDisconnected") && ext.tcp().wait_closed());
    push_orders(ext, 1, 1);

    front.tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(customer.wait_hurried("OnFrontConnected", 2) && wait_order(customer, 1));
    EXPECT_EQ(order(), -1) << "the main login is needed too";
    ASSERT_TRUE(customer.send_login() == 0 && wait_ext_order()) << "the table is still there";
}

TEST_F(Ext, ALogoutEndsItsLoginForGood) {
    log_in();
    push_orders(ext, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1) && customer.send_logout() == 0 && customer.wait("OnRspUserLogout"));
    ASSERT_TRUE(ext.tcp().wait_accepted(2) && ext.tcp().wait_subscribed(DIALOG) && settle(ext, customer));
    push_orders(ext, 2, 2);

    ASSERT_TRUE(customer.send_login(55) == 0 && wait_order(customer, 2) && wait_ext_order());
    EXPECT_EQ(order_refs(customer), from_to(1, 2));
    EXPECT_EQ(ext.record(ext.tcp().data(2).at(0)).get("RequestID"), 55) << "nothing before the customer's own login";
    EXPECT_TRUE(eventually([&] { return ext.tcp().connected() == 1; }));
}

TEST_F(Ext, LoginsThatDoNotWaitForTheLogoutsAnswersHoldForItToo) {
    log_in();
    for (const int times : {1, 2, 3}) {
        const std::size_t logins = customer.count("OnRspUserLogin") + static_cast<std::size_t>(times);
        Gate gate(customer, "OnRspError");
        ASSERT_TRUE(settle(front, customer) && gate.wait_reached());
        for (int time = 0; time < times; ++time) {
            ASSERT_TRUE(customer.send_logout() == 0 && customer.send_login() == 0);
        }
        gate.open();
        ASSERT_TRUE(customer.wait("OnRspUserLogin", logins) && wait_ext_login() && wait_ext_order()) << times;
    }

    // The next logout ends it as usual.
    const int connection = ext.tcp().accepted() + 1;
    ASSERT_TRUE(customer.send_logout() == 0 && ext.tcp().wait_accepted(connection) &&
                ext.tcp().wait_subscribed(DIALOG));
    ASSERT_TRUE(customer.send_login(55) == 0 && wait_ext_order());
    EXPECT_EQ(ext.record(ext.tcp().data(connection).at(0)).get("RequestID"), 55);
}

// It is answered when the customer has already logged in again.
TEST_F(Ext, ASecondLogoutEndsNothing) {
    log_in();
    Gate gate(customer, "OnRspUserLogout");
    ASSERT_TRUE(customer.send_logout() == 0 && gate.wait_reached());
    front.push("RspUserLogout");
    ASSERT_EQ(customer.send_login(), 0);
    gate.open();
    ASSERT_TRUE(customer.wait("OnRspUserLogin", 2) && wait_ext_login() && wait_ext_order());
}

TEST_F(Ext, NothingSavesItsLoginFromTheFrontsLogout) {
    log_in();
    front.set_error("ReqUserLogout", {1, "stay"});
    ASSERT_TRUE(customer.send_logout() == 0 && customer.send_login() == 0 && customer.wait("OnRspUserLogin", 2));
    front.on("ReqUserLogin", [](const Package&) {});
    ASSERT_TRUE(customer.send_login() == 0 && front.wait_requests("ReqUserLogin", 3));
    front.push("RspUserLogout");
    ASSERT_TRUE(customer.wait("OnRspUserLogout", 2) && ext.tcp().wait_accepted(2));
    ASSERT_TRUE(ext.tcp().wait_subscribed(DIALOG) && settle(ext, customer));
    EXPECT_TRUE(ext.tcp().data(2).empty());
}

// The callback thread hears of the second connection's login when the third is up.
TEST_F(Ext, ALoginCountsOnlyForItsOwnConnection) {
    log_in();
    Gate before(customer, "OnRspError");
    ASSERT_TRUE(settle(front, customer) && before.wait_reached());
    ASSERT_TRUE(customer.send_logout() == 0 && customer.send_login() == 0 && customer->ReqGetConnectionInfo(1) == 0);
    ASSERT_TRUE(front.wait_requests("ReqGetConnectionInfo") && wait_stored(front.tcp()));
    Gate gate(customer, "OnRspUserLogin");
    before.open();
    ASSERT_TRUE(gate.wait_reached() && ext.wait_requests("ReqUserLogin", 3) && wait_stored(ext.tcp()));
    ext.on("ReqUserLogin", [](const Package&) {});
    front.push("RspUserLogout");
    ASSERT_TRUE(wait_stored(front.tcp()));
    gate.open();

    ASSERT_TRUE(customer.wait("OnRspUserLogout", 2) && ext.tcp().wait_accepted(3));
    ASSERT_TRUE(ext.tcp().wait_subscribed(DIALOG) && settle(ext, customer));
    ASSERT_TRUE(customer.send_login() == 0 && customer.wait("OnRspUserLogin", 3));
    EXPECT_EQ(order(), -1);
}

TEST_F(Ext, ALogoutThatWasNotSentDoesNotSaveItsLoginFromTheFrontsLogout) {
    customer.logs_in(false);
    customer.start(addresses());
    ASSERT_TRUE(customer.wait("OnFrontConnected"));
    ASSERT_EQ(customer.send_logout(), -1);
    ASSERT_TRUE(customer.send_login() == 0 && customer.wait("OnRspUserLogin") && ext.tcp().wait_subscribed(PRIVATE));

    front.push("RspUserLogout");
    ASSERT_TRUE(ext.tcp().wait_accepted(2) && ext.tcp().wait_subscribed(DIALOG) && settle(ext, customer));
    ASSERT_TRUE(customer.send_login(55) == 0 && ext.wait_requests("ReqUserLogin", 2));
    EXPECT_EQ(ext.record(ext.tcp().data(2).at(0)).get("RequestID"), 55);
}

TEST_F(Ext, ALogoutAnswerOnItsFlowIsItsOwn) {
    log_in();
    ext.push("RspUserLogout");
    ASSERT_TRUE(settle(ext, customer));
    EXPECT_EQ(order(), -1);
    CKELOVazuQryOrderField filter{};
    EXPECT_EQ(customer->ReqQryOrder(&filter, 1), 0);
    EXPECT_EQ(customer.send_order(1), 0);
    push_orders(front, 1, 1);
    EXPECT_TRUE(wait_order(customer, 1));
}

TEST_F(Ext, HasItsOwnWindowsButSetsTheQueriesToo) {
    log_in();
    const Numbers results = within_a_second([&] {
        ext.push("NtfCommFluxChanged", {{"OrderInsertCommFlux", 1}, {"QueryCommFlux", 1}});
        EXPECT_TRUE(settle(ext, customer));
        CKELOVazuQryOrderField filter{};
        return Numbers{order(),
                       order(),
                       order('2'),
                       order('2'),
                       customer->ReqQryOrder(&filter, 1),
                       customer->ReqQryOrder(&filter, 2)};
    });
    EXPECT_EQ(results, (Numbers{0, -2, 0, 0, 0, -2}));
}

TEST_F(Ext, ReportsItsOwnLatencies) {
    log_in();
    ASSERT_TRUE(order() == 0 && order() == 0 && order('2') == 0 && customer.wait("OnRspOrderInsertEx", 3));
    ext.push("NtfCollectApiIndex");
    ASSERT_TRUE(settle(ext, customer) && wait_ext_order());
    EXPECT_EQ(ext.requests("SetApiIndex").size(), 2u);
    EXPECT_TRUE(front.requests("SetApiIndex").empty());
}

TEST_F(Ext, ItsFrontsTakeTurnsWithoutHoldingUpTheMainOne) {
    TradingFront stalled;
    stalled.tcp().door(Server::Door::STALL);
    ASSERT_TRUE(customer.log_in(front, front.address() + '@' + stalled.address() + ',' + ext.address()));
    ASSERT_TRUE(customer.send_order(1) == 0 && customer.wait("OnRspOrderInsert"));
    ASSERT_TRUE(hurry([&] { return ext.tcp().subscription(PRIVATE).has_value(); }));
    EXPECT_EQ(front.tcp().accepted(), 1);
}

TEST_F(Ext, ReleaseWaitsForItsFrontToo) {
    constexpr std::size_t ORDERS = 5000;
    log_in();
    ext.tcp().deafen(true);
    for (std::size_t i = 0; i < ORDERS; ++i) ASSERT_EQ(order(), 0);
    EXPECT_TRUE(release_before_reading(customer, ext.tcp()));
    EXPECT_EQ(ext.requests("ReqOrderInsertEx").size(), ORDERS);
}

class ExtUdp : public Ext {
protected:
    ExtUdp() : Ext('1') {}
};

TEST_F(ExtUdp, ItsChannelIsItsOwnAndEndsWithTheMainConnection) {
    log_in();
    UdpPeer& peer = ext.offer_udp();
    ASSERT_TRUE(move_requests(ext, peer, customer) && order() == 0 && order('2') == 0 &&
                customer.wait("OnRspOrderInsertEx", 2));
    EXPECT_EQ(peer.data().size(), 1u);

    front.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2) && wait_ext_order());
    EXPECT_EQ(peer.data().size(), 1u);
}

}  // namespace
