// The queries and their connection.

#include <thread>

#include "surface.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace library;
using namespace front;

constexpr View SUCCESS = "\xD5\xFD\xC8\xB7";

using Outcome = std::tuple<std::string, Bytes, int, std::string, int, bool>;

std::vector<Outcome> outcomes(const Customer& customer) {
    std::vector<Outcome> all;
    for (const Call& call : customer.calls()) {
        all.emplace_back(call.name, call.record, call.error_id, call.error_text, call.request_id, call.is_last);
    }
    return all;
}

Bytes query_body(int query_id, int request_id, View filter) {
    return root(0xffee, leaf(0xff01, bytes_of(request_id) + bytes_of(query_id)) + leaf(query_id, filter));
}

Bytes order_row() { return zeros(Shape(query_named("Order").row).size()); }

/// What the customer is handed for a row.
Bytes result_of(const QueryFacts& query, Bytes row) {
    const Shape shape(query.row);
    row.resize(shape.size());
    return query.columns.empty() ? shape.cleaned(row) : shape.picked(shape.cleaned(row), query.columns);
}

class Queries : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(customer.log_in(front) && port.wait_logins());
        customer.forget();
    }

    int ask_orders(int request_id) {
        FIELD(QryOrder) filter{};
        return customer->ReqQryOrder(&filter, request_id);
    }

    [[nodiscard]] bool wait_last() const {
        return eventually([this] { return customer.count() > 0 && customer.last().is_last; });
    }

    Front front;
    QueryPort& port = front.query();
    Customer customer;
};

TEST_F(Queries, EachSendsItsFilterAndBringsItsRowsMemberByMember) {
    int id = 0x01020300;
#define QUERY(slot, callback, Name) {slot, #Name, "OnRspQry" #Name},
    const std::tuple<std::size_t, View, std::string> queries[] = {EACH_QUERY(QUERY)};
    for (const auto& [slot, name, callback] : queries) {
        SCOPED_TRACE(name);
        const QueryFacts& query = query_named(name);
        const Shape filter(query.filter), row(query.row);
        std::vector<Bytes> rows = row.dirty_records();
        rows.push_back(rows[0] + "odd");  // longer, and what follows it is not aligned
        rows.push_back(rows[0]);
        rows.push_back(rows[0].substr(0, row.size() / 2));
        rows.push_back("");
        ASSERT_EQ(query.row_id, query.query_id + 1);
        port.set_rows(query.query_id, rows);

        for (const Bytes& given : filter.dirty_records()) {
            customer.forget();
            ASSERT_EQ(request(customer, slot, given, ++id), 0);
            ASSERT_TRUE(wait_last());
            EXPECT_EQ(port.tcp().data().back().body, query_body(query.query_id, id, filter.sent(given)));

            std::vector<Outcome> expected;
            for (const Bytes& sent : rows)
                expected.emplace_back(callback, result_of(query, sent), 0, SUCCESS, id, false);
            expected.emplace_back(callback, "", 0, SUCCESS, id, true);
            EXPECT_EQ(outcomes(customer), expected);
        }
    }
}

TEST_F(Queries, ARowIsReadWhereverItStands) {
    const QueryFacts& orders = query_named("Order");
    const Bytes row = Shape(orders.row).dirty_records()[0];
    for (std::size_t shift = 0; shift < 8; ++shift) {
        customer.forget();
        const Bytes head = bytes_of(1) + bytes_of(ORDER_QUERY + 1) + zeros(8 + shift);
        port.tcp().publish(DIALOG, root(0xffef, leaf(0xff02, head) + leaf(0, row)));
        ASSERT_TRUE(customer.wait("OnRspQryOrder"));
        EXPECT_EQ(customer.last().record, result_of(orders, row)) << shift;
    }
}

TEST_F(Queries, AnErrorHasTheLibrarysTextAndBeatsRowAndEnd) {
    const std::pair<int, std::string> texts[] = {
        {2, ERROR_PREFIX + std::string("\xB2\xBB\xBA\xCF\xB7\xA8\xB5\xC4\xC7\xEB\xC7\xF3")},  // 不合法的请求
        {9999, "Unknown Error"},
        {-1, "Unknown Error"},
    };
    for (const auto& [error, text] : texts) {
        for (const char end_flag : {'0', '3'}) {
            customer.forget();
            port.tcp().publish(DIALOG, port.body({7, ORDER_QUERY, "", 0, true}, error, end_flag, leaf(0, order_row())));
            ASSERT_TRUE(wait_last());
            EXPECT_EQ(outcomes(customer), (std::vector{Outcome("OnRspQryOrder", "", error, text, 7, true)}));
        }
    }
}

TEST_F(Queries, WhatMakesNoSenseIsDropped) {
    const Query orders{7, ORDER_QUERY, "", 0, true};
    const Bytes row = leaf(ORDER_QUERY + 1, order_row());
    Bytes other_transaction = port.body(orders, 0, '3');
    put<std::uint16_t>(other_transaction, 2, 0xffee);
    for (const Bytes& body : {root(0xffef), port.body(orders, 0, '0'), other_transaction, front.body("RspError", "")}) {
        port.tcp().publish(DIALOG, body);
    }
    // Among them are the queries that the platform has and the interface has not.
    for (Query unknown{7, 0x1000, "", 0, true}; unknown.id < 0x1100; ++unknown.id) {
        if (std::ranges::count(query_facts(), unknown.id, &QueryFacts::query_id) > 0) continue;
        port.send_row(unknown, order_row());
        port.send_end(unknown);
        port.send_error(unknown, 2);
    }
    port.tcp().publish(DIALOG, port.body({8, ORDER_QUERY, "", 0, true}, 0, '3', row));  // and so is the row of an end
    ASSERT_TRUE(wait_last());
    EXPECT_EQ(outcomes(customer), (std::vector{Outcome("OnRspQryOrder", "", 0, SUCCESS, 8, true)}));
}

TEST_F(Queries, ReusedMemoryShowsNothingOfEarlierOnes) {
    port.on_query([](const Query&) {});
    const QueryFacts& orders = query_named("Order");
    const QueryFacts& fees = query_named("InvestorTradingFee");
    const Bytes full = Shape(orders.filter).dirty_records()[0], empty = zeros(Shape(fees.filter).size());
    constexpr std::size_t BATCH = 1000;  // more than a segment of the flow
    for (std::size_t batch = 1; batch <= 3; ++batch) {
        for (std::size_t i = 0; i < BATCH; ++i) ASSERT_EQ(request(customer, slot_of(&Api::ReqQryOrder), full, -1), 0);
        ASSERT_TRUE(port.tcp().wait_data(1 + batch * BATCH));
    }
    for (std::size_t i = 0; i < 3 * BATCH; ++i)
        ASSERT_EQ(request(customer, slot_of(&Api::ReqQryInvestorTradingFee), empty, 0), 0);
    ASSERT_TRUE(port.tcp().wait_data(1 + 6 * BATCH));
    EXPECT_EQ(std::ranges::count(port.tcp().data(), query_body(fees.query_id, 0, empty), &Package::body), 3 * BATCH);
}

// ---- The connection

TEST_F(Queries, EachConnectionBeginsWithTheLoginOfTheMoment) {
    const auto notice = [&](int session) {
        return front.body("NtfQryUserLogin", bytes_of(1) + bytes_of(session) + "trader" + zeros(10));
    };
    front.set_login({{"SessionID", 101}});
    ASSERT_TRUE(customer.send_login() == 0 && customer.wait("OnRspUserLogin"));  // changes nothing: logged in
    port.tcp().cut();
    ASSERT_TRUE(hurry([&] { return port.logins().size() == 2; }));
    EXPECT_EQ(customer.names(), Names{"OnRspUserLogin"});

    ASSERT_TRUE(customer.send_logout() == 0 && customer.wait("OnRspUserLogout") && port.tcp().wait_closed());
    ASSERT_TRUE(customer.send_login() == 0 && port.wait_logins(3));

    front.set_login({{"SessionID", 102}});
    front.tcp().cut();
    ASSERT_TRUE(hurry([&] { return port.logins().size() == 4; }));
    const int sessions[] = {100, 100, 101, 102};
    for (int connection = 1; connection <= 4; ++connection) {
        EXPECT_EQ(port.tcp().data(connection).at(0).body, notice(sessions[connection - 1])) << connection;
    }
}

TEST(QueryPortDown, TheLoginGoesOnWithoutIt) {
    Front front;
    front.query().tcp().door(Server::Door::REFUSE);
    Customer customer;
    customer.start(front.address());
    ASSERT_TRUE(front.wait_requests("ReqUserLogin") && customer.wait_hurried("OnRspUserLogin"));
    FIELD(QryOrder) filter{};
    EXPECT_EQ(customer->ReqQryOrder(&filter, 1), -1);
    ASSERT_TRUE(customer.send_order(1) == 0 && customer.wait("OnRspOrderInsert"));

    front.query().tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(hurry([&] { return front.query().logins().size() == 1; }));
    ASSERT_TRUE(customer->ReqQryOrder(&filter, 2) == 0 && customer.wait("OnRspQryOrder"));
    EXPECT_EQ(request_ids(customer, "OnRspQryOrder"), Numbers{2});
}

TEST_F(Queries, NoneOvertakesTheLoginNotice) {
    port.on_query([](const Query&) {});
    std::jthread asker([&](std::stop_token stop) {
        for (int id = 1; !stop.stop_requested(); ++id) {
            if (ask_orders(id) != 0 || id % 16 == 0) std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
    });
    for (int connection = 2; connection <= 8; ++connection) {
        ASSERT_TRUE(port.tcp().wait_data(port.tcp().data_count() + 20) && settle(front, customer));
        port.tcp().cut();
        ASSERT_TRUE(hurry([&] { return port.tcp().accepted() == connection; }));
    }
    asker = {};
    EXPECT_TRUE(std::ranges::all_of(port.queries(), &Query::after_login));
}

TEST_F(Queries, LateAnswersComeInOrderAndBeforeTheDisconnection) {
    constexpr std::size_t ROWS = 250;
    port.set_rows(ORDER_QUERY, std::vector<Bytes>(ROWS, order_row()));
    Gate gate(customer, "OnRspError");
    front.push("RspError");
    ASSERT_TRUE(gate.wait_reached());

    // On two connections, each lost before its answers are read.
    for (int id = 1; id <= 2; ++id) {
        ASSERT_TRUE(hurry([&] { return port.logins().size() == static_cast<std::size_t>(id); }));
        ASSERT_TRUE(ask_orders(id) == 0 && port.wait_queries(static_cast<std::size_t>(id)));
        ASSERT_TRUE(eventually([&] { return port.tcp().unsent() == 0; }));
        port.tcp().send(header(0, 0, 1));  // no heartbeat: the library closes when it has read so far
        ASSERT_TRUE(port.tcp().wait_closed());
    }
    front.tcp().cut();
    ASSERT_TRUE(eventually([&] { return customer.send_order(1) == -1; }));
    customer.forget();
    gate.open();

    ASSERT_TRUE(customer.wait("OnFrontDisconnected"));
    Numbers expected(ROWS + 1, 1);
    expected.insert(expected.end(), ROWS + 1, 2);
    EXPECT_EQ(request_ids(customer, "OnRspQryOrder"), expected);
    EXPECT_EQ(customer.names().at(expected.size()), "OnFrontDisconnected");
}

TEST_F(Queries, RowsGiveWayToEveryTradeFlow) {
    front.on("ReqOrderInsert", [](const Package&) {});
    port.on_query([](const Query&) {});
    ASSERT_TRUE(customer.send_order(1) == 0 && front.wait_requests("ReqOrderInsert"));
    ASSERT_TRUE(ask_orders(1) == 0 && port.wait_queries(1));
    port.set_rows(ORDER_QUERY, std::vector<Bytes>(50, order_row()));

    for (const View message : {"RspOrderAction", "RtnTrade", "RtnMarketStatus"}) {
        customer.forget();
        Gate gate(customer, "OnRspQryOrder");
        port.answer(port.queries()[0]);
        ASSERT_TRUE(gate.wait_reached() && wait_stored(port.tcp()));
        front.push(message);
        ASSERT_TRUE(wait_stored(front.tcp()));
        gate.open();
        ASSERT_TRUE(customer.wait("", 52));
        EXPECT_EQ(customer.names()[1], "On" + std::string(message));
    }
}

}  // namespace
