// The interface object from its creation to its release: addresses, connections and name servers.

#include "front/nameserver.h"
#include "support/latelogins.h"
#include "trading/scene.h"

namespace {

using namespace library;
using namespace front;
using namespace std::chrono_literals;

TEST(Life, AnOrderIsFilledAndTheConnectionComesBack) {
    Front front;
    front.orders(Front::Orders::FILL);
    Customer customer;
    ASSERT_TRUE(customer.log_in(front));
    ASSERT_EQ(customer.send_order(7), 0);
    ASSERT_TRUE(customer.wait("OnRtnOrder", 2) && customer.wait("OnRtnTrade") && customer.wait("OnRspOrderInsert"));
    EXPECT_EQ(customer.last("OnRspOrderInsert").request_id, 7);
    EXPECT_EQ(customer.last("OnRtnTrade").as<FIELD(Trade)>().Volume, 100);

    customer.forget();
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));
    EXPECT_EQ(customer.names(), (Names{"OnFrontDisconnected", "OnFrontConnected", "OnRspUserLogin"}));
    EXPECT_EQ(customer.last("OnFrontDisconnected").error_id, -15);
}

TEST(Life, ALateLoginIsDroppedUnlessTheCustomerIsAlwaysLate) { test_late_logins<Front, Customer>(); }

TEST(Life, WithoutAnAddressNothingStarts) {
    EXPECT_STREQ(Customer::Api::GetApiVersion(), VERSION);
    create()->Release();

    Customer customer;
    customer->RegisterFront(nullptr);
    customer->RegisterNameServer(nullptr);
    customer->Init();
    EXPECT_EQ(customer.send_login(), -1);
    EXPECT_EQ(customer->Join(), 0);

    Front front;
    EXPECT_TRUE(customer.log_in(front)) << "an Init that did nothing does not count";
}

TEST(Life, ASecondInitIsIgnored) {
    Front front;
    Customer customer;
    customer.on_call([&](const Call&) { customer->Init(); });
    ASSERT_TRUE(customer.log_in(front));
    customer->Init();
    ASSERT_EQ(customer.send_order(1), 0);
    ASSERT_TRUE(customer.wait("OnRspOrderInsert"));
    EXPECT_EQ(customer.names(), (Names{"OnFrontConnected", "OnRspUserLogin", "OnRspOrderInsert"}));
    EXPECT_EQ(front.tcp().accepted(), 1);
}

TEST(Life, ReleaseClosesEveryConnection) {
    Front front, ext;
    Customer customer({.ext_route = true});
    ASSERT_TRUE(customer.log_in(front, with_ext(front, ext)));
    ASSERT_TRUE(front.query().wait_logins() && (!HAS_EXT_FRONT || ext.tcp().wait_accepted()));
    customer.release();
    EXPECT_TRUE(front.tcp().wait_closed() && front.query().tcp().wait_closed() && ext.tcp().wait_closed());
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

// ---- Fronts

TEST(Fronts, TakeTurnsAndTheQueriesFollow) {
    Front fronts[3];
    Customer customer;
    customer->RegisterFront((fronts[0].address() + ',' + fronts[1].address()).data());
    ASSERT_TRUE(customer.log_in(fronts[0], fronts[2].address()) && fronts[0].query().wait_logins());

    // All others are open, so only the order decides.
    for (std::size_t turn = 1; turn <= 3; ++turn) {
        Front& gone = fronts[turn - 1];
        Front& next = fronts[turn % 3];
        gone.tcp().door(Server::Door::REFUSE);
        gone.tcp().cut();
        ASSERT_TRUE(customer.wait_hurried("OnFrontConnected", turn + 1) && customer.wait("OnRspUserLogin", turn + 1));
        gone.tcp().door(Server::Door::OPEN);
        EXPECT_EQ(next.tcp().connected(), 1) << turn;
        ASSERT_TRUE(next.query().wait_logins(turn == 3 ? 2 : 1)) << turn;
    }
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 3u);
}

TEST(Fronts, OneThatIsBackIsNotLeft) {
    Front first, second;
    Customer customer;
    ASSERT_TRUE(customer.log_in(first, first.address() + ',' + second.address()));
    first.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2));
    EXPECT_EQ(second.tcp().accepted(), 0);
}

TEST(Fronts, OneThatNeverRepliesIsPassedOver) {
    Front stalled, front;
    stalled.tcp().door(Server::Door::STALL);
    Customer customer;
    customer.start(stalled.address() + ',' + front.address());
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));
}

TEST(Fronts, TheGoodOneIsFoundInAnyList) {
    // # stands for it.
    std::vector<std::string> lists = {
        "somehost:123,#",
        "tcp://,#",
        "tcp://127.0.0.1,#",
        "tcp://127.0.0.1:99999999999999999999,#",
        "tcp://" + std::string(200, 'x') + ":1,#",
        "#/a/path/that/makes/the/address/a/long/one",
        ",,#,",
    };
    if (HAS_EXT_FRONT) lists.insert(lists.end(), {"@#", "#@tcp://127.0.0.1:1@rubbish"});
    for (std::string list : lists) {
        SCOPED_TRACE(list);
        Front front;
        Customer customer;
        customer.start(list.replace(list.find('#'), 1, front.address()));
        ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin") && front.query().wait_logins());
    }
}

TEST(Fronts, AnAddressThatGoesOnBehind1023CharactersIsLeftOut) {
    const std::pair<const char*, int> cases[] = {{"", 1}, {",nonsense", 1}, {"@nonsense", 1}, {"9", 0}};
    for (const auto& [behind, connections] : cases) {
        Front last, next;
        Customer customer;
        customer->RegisterFront((std::string(1023 - last.address().size(), ',') + last.address() + behind).data());
        customer.start(next.address());
        EXPECT_TRUE(customer.wait_hurried("OnRspUserLogin")) << behind;
        EXPECT_EQ(last.tcp().accepted(), connections) << behind;
    }
}

// ---- Name servers

TEST(NameServers, TakeTurns) {
    Front front;
    NameServer gone, names("nonsense," + front.address());
    gone.tcp().door(Server::Door::REFUSE);
    Customer customer;
    customer->RegisterNameServer(std::string().data());
    customer->RegisterNameServer((gone.address() + ',' + names.address()).data());
    customer->Init();
    ASSERT_TRUE(hurry([&] { return names.tcp().accepted() > 0; }, 5s));
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));
}

TEST(NameServers, TheirFrontsStandBehindTheRegisteredOnes) {
    Front registered, named;
    NameServer names(named.address());
    Customer customer;
    customer->RegisterNameServer(names.address().data());
    ASSERT_TRUE(customer.log_in(registered));
    ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }) && names.tcp().wait_closed());
    EXPECT_EQ(named.tcp().accepted(), 0);

    registered.tcp().door(Server::Door::REFUSE);
    registered.tcp().cut();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2));
    EXPECT_EQ(named.tcp().accepted(), 1);
}

}  // namespace
