// A program of its own, since it replaces operator new. It uses the shared library.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <memory>

#include "front/tradingfront.h"
#include "library.h"
#include "support/eventually.h"
#include "support/heap.h"

namespace {

using namespace library;
using heap::allocations;

struct Program : Spi {
    explicit Program(bool encrypt = false, bool ext_route = false)
        : api(create(nullptr, encrypt, '0', nullptr, ext_route)) {
        api->RegisterSpi(this);
    }
    ~Program() override { api->Release(); }

    void OnFrontConnected() override {
        FIELD(ReqUserLogin) login{};
        api->ReqUserLogin(&login, 1);
    }

    void OnRspUserLogin(FIELD(RspUserLogin) *, FIELD(RspInfo) *, int) override { ++logins; }

    void OnRspUserPasswordUpdate(FIELD(UserPasswordUpdate) *, FIELD(RspInfo) *, int) override { ++new_passwords; }

    void OnRspQryOrder(FIELD(Order) * row, FIELD(RspInfo) *, int, bool is_last) override {
        if (row && row->OrderRef == rows) ++rows;
        ended = is_last;
    }

    [[nodiscard]] bool log_in(std::string address) {
        api->RegisterFront(address.data());
        api->Init();
        return eventually([this] { return logins > 0; });
    }

    Api* const api;
    std::atomic<int> logins = 0;
    std::atomic<int> new_passwords = 0;
    std::atomic<int> rows = 0;
    std::atomic<bool> ended = false;
};

TEST(Allocations, TenThousandRowsCostNoneEach) {
    constexpr int ROWS = 10'000;
    front::TradingFront front(dialect());
    front::QueryPort& port = front.query();
    std::vector<front::Bytes> rows;
    front::Record row(dialect().layout("OrderRow"));
    for (int ref = 0; ref < ROWS; ++ref) rows.push_back(row.set("OrderRef", ref).bytes());
    port.set_rows(ORDER_QUERY, std::move(rows));

    Program program;
    const std::size_t before_init = allocations;
    std::string address = front.address();
    program.api->RegisterFront(address.data());
    program.api->Init();
    ASSERT_GT(allocations - before_init, 5u) << "the library's allocations are not seen";

    // The front prepares all its packages before the counting begins.
    ASSERT_TRUE(port.wait_logins());
    port.tcp().mute(true);
    FIELD(QryOrder) filter{};
    ASSERT_TRUE(eventually([&] { return program.api->ReqQryOrder(&filter, 2) == 0; }) && port.wait_queries(1));
    const std::size_t before = allocations;
    port.tcp().mute(false);
    ASSERT_TRUE(eventually([&] { return program.ended.load(); }));
    EXPECT_LT(allocations - before, ROWS / 20u);
    EXPECT_EQ(program.rows, ROWS);
}

// Every request meets a want of memory at each of its allocations in turn, until it is accepted.
TEST(Allocations, ARequestWithoutMemoryIsRefusedAndLeavesNothing) {
    constexpr int ROUNDS = 200;  // enough for the rate windows to grow
    front::TradingFront front(dialect()), ext(dialect());
    front.set_login({{"OrderInsertCommFlux", ROUNDS}});
    Program program(true, HAS_EXT_FRONT);
    ASSERT_TRUE(program.log_in(HAS_EXT_FRONT ? front.address() + "@" + ext.address() : front.address()));
    ASSERT_TRUE(front.query().wait_logins());

    int refusals = 0;
    const auto insist = [&](const std::function<int()>& request) {
        for (int allowed = 0; allowed < 100; ++allowed, ++refusals) {
            heap::allocations_left = allowed;
            const int result = request();
            heap::allocations_left = -1;
            if (result != -1) return result;
        }
        return -1;
    };
    FIELD(InputOrder) order{};
    FIELD(QryOrder) filter{};
    FIELD(ReqUserLogin) login{};
    std::strcpy(login.LogInAccount, "trader");
    if (HAS_EXT_FRONT) {
        ASSERT_TRUE(
            eventually([&] { return program.api->ReqUserLogin(&login, 2) == 0 && ext.tcp().data_count() > 0; }));
    }
    std::strcpy(login.LogInAccount, "insisting");
    ASSERT_EQ(insist([&] { return program.api->ReqUserLogin(&login, 2); }), 0);
    ASSERT_EQ(insist([&] { return program.api->ReqGetConnectionInfo(3); }), 0);
    for (int round = 0; round < ROUNDS; ++round) {
        ASSERT_EQ(insist([&] { return program.api->ReqOrderInsert(&order, 4); }), 0);
        ASSERT_EQ(insist([&] { return program.api->ReqQryOrder(&filter, 5); }), 0);
    }
    EXPECT_GT(refusals, 5);
    std::strcpy(login.LogInAccount, "last");
    ASSERT_EQ(program.api->ReqUserLogin(&login, 2), 0);

    const auto logins = [](const front::TradingFront& each, std::string_view account) {
        return std::ranges::count_if(each.requests("ReqUserLogin"), [&](const front::Package& package) {
            return front::get<FIELD(ReqUserLogin)>(package.leaf()).LogInAccount == account;
        });
    };
    for (const front::TradingFront* each : {&front, HAS_EXT_FRONT ? &ext : &front}) {
        ASSERT_TRUE(eventually([&] { return logins(*each, "last") > 0; }));
        EXPECT_EQ(logins(*each, "insisting"), 1);
    }
    EXPECT_EQ(front.requests("ReqGetConnectionInfo").size(), 1u);
    EXPECT_EQ(front.requests("ReqOrderInsert").size(), std::size_t{ROUNDS});
    EXPECT_TRUE(front.query().wait_queries(ROUNDS));
}

TEST(Allocations, BehindADeafFrontMemoryRunsOutAndAllGoesOnAfterwards) {
    for (const bool cut : {false, true}) {
        front::TradingFront front(dialect());
        front.on("ReqOrderInsert", [](const front::Package&) {});
        Program program;
        ASSERT_TRUE(program.log_in(front.address()));
        front.tcp().deafen(true);

        heap::out_of_arrays = true;
        FIELD(InputOrder) order{};
        while (order.OrderRef < 1'000'000 && program.api->ReqOrderInsert(&order, 2) == 0) ++order.OrderRef;
        EXPECT_LT(order.OrderRef, 1'000'000);
        if (cut) front.tcp().reset();
        front.tcp().deafen(false);
        EXPECT_TRUE(eventually([&] { return program.logins > cut && program.api->ReqOrderInsert(&order, 2) == 0; }));
        heap::out_of_arrays = false;

        const int last = order.OrderRef;
        int next = cut ? last : 0;
        const auto orders = [&] { return front.tcp().data(1 + cut); };
        ASSERT_TRUE(eventually([&] { return std::ssize(orders()) == 2 + last - next; }));  // with the login
        const std::vector<front::Package> all = orders();
        for (std::size_t i = 1; i < all.size(); ++i) {
            ASSERT_EQ(front::get<FIELD(InputOrder)>(all[i].leaf()).OrderRef, next++);
        }
    }
}

TEST(Allocations, ReleaseLeavesNoPasswordOnTheHeap) {
    constexpr char PASSWORD[] = "open, sesame";
    for (const bool scrambled : {false, true}) {
        front::TradingFront front(dialect());
        auto program = std::make_unique<Program>(scrambled);
        ASSERT_TRUE(program->log_in(front.address()));
        FIELD(ReqUserLogin) login{};
        std::strcpy(login.Password, PASSWORD);
        ASSERT_EQ(program->api->ReqUserLogin(&login, 2), 0);
        ASSERT_TRUE(front.wait_requests("ReqUserLogin", 2));

        // The answer to this one repeats it.
        FIELD(UserPasswordUpdate) update{};
        std::strcpy(update.NewPassword, PASSWORD);
        ASSERT_EQ(program->api->ReqUserPasswordUpdate(&update, 2), 0);
        ASSERT_TRUE(eventually([&] { return program->new_passwords > 0; }));

        const front::Package sent = front.requests("ReqUserLogin").at(1);
        const front::Bytes clear = front::package(sent.flow, sent.number, sent.body);
        const front::Bytes secret =
            (scrambled ? front::scrambled(clear) : clear).substr(clear.find(PASSWORD), sizeof PASSWORD);
        heap::secret = secret;
        program.reset();
        heap::secret = {};
        EXPECT_EQ(heap::secrets_freed, 0) << scrambled;
    }
}

}  // namespace
