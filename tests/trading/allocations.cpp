// A program of its own, since it replaces operator new. It uses the shared library.

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "front/tradingfront.h"
#include "library.h"
#include "support/eventually.h"

namespace {

std::atomic<std::size_t> allocations;

}  // namespace

[[gnu::noinline]] void* operator new(std::size_t size) {
    ++allocations;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    ++allocations;
    return std::malloc(size ? size : 1);
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace {

using namespace library;

struct Program : Spi {
    Program() { api->RegisterSpi(this); }
    ~Program() override { api->Release(); }

    void OnFrontConnected() override {
        FIELD(ReqUserLogin) login{};
        api->ReqUserLogin(&login, 1);
    }

    void OnRspQryOrder(FIELD(Order) * row, FIELD(RspInfo) *, int, bool is_last) override {
        if (row && row->OrderRef == rows) ++rows;
        ended = is_last;
    }

    Api* const api = create();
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

}  // namespace
