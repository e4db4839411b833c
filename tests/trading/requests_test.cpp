// What leaves on the trade connection, and what is refused.

#include "trading/requests.h"
#include "trading/shapes.h"

namespace {

using namespace library;
using namespace front;
using KeloBase::Clock;
using KeloBase::SECOND;

TEST_F(Requests, EachLeavesAsACleanCopyAndIsAnswered) {
    int id = 0x01020300;
    for (const Request& kind : REQUESTS) {
        SCOPED_TRACE(kind.name);
        const Layout& layout = kind.layout();
        const Shape shape = shape_of(layout.name);
        ASSERT_EQ(kind.size, layout.size);
        for (const Bytes& record : shape.dirty_records()) {
            customer.forget();
            ASSERT_EQ(request(customer, kind.slot, record, ++id), 0);
            ASSERT_TRUE(customer.wait(kind.callback));
            const Bytes image = Record(layout, shape.sent(record)).set("RequestID", id).leaf();
            EXPECT_EQ(front.requests().back().body, root(dialect().message(kind.name).id, image));
            EXPECT_EQ(customer.names(), Names{kind.callback});
            EXPECT_EQ(customer.last().request_id, id);
        }
    }
}

TEST_F(Requests, ANullStructureIsRefused) {
    for (std::size_t slot = LOGIN_SLOT; slot < slot_count<Api>(); ++slot) {
        EXPECT_EQ(call_slot(customer.api(), slot, static_cast<void*>(nullptr), 1), -1) << slot;
    }
    ASSERT_EQ(customer.send_order(1), 0);
    ASSERT_TRUE(customer.wait("OnRspOrderInsert"));
    EXPECT_EQ(front.requests().size(), 2u);
}

TEST(Login, IsNeededByAllButTwoRequests) {
    Front front;
    Customer customer({.logs_in = false});
    const auto expect_refusals = [&](const char* when) {
        for (std::size_t slot = LOGIN_SLOT + 1; slot < slot_count<Api>(); ++slot) {
            EXPECT_EQ(request(customer, slot, zeros(1024), 1), -1) << when << ", slot " << slot;
        }
    };
    expect_refusals("before Init");
    EXPECT_EQ(customer->ReqGetConnectionInfo(1), -1);
    EXPECT_EQ(customer.send_login(), -1);

    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnFrontConnected"));
    expect_refusals("before the login");

    front.set_error("ReqUserLogin", {3, "wrong password"});
    ASSERT_EQ(customer.send_login(), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogin"));
    EXPECT_EQ(customer.last().error_text, "wrong password");
    expect_refusals("after a refused login");
    EXPECT_EQ(front.query().tcp().accepted(), 0);
    EXPECT_EQ(read_file(customer.flow_path() + "/private.flow"), "no file");

    front.set_error("ReqUserLogin", {});
    ASSERT_EQ(customer.send_login(), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogin", 2));
    ASSERT_EQ(customer.send_logout(), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogout"));
    expect_refusals("after the logout");

    ASSERT_EQ(customer->ReqGetConnectionInfo(1), 0);
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));
    EXPECT_EQ(front.requests().size(), 4u);
}

TEST(Login, ItsCallbackMaySendOrdersAndQueries) {
    Front front;
    Customer customer;
    customer.on_call([&](const Call& call) {
        if (call.name != "OnRspUserLogin") return;
        FIELD(QryOrder) filter{};
        EXPECT_EQ(customer.send_order(1), 0);
        EXPECT_EQ(customer->ReqQryOrder(&filter, 2), 0);
    });
    customer.start(front.address());
    EXPECT_TRUE(customer.wait("OnRspOrderInsert") && customer.wait("OnRspQryOrder"));
}

/// Whether the system knows a TCP connection between these two ports of 127.0.0.1.
bool is_connection(int from, int to) {
    char ends[32];
    std::snprintf(ends, sizeof ends, "0100007F:%04X 0100007F:%04X", from, to);
    return read_file("/proc/net/tcp").find(ends) != Bytes::npos;
}

TEST_F(Requests, ConnectionInfoTellsThisEndOfTheConnection) {
    ASSERT_EQ(call_slot(customer.api(), LOGIN_SLOT - 1, 31), 0);
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));
    EXPECT_EQ(customer.last().request_id, 31);

    const Package sent = front.requests().back();
    const int port = get<int>(sent.leaf(), 20);
    EXPECT_TRUE(eventually([&] { return is_connection(port, front.port()); })) << port;
    Bytes expected = zeros(68);
    put(expected, 0, 31);
    put_text(expected, 4, 16, "127.0.0.1");
    put(expected, 20, port);
    put_text(expected, 44, 21, "00-00-00-00-00-00");
    EXPECT_EQ(sent.body, front.body("ReqGetConnectionInfo", expected));
}

TEST_F(Requests, ConnectionInfoWaitsForTheNextConnection) {
    customer.logs_in(false);
    front.tcp().door(Server::Door::REFUSE);
    front.tcp().cut();
    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    ASSERT_EQ(customer->ReqGetConnectionInfo(5), 0);
    front.tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(customer.wait_hurried("OnRspGetConnectionInfo"));
    EXPECT_EQ(customer.last("OnRspGetConnectionInfo").request_id, 5);
}

TEST(Encryption, CoversAllThatLeavesOnEveryConnection) {
    for (const bool encrypt : {false, true}) {
        Front front, ext;
        Customer customer({.encrypt = encrypt, .ext_route = true});
        ASSERT_TRUE(customer.log_in(front, with_ext(front, ext)));
        FIELD(QryOrder) filter{};
        ASSERT_EQ(customer.send_order(1), 0);
        ASSERT_EQ(customer->ReqQryOrder(&filter, 2), 0);
        ASSERT_TRUE(customer.wait("OnRspOrderInsert") && customer.wait("OnRspQryOrder"));
        ASSERT_TRUE(!HAS_EXT_FRONT || ext.wait_requests("ReqUserLogin"));
        for (Server* server : {&front.tcp(), &front.query().tcp(), &ext.tcp()}) {
            for (const Package& package : server->received()) EXPECT_EQ(package.scrambled, encrypt) << package.id();
        }
    }
}

// ---- Limits

TEST_F(Requests, ExactlyTheLimitPassesAndTheRefusedAreNotSent) {
    std::size_t passed = 0;
    const auto send = [&](int count) {
        const Numbers results = send_orders(count);
        passed += static_cast<std::size_t>(std::ranges::count(results, 0));
        return results;
    };
    const auto fill_window = [&] {
        set_limits({{"OrderInsertCommFlux", 3}});
        return send(5);
    };
    EXPECT_EQ(within_a_second(fill_window), (Numbers{0, 0, 0, -2, -2}));
    EXPECT_EQ(within_a_second(fill_window), (Numbers{0, 0, 0, -2, -2})) << "the same limit again empties the window";

    Clock::shift_wall(-3600 * SECOND);
    Clock::advance(SECOND + 1);
    EXPECT_EQ(send(3), (Numbers{0, 0, 0}));
    Clock::shift_wall(3600 * SECOND);

    ASSERT_EQ(customer->ReqGetConnectionInfo(1), 0);
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));
    EXPECT_EQ(front.requests("ReqOrderInsert").size(), passed);
}

}  // namespace
