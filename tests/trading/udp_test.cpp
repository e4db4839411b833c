// The UDP request channel.

#include <mutex>
#include <set>
#include <thread>

#include "support/ownnetwork.h"
#include "surface.h"
#include "trading/scene.h"

namespace {

using namespace library;
using namespace front;

/// The request ids of the orders among some packages.
Numbers orders_in(const std::vector<Package>& packages) {
    const Message& insert = dialect().message("ReqOrderInsert");
    const Layout& order = dialect().layout(insert.record);
    Numbers ids;
    for (const Package& package : packages) {
        if (package.id() == insert.id) ids.push_back(Record(order, package.leaf()).get("RequestID"));
    }
    return ids;
}

/// How many datagrams with a request have arrived, repetitions too.
std::ptrdiff_t request_datagrams(const UdpPeer& peer) {
    return std::ranges::count_if(peer.datagrams(),
                                 [](const Bytes& datagram) { return datagram.size() > UdpControl{}.bytes().size(); });
}

class Udp : public testing::Test {
protected:
    UdpPeer& offer() {
        UdpPeer& peer = front.offer_udp();
        EXPECT_TRUE(move_requests(front, peer, customer));
        return peer;
    }

    /// With an offer ahead of the login, so that the channel carries the flows too.
    UdpPeer& log_in_behind_an_offer() {
        customer.logs_in(false);
        customer.start(front.address());
        EXPECT_TRUE(customer.wait("OnFrontConnected") && front.tcp().wait_accepted());
        UdpPeer& peer = offer();
        EXPECT_EQ(customer.send_login(), 0);
        EXPECT_TRUE(customer.wait("OnRspUserLogin") && peer.wait_subscribed(PRIVATE) && peer.wait_subscribed(PUBLIC));
        return peer;
    }

    void order_and_wait(int id) {
        const std::size_t before = customer.count("OnRspOrderInsert");
        ASSERT_EQ(customer.send_order(id), 0);
        ASSERT_TRUE(customer.wait("OnRspOrderInsert", before + 1));
    }

    /// Lets the library's time pass in the steps of its checks, with signs of life by TCP and from `peer`.
    void pass(UdpPeer& peer, int half_seconds) {
        for (int step = 0; step < half_seconds; ++step) {
            peer.send(heartbeat());
            KeloBase::Clock::advance(KeloBase::SECOND / 2);
            ASSERT_TRUE(settle(front, customer) && settle(front, customer));
        }
    }

    Front front;
    Customer customer{{.mode = '1'}};
};

TEST_F(Udp, CarriesAllButLoginsPasswordsAndReports) {
    front.set_error("ReqUserLogout", {1, "stay"});
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    customer.forget();

#define REQUEST(slot, Name, Record) {slot, "OnRsp" #Name},
    const std::pair<std::size_t, View> requests[] = {{LOGIN_SLOT, "OnRspUserLogin"}, EACH_REQUEST(REQUEST)};
    for (const auto& [slot, callback] : requests) {
        ASSERT_EQ(request(customer, slot, zeros(1024), 1), 0);
        ASSERT_TRUE(customer.wait(callback)) << callback;
    }
    const auto inserts =
        static_cast<std::size_t>(std::ranges::count(dialect().messages, Message::INSERT, &Message::kind));
    ASSERT_EQ(customer->ReqGetConnectionInfo(1), 0);
    front.push("NtfCollectApiIndex");
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo") && front.wait_requests("SetApiIndex", inserts));

    std::set<View> by_tcp;
    for (const Package& package : front.tcp().data()) by_tcp.insert(dialect().find(package.id())->name);
    EXPECT_EQ(by_tcp, (std::set<View>{"ReqUserLogin", "ReqGetConnectionInfo", "ReqUserPasswordUpdate",
                                      "ReqTransferFund", "ReqInquiryBankAccountFund", "SetApiIndex"}));
    EXPECT_EQ(peer.data().size(), std::size(requests) - 4) << "all but the login and the three with a password";
}

TEST(UdpOffer, IsIgnoredInTheOtherModes) {
    for (const char mode : {'0', '2', 'x'}) {
        Front front;
        Customer customer({.mode = mode});
        ASSERT_TRUE(customer.log_in(front));
        UdpPeer& peer = front.offer_udp();
        ASSERT_TRUE(settle(front, customer) && customer.send_order(1) == 0 && customer.wait("OnRspOrderInsert"));
        EXPECT_EQ(orders_in(front.tcp().data()), Numbers{1}) << mode;
        EXPECT_TRUE(peer.datagrams().empty());
    }
}

TEST(UdpOffer, WithoutALocalAddressRequestsLeaveWhereTheGroupIsJoined) {
    if (!enter_own_network()) GTEST_SKIP() << "the system allows no network of its own";
    for (const char* none : {"", "0.0.0.0"}) {
        Front front;
        Customer customer({.mode = '1', .udp_local_address = none});
        ASSERT_TRUE(customer.log_in(front));
        UdpPeer& peer = front.offer_udp();  // on the only interface, to which no default route leads
        ASSERT_TRUE(move_requests(front, peer, customer) && customer.send_order(1) == 0);
        EXPECT_TRUE(customer.wait("OnRspOrderInsert"));
        EXPECT_EQ(orders_in(peer.data()), Numbers{1});
    }
}

TEST_F(Udp, WhenItFallsSilentTcpTakesOverAndNoOrderIsDoubled) {
    UdpPeer& peer = log_in_behind_an_offer();
    order_and_wait(1);
    push_orders(front, 1, 2);
    ASSERT_TRUE(wait_order(customer, 2));
    EXPECT_FALSE(front.tcp().subscription(PRIVATE));

    peer.mute(true);
    ASSERT_EQ(customer.send_order(2), 0);
    ASSERT_TRUE(peer.wait_data(2));
    push_orders(front, 3, 4);
    for (int second = 0; second < 30 && !front.tcp().subscription(PRIVATE); ++second) {
        KeloBase::Clock::advance(KeloBase::SECOND);
        ASSERT_TRUE(settle(front, customer));
    }
    ASSERT_TRUE(wait_order(customer, 4) && front.tcp().wait_subscribed(PUBLIC));
    EXPECT_EQ(front.tcp().subscription(PRIVATE), 2u);
    EXPECT_EQ(order_refs(customer), from_to(1, 4));

    order_and_wait(3);
    EXPECT_EQ(orders_in(front.tcp().data()), Numbers{3});
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

// As right after a pause of the program: the channel has yet to close.
TEST_F(Udp, OnceTheFrontIsSilentOrdersGoByTcpAtOnce) {
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    peer.mute(true);
    pass(peer, 19);
    KeloBase::Clock::advance(KeloBase::SECOND);
    order_and_wait(1);
    EXPECT_EQ(orders_in(front.tcp().data()), Numbers{1});
}

TEST_F(Udp, OneOnWhichTheFrontNeverAsksGetsNeitherRequestsNorFlows) {
    customer.logs_in(false);
    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnFrontConnected") && front.tcp().wait_accepted());
    UdpPeer* peer = nullptr;
    front.tcp().together([&] {
        peer = &front.offer_udp();
        peer->automatic(false);
        peer->deafen(true);
    });
    ASSERT_TRUE(settle(front, customer) && customer.send_login() == 0 && customer.wait("OnRspUserLogin"));
    order_and_wait(1);
    EXPECT_EQ(orders_in(front.tcp().data()), Numbers{1});
    EXPECT_TRUE(front.tcp().subscription(PRIVATE));

    push_orders(front, 1, 2);
    ASSERT_TRUE(wait_order(customer, 2));
    EXPECT_EQ(order_refs(customer), from_to(1, 2));
}

TEST_F(Udp, OneThatPassesOnlyTheFrontsWayIsGivenUpWhenRequestsWait) {
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    peer.deafen(true);
    pass(peer, 30);
    ASSERT_EQ(customer.send_order(1), 0);
    pass(peer, 2);
    ASSERT_EQ(customer.send_order(2), 0);
    pass(peer, 30);

    order_and_wait(3);
    EXPECT_EQ(orders_in(front.requests()), Numbers{3});
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

TEST_F(Udp, StaysWhileTheFrontGetsOnHoweverFarBehind) {
    ASSERT_TRUE(customer.log_in(front));
    for (const auto sign : {UdpControl::SUBSCRIBE, UdpControl::ACK}) {
        UdpPeer& peer = offer();
        peer.automatic(false);
        for (int id = 1; id <= 10; ++id) order_and_wait(id);
        pass(peer, 12);  // long enough to be dropped as a subscriber
        for (std::uint32_t count = 1; count <= 8; ++count) {
            peer.send(UdpControl{sign, DIALOG, count, 1}.bytes());
            pass(peer, 4);
        }
        peer.ask();
        order_and_wait(11);
        EXPECT_EQ(orders_in(peer.data()), from_to(1, 11));
    }
}

TEST_F(Udp, GetsNoRequestWhileTcpOwesAnAnswer) {
    ASSERT_TRUE(customer.log_in(front));
    front.on("ReqOrderInsert", [](const Package&) {});
    ASSERT_EQ(customer.send_order(1), 0);
    UdpPeer& peer = front.offer_udp();
    ASSERT_TRUE(peer.wait_subscribed(DIALOG));
    peer.ask();
    peer.publish(DIALOG, front.body("RspError", ""));
    ASSERT_TRUE(customer.wait("OnRspError") && customer.send_order(2) == 0 && front.wait_requests("ReqOrderInsert", 2));

    for (const Package& order : front.requests("ReqOrderInsert")) front.answer(order);
    front.on("ReqOrderInsert", {});
    ASSERT_TRUE(customer.wait("OnRspOrderInsert", 2) && move_requests(front, peer, customer));
    order_and_wait(3);
    EXPECT_EQ(orders_in(front.tcp().data()), from_to(1, 2));
    EXPECT_EQ(orders_in(peer.data()), Numbers{3});
}

TEST_F(Udp, ServesOneLoginAndRepeatsNothingWhenTheFrontStartsAfresh) {
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    peer.automatic(false);  // else one of its requests could meet an order on the way, and bring that twice
    ASSERT_TRUE(move_requests(front, peer, customer));
    order_and_wait(1);
    order_and_wait(2);
    const Bytes afresh = UdpControl{UdpControl::SUBSCRIBE, DIALOG, 0, 1}.bytes();
    peer.ask();
    peer.send(afresh);
    ASSERT_TRUE(move_requests(front, peer, customer));
    customer.on_call([&](const Call& call) {
        if (call.name == "OnRspUserLogin") customer.send_order(3);
        if (call.name != "OnRspUserLogout") return;
        peer.send(afresh);
        peer.ask();
        peer.publish(DIALOG, front.body("RspError", ""));
        const UdpControl stored{UdpControl::ACK, DIALOG, 6};
        EXPECT_TRUE(hurry([&] { return std::ranges::count(peer.controls(), stored) > 0; }));
        customer.send_login();
    });
    front.push("RspUserLogout");
    ASSERT_TRUE(customer.wait("OnRspOrderInsert", 3));
    peer.ask();
    ASSERT_TRUE(settle(front, customer));
    order_and_wait(4);

    EXPECT_EQ(orders_in(front.tcp().data()), from_to(3, 4));
    EXPECT_EQ(request_datagrams(peer), 2) << "the orders 1 and 2, each once";

    peer.publish(DIALOG, front.body("RspOrderAction", ""));
    EXPECT_TRUE(customer.wait("OnRspOrderAction")) << "a late answer is heard";
}

// The front has not acknowledged the logout yet, and gives the group to another program, which holds one request.
TEST_F(Udp, TheNextProgramInTheGroupIsSentNothingBehindALogoutThatTheCallbacksHaveYetToHear) {
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    peer.automatic(false);
    order_and_wait(1);
    Gate gate(customer, "OnRspError");
    front.push("RspError");
    ASSERT_TRUE(gate.wait_reached() && customer.send_logout() == 0 && peer.wait_data(2));
    const UdpControl answer_stored{UdpControl::ACK, DIALOG, 3};
    ASSERT_TRUE(hurry([&] { return std::ranges::count(peer.controls(), answer_stored) > 0; }));

    const auto before = request_datagrams(peer);
    peer.send(UdpControl{UdpControl::SUBSCRIBE, DIALOG, 1, 7}.bytes());
    peer.publish(DIALOG, front.body("RspError", ""));
    const UdpControl all_stored{UdpControl::ACK, DIALOG, 4};
    ASSERT_TRUE(hurry([&] { return std::ranges::count(peer.controls(), all_stored) > 0; }));
    EXPECT_EQ(request_datagrams(peer), before);
}

TEST_F(Udp, ALogoutsAnswerComesBetweenWhatTcpBroughtBeforeItAndTheNextLogins) {
    ASSERT_TRUE(customer.log_in(front));
    for (const auto way : {Front::Way::TCP, Front::Way::UDP}) {
        UdpPeer& peer = offer();
        std::uint32_t answers_by_udp = 1;
        SCOPED_TRACE(way == Front::Way::TCP ? "behind a callback from TCP" : "behind a callback from UDP");
        Gate gate(customer, way == Front::Way::TCP ? "OnRspError" : "OnRspOrderAction");
        if (way == Front::Way::TCP) {
            front.push("RspError");
        } else {
            peer.publish(DIALOG, front.body("RspOrderAction", ""));
            ++answers_by_udp;
        }
        ASSERT_TRUE(gate.wait_reached());
        customer.forget();

        front.push("RspUserPasswordUpdate");
        const UdpControl logout_stored{UdpControl::ACK, DIALOG, ++answers_by_udp};
        ASSERT_EQ(customer.send_logout(), 0);
        ASSERT_TRUE(hurry([&] { return std::ranges::count(peer.controls(), logout_stored) > 0; }));
        const std::size_t asked = front.requests("ReqGetConnectionInfo").size();
        ASSERT_TRUE(customer.send_login() == 0 && customer->ReqGetConnectionInfo(1) == 0);
        ASSERT_TRUE(front.wait_requests("ReqGetConnectionInfo", asked + 1) && wait_stored(front.tcp()));
        gate.open();

        ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));
        EXPECT_EQ(customer.names().at(0), "OnRspUserPasswordUpdate");
        EXPECT_EQ(customer.names().at(1), "OnRspUserLogout");
        order_and_wait(1);
    }
}

TEST_F(Udp, ReleaseStaysUntilTheFrontHasAllThatWasAccepted) {
    ASSERT_TRUE(customer.log_in(front));
    UdpPeer& peer = offer();
    front.on("ReqOrderInsert", [](const Package&) {});
    peer.deafen(true);
    for (int id = 1; id <= 100; ++id) {
        ASSERT_EQ(customer.send_order(id), 0);
        peer.publish(DIALOG, front.body("NtfCommFluxChanged", ""));  // no answer, and no proof that one has arrived
    }

    // They are lost at first, and the front must ask again.
    const std::jthread brake = hold_time();
    const std::jthread reader([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        peer.deafen(false);
    });
    customer.release();
    EXPECT_TRUE(peer.wait_data(100));
}

TEST_F(Udp, OneThatCannotBeOpenedLeavesAllOnTcp) {
    log_in_behind_an_offer();
    push_orders(front, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1));

    int id = 1;
    for (const View no_group : {"127.0.0.1", "nonsense", ""}) {
        front.push("NtfUDPChannel", {{"IPAddress", no_group}, {"Port", front.port()}});
        ASSERT_TRUE(settle(front, customer));
        order_and_wait(++id);
        push_orders(front, id, id);
        ASSERT_TRUE(wait_order(customer, id));
    }
    EXPECT_EQ(orders_in(front.tcp().data()), from_to(2, id));
    EXPECT_EQ(order_refs(customer), from_to(1, id));
}

TEST_F(Udp, AFlowThatTcpHasAskedForStaysThere) {
    ASSERT_TRUE(customer.log_in(front));
    push_orders(front, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1) && customer.send_logout() == 0 && customer.wait("OnRspUserLogout"));
    UdpPeer& peer = offer();
    push_orders(front, 2, 2);
    ASSERT_TRUE(customer.send_login() == 0 && customer.wait("OnRspUserLogin", 2));
    push_orders(front, 3, 4);
    ASSERT_TRUE(wait_order(customer, 4));
    order_and_wait(1);

    EXPECT_EQ(order_refs(customer), from_to(1, 4));
    EXPECT_EQ(orders_in(peer.data()), Numbers{1});
    EXPECT_FALSE(peer.subscription(PRIVATE));
    EXPECT_EQ(customer.count("OnFrontDisconnected"), 0u);
}

TEST_F(Udp, AFlowThatItCarriedComesByTcpAfterTheNextLogin) {
    log_in_behind_an_offer();
    push_orders(front, 1, 2);
    ASSERT_TRUE(wait_order(customer, 2) && customer.send_logout() == 0 && customer.wait("OnRspUserLogout"));
    push_orders(front, 3, 4);
    ASSERT_TRUE(customer.send_login() == 0 && wait_order(customer, 4));
    push_orders(front, 5, 5);
    ASSERT_TRUE(wait_order(customer, 5));
    offer();
    push_orders(front, 6, 6);
    ASSERT_TRUE(wait_order(customer, 6));
    EXPECT_EQ(order_refs(customer), from_to(1, 6));
    EXPECT_EQ(front.tcp().subscription(PRIVATE), 2u) << "it is asked for once";
}

TEST_F(Udp, EachOfferReplacesTheChannelWhicheverWayItComes) {
    UdpPeer* peer = &log_in_behind_an_offer();
    int id = 0;
    for (const auto way : {Front::Way::TCP, Front::Way::UDP, Front::Way::UDP}) {
        // With more behind the offer in the flow that is being read.
        Gate gate(customer, "OnRspOrderAction");
        const Bytes answer = front.body("RspOrderAction", "");
        peer->publish(DIALOG, answer);
        ASSERT_TRUE(gate.wait_reached());
        UdpPeer* before = std::exchange(peer, &front.offer_udp(way));
        before->publish(DIALOG, answer);
        const std::uint32_t count = way == Front::Way::UDP ? 5 : 3;  // with the order's answer and the offer
        const UdpControl all_stored{UdpControl::ACK, DIALOG, count};
        ASSERT_TRUE(hurry([&] { return std::ranges::count(before->controls(), all_stored) > 0; }));
        front.tcp().send_heartbeat();
        gate.open();

        ASSERT_TRUE(front.tcp().wait_subscribed(PRIVATE) && move_requests(front, *peer, customer));
        order_and_wait(++id);
        push_orders(front, id, id);
        ASSERT_TRUE(wait_order(customer, id));
        EXPECT_EQ(orders_in(peer->data()), Numbers{id});
        EXPECT_EQ(customer.count("OnRspOrderAction"), 2u * static_cast<unsigned>(id));
    }
    EXPECT_EQ(order_refs(customer), from_to(1, id));
}

TEST_F(Udp, EndsWithTheConnection) {
    UdpPeer& peer = log_in_behind_an_offer();
    order_and_wait(1);
    push_orders(front, 1, 1);
    ASSERT_TRUE(wait_order(customer, 1));

    customer.logs_in(true);
    front.tcp().cut();
    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    push_orders(front, 2, 2);
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", 2) && wait_order(customer, 2));
    order_and_wait(2);
    EXPECT_EQ(orders_in(peer.data()), Numbers{1});
    EXPECT_EQ(orders_in(front.tcp().data()), Numbers{2});
    EXPECT_EQ(order_refs(customer), from_to(1, 2));
}

TEST_F(Udp, IsReplacedWhileOrdersFlowAndTheConnectionBreaks) {
    ASSERT_TRUE(customer.log_in(front));
    std::mutex pause;
    std::jthread orders([&](std::stop_token stop) {
        for (int id = 1; !stop.stop_requested(); ++id) {
            std::unique_lock lock(pause);
            customer.send_order(id);
            lock.unlock();
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    });
    // By TCP an answer comes behind those to all orders before its request.
    const auto move_orders = [&](UdpPeer& peer) {
        const std::lock_guard lock(pause);
        const std::size_t before = customer.count("OnRspGetConnectionInfo");
        return customer->ReqGetConnectionInfo(1) == 0 && customer.wait("OnRspGetConnectionInfo", before + 1) &&
               move_requests(front, peer, customer);
    };
    for (std::size_t login = 2; login <= 6; ++login) {
        ASSERT_TRUE(move_orders(front.offer_udp()));
        UdpPeer& last = front.offer_udp();
        if (login % 2 == 0) {
            ASSERT_TRUE(move_orders(last) && last.wait_data(1));
        }
        front.tcp().cut();
        ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin", login));
    }
    orders = {};

    Numbers ids = orders_in(front.requests());
    std::ranges::sort(ids);
    EXPECT_EQ(std::ranges::adjacent_find(ids), ids.end()) << "an order was sent twice";
}

}  // namespace
