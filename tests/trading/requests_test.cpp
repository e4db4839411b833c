// What leaves on the trade connection, and what is refused.

#include <climits>
#include <set>

#include "traderapi/surface.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;
using KeloBase::Clock;
using KeloBase::SECOND;

constexpr std::size_t LOGIN_SLOT = 10;

struct Request {
    std::size_t slot;
    View name, callback;
    std::size_t size;

    const Layout& layout() const { return stock().layout(stock().message(name).record); }
    int send(Customer& customer, int request_id) const { return request(customer, slot, zeros(size), request_id); }
};

#define REQUEST(slot, Name, Record) {slot, "Req" #Name, "OnRsp" #Name, sizeof(CKELOVazu##Record##Field)},
constexpr Request REQUESTS[] = {EACH_REQUEST(REQUEST)};

/// A customer who stays logged in, whatever is sent.
class Requests : public testing::Test {
protected:
    void SetUp() override {
        front.set_error("ReqUserLogout", {1, "stay"});
        ASSERT_TRUE(customer.log_in(front));
    }

    void set_limits(Values limits) {
        front.push("NtfCommFluxChanged", limits);
        ASSERT_TRUE(settle(front, customer));
    }

    Numbers send_orders(int count) {
        Numbers results;
        while (count-- > 0) results.push_back(customer.send_order(1));
        return results;
    }

    TradingFront front;
    Customer customer;
};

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
            const Bytes image = Record(layout, shape.cleaned(record)).set("RequestID", id).leaf();
            EXPECT_EQ(front.requests().back().body, root(stock().message(kind.name).id, image));
            EXPECT_EQ(customer.names(), Names{kind.callback});
            EXPECT_EQ(customer.last().request_id, id);
        }
    }
}

TEST_F(Requests, ANullStructureIsRefused) {
    for (std::size_t slot = LOGIN_SLOT; slot <= 82; ++slot) {
        EXPECT_EQ(call_slot(customer.api(), slot, static_cast<void*>(nullptr), 1), -1) << slot;
    }
    ASSERT_EQ(customer.send_order(1), 0);
    ASSERT_TRUE(customer.wait("OnRspOrderInsert"));
    EXPECT_EQ(front.requests().size(), 2u);
}

TEST(Login, IsNeededByAllButTwoRequests) {
    TradingFront front;
    Customer customer({.logs_in = false});
    const auto expect_refusals = [&](const char* when) {
        for (std::size_t slot = LOGIN_SLOT + 1; slot <= 82; ++slot) {
            EXPECT_EQ(request(customer, slot, zeros(512), 1), -1) << when << ", slot " << slot;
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
    TradingFront front;
    Customer customer;
    customer.on_call([&](const Call& call) {
        if (call.name != "OnRspUserLogin") return;
        CKELOVazuQryOrderField filter{};
        EXPECT_EQ(customer.send_order(1), 0);
        EXPECT_EQ(customer->ReqQryOrder(&filter, 2), 0);
    });
    customer.start(front.address());
    EXPECT_TRUE(customer.wait("OnRspOrderInsert") && customer.wait("OnRspQryOrder"));
}

TEST(Login, TheLibraryCompletesItsRecord) {
    const Shape shape = shape_of("ReqUserLogin");
    const Bytes empty = zeros(shape.size());
    const Bytes full = shape.dirty_records()[0];
    for (const char mode : {'0', '1', '2'}) {
        TradingFront front;
        Customer customer({.mode = mode, .logs_in = false});
        customer.start(front.address());
        ASSERT_TRUE(customer.wait("OnFrontConnected"));
        for (const Bytes& given : {empty, full}) {
            Bytes expected = shape.cleaned(given);
            put(expected, 0, 77);                                   // UserRequestID
            put_text(expected, 90, 33, "4.1.6_20251211.10:50:00");  // InterfaceProductInfo
            put(expected, 122, mode == '1');                        // its last byte
            put(expected, 736, 0);                                  // NodeRef
            put_text(expected, 740, 16, "127.0.0.1");               // GwInnerIPAddress
            put_text(expected, 772, 21, "00-00-00-00-00-00");       // GwMacAddress
            if (given == empty) {
                put(expected, 37, '0');                            // AuthMode
                put_text(expected, 379, 16, "127.0.0.1");          // InnerIPAddress
                put_text(expected, 411, 21, "00-00-00-00-00-00");  // MacAddress
                put(expected, 432, '0');                           // Lang
            }
            customer.forget();
            ASSERT_EQ(request(customer, LOGIN_SLOT, given, 77), 0);
            ASSERT_TRUE(customer.wait("OnRspUserLogin"));
            EXPECT_EQ(front.requests().back().body, root(0x1002, leaf(0x0107, expected))) << "mode " << mode;
            EXPECT_EQ(customer.last().request_id, 77);
        }
    }
}

/// Whether the system knows a TCP connection between these two ports of 127.0.0.1.
bool is_connection(int from, int to) {
    char ends[32];
    std::snprintf(ends, sizeof ends, "0100007F:%04X 0100007F:%04X", from, to);
    return read_file("/proc/net/tcp").find(ends) != Bytes::npos;
}

TEST_F(Requests, ConnectionInfoTellsThisEndOfTheConnection) {
    ASSERT_EQ(call_slot(customer.api(), 9, 31), 0);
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
    EXPECT_EQ(sent.body, root(0x1000, leaf(0x0006, expected)));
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
        TradingFront front, ext;
        Customer customer({.encrypt = encrypt, .ext_route = true});
        ASSERT_TRUE(customer.log_in(front, front.address() + '@' + ext.address()));
        CKELOVazuQryOrderField filter{};
        ASSERT_EQ(customer.send_order(1), 0);
        ASSERT_EQ(customer->ReqQryOrder(&filter, 2), 0);
        ASSERT_TRUE(customer.wait("OnRspOrderInsert") && customer.wait("OnRspQryOrder"));
        ASSERT_TRUE(ext.wait_requests("ReqUserLogin"));
        for (Server* server : {&front.tcp(), &front.query().tcp(), &ext.tcp()}) {
            for (const Package& package : server->received()) EXPECT_EQ(package.scrambled, encrypt) << package.id();
        }
    }
}

// ---- Limits

TEST_F(Requests, EachCountsInItsOwnWindows) {
    const std::set<View> inserts{"ReqOrderInsert", "ReqPublicOfferedFundOrderInsert", "ReqOrderInsertEx"};
    const std::set<View> actions{"ReqOrderAction", "ReqOrderActionEx"};
    std::set<View> orders, others{"ReqGetConnectionInfo", "ReqUserLogin"};
    for (const Request& kind : REQUESTS) {
        (inserts.contains(kind.name) || actions.contains(kind.name) ? orders : others).insert(kind.name);
    }
    const std::pair<View, std::set<View>> windows[] = {
        {"OrderInsertCommFlux", inserts},
        {"OrderActionCommFlux", actions},
        {"OrderCommFlux", orders},
        {"TradeCommFlux", others},
        {"QueryCommFlux", {}},
    };

    for (const auto& window : windows) {
        // Twice each: the only place goes to the first that counts, and then all of its kind are refused.
        const std::set<View> refused = within_a_second([&] {
            set_limits({{window.first, 1}});
            std::set<View> names;
            for (int round = 0; round < 2; ++round) {
                for (const Request& kind : REQUESTS) {
                    if (kind.send(customer, 1) == -2) names.insert(kind.name);
                }
                if (customer->ReqGetConnectionInfo(1) == -2) names.insert("ReqGetConnectionInfo");
                if (customer.send_login() == -2) names.insert("ReqUserLogin");
            }
            return names;
        });
        EXPECT_EQ(refused, window.second) << window.first;
    }
}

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

TEST_F(Requests, SomeLimitsAreNone) {
    for (const int none : {0, -1, INT_MIN, INT_MAX}) {
        set_limits({{"OrderInsertCommFlux", 1}, {"OrderCommFlux", 1}});
        set_limits({{"OrderInsertCommFlux", none}, {"OrderCommFlux", none}});
        EXPECT_EQ(send_orders(200), Numbers(200, 0)) << none;
    }
}

TEST_F(Requests, TheFirstWindowKeepsWhatTheSecondRefuses) {
    CKELOVazuInputOrderActionField cancel{};
    for (int attempt = 0; attempt < 10; ++attempt) {
        set_limits({{"OrderInsertCommFlux", 1}, {"OrderCommFlux", 1}});
        const KeloBase::Micros start = Clock::monotonic();
        ASSERT_EQ(customer->ReqOrderAction(&cancel, 1), 0);
        Clock::advance(SECOND * 6 / 10);
        const int refused_by_the_second = customer.send_order(2);
        Clock::advance(SECOND * 6 / 10);
        const int refused_by_the_first = customer.send_order(3);
        if (Clock::monotonic() - start > SECOND * 15 / 10) continue;  // the machine has stalled
        EXPECT_EQ((Numbers{refused_by_the_second, refused_by_the_first}), (Numbers{-2, -2}));
        EXPECT_EQ(customer->ReqOrderAction(&cancel, 4), 0);
        return;
    }
    FAIL() << "never quick enough";
}

TEST(Limits, ComeWithTheLogin) {
    const auto passed = [](int limit, auto send) {
        int count = 0;
        while (count <= limit && send() == 0) ++count;
        return count;
    };
    const Numbers counts = within_a_second([&] {
        TradingFront front;
        front.set_login({{"OrderInsertCommFlux", 2},
                         {"OrderActionCommFlux", 9},
                         {"OrderCommFlux", 5},
                         {"TradeCommFlux", 4},
                         {"QueryCommFlux", 6}});
        Customer customer;
        EXPECT_TRUE(customer.log_in(front));
        CKELOVazuInputOrderActionField cancel{};
        CKELOVazuQryOrderField filter{};
        return Numbers{passed(20, [&] { return customer.send_order(1); }),
                       passed(20, [&] { return customer->ReqOrderAction(&cancel, 1); }),
                       passed(20, [&] { return customer->ReqGetConnectionInfo(1); }),
                       passed(20, [&] { return customer->ReqQryOrder(&filter, 1); })};
    });
    EXPECT_EQ(counts, (Numbers{2, 3, 4, 6}));
}

}  // namespace
