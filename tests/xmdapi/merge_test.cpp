// Whole snapshots from slices, for each of the three kinds that a server sends in parts.

#include "xmdapi/customer.h"

namespace {

using namespace front;

struct Merge : testing::TestWithParam<View> {
    void SetUp() override {
        customer.derive_from(derive.address());
        ASSERT_TRUE(customer.log_in(front) && derive.wait_requests("ReqUserLogin"));
    }

    /// The snapshot that a return with these leaves brings; empty when it brings none.
    Bytes push(const Bytes& leaves, View kind = GetParam()) {
        MarketFront& server = is_derived ? derive : front;
        server.push("Rtn" + kind, leaves);
        const std::vector<Call> calls = take_calls(server, customer, is_derived);
        if (calls.empty()) return "";
        EXPECT_EQ(calls.size(), 1u);
        EXPECT_EQ(calls[0].name, "OnRtn" + kind);
        return calls[0].record;
    }

    /// All members differ from seed to seed, but for the security.
    Record quote(unsigned seed, View security = "1:600000") const {
        return dirty(whole, seed).set({{"ExchangeID", security[0]}, {"SecurityID", security.substr(2)}});
    }

    /// `snapshot` with those members of `update` that the slices hold.
    static Record patched(Record snapshot, const Record& update, const std::vector<View>& names) {
        for (const View name : names) snapshot.fill_from(market_record(name).fill_from(update));
        return snapshot;
    }

    const View whole = kind_named(GetParam()).record;
    const bool is_derived = whole == "RapidMarketData";
    const std::vector<View>& all = slices_of(whole);
    const View base = all[0];
    const View prices = all[1];
    MarketFront front, derive;
    Customer customer;
};

INSTANTIATE_TEST_SUITE_P(Kinds, Merge, testing::Values("MarketData", "SPMarketData", "RapidMarketData"),
                         [](const auto& each) { return std::string(each.param); });

TEST_P(Merge, EachSliceChangesItsMembersAndNoOthers) {
    Record expected = market_record(whole);
    for (unsigned seed = 0; seed < 2 * all.size(); ++seed) {
        const std::vector<View> sent{all[seed % all.size()], base};
        expected = patched(expected, quote(seed), sent);
        ASSERT_EQ(push(slices(quote(seed), sent)), cleaned(expected)) << sent[0];
    }
    EXPECT_EQ(push(slices(quote(99), all)), cleaned(quote(99)));
}

TEST_P(Merge, AShorterTextLeavesNothingOfTheLongerOne) {
    if (is_derived) GTEST_SKIP() << "its only text is the code";
    push(quote(1).leaf());
    const Record renamed = quote(1).set("SecurityName", View("ab\0rubbish", 10));
    EXPECT_EQ(push(slices(renamed, {base})), cleaned(quote(1).set("SecurityName", "ab")));
}

TEST_P(Merge, AWholeRecordOutdoesSlicesAndALaterLeafAnEarlierOne) {
    EXPECT_EQ(push(slices(quote(1), all) + quote(2).leaf() + quote(3).leaf() + slices(quote(4), all)),
              cleaned(quote(3)));
    const Bytes leaves = slices(quote(5, "1:other"), {base, prices}) + slices(quote(6), {prices, base});
    EXPECT_EQ(push(leaves), cleaned(patched(quote(3), quote(6), {base, prices})));

    const Record other = quote(7, "1:other");
    EXPECT_EQ(push(slices(other, {base})), cleaned(patched(market_record(whole), other, {base})));
}

TEST_P(Merge, ShortSlicesAndStrangeLeavesAreIgnored) {
    push(quote(1).leaf());
    const auto resized = [&](View name, int by) {
        const Record slice = market_record(name).fill_from(quote(2));
        return leaf(slice.layout().id,
                    (slice.bytes() + "?").substr(0, static_cast<std::size_t>(std::ssize(slice.bytes()) + by)));
    };
    const Bytes performance = market_record(std::string(whole) + "BasePerformance").leaf();
    for (const Bytes& without_base :
         {Bytes(), performance, slices(quote(2), {prices}), resized(base, -1) + resized(prices, 0)}) {
        EXPECT_EQ(push(without_base), "");
    }

    Bytes leaves = slices(quote(1), {base}) + performance + leaf(0x7777, "?") + dirty("IOPV").leaf();
    for (const View name : all) leaves += resized(name, -1);
    EXPECT_EQ(push(leaves), cleaned(quote(1)));

    leaves.clear();
    for (const View name : all) leaves += resized(name, 1);
    EXPECT_EQ(push(leaves), cleaned(quote(2)));
}

TEST_P(Merge, ASecurityIsItsExchangeByteAndThirtyCharacters) {
    using namespace std::string_literals;
    const std::string thirty(30, '7');
    const Codes apart{"1:600000", "2:600000",   "\0:600000"s, "\0:600001"s,  "\xff:600000",
                      "1:",       "1:00000000", "1:6000000",  "1:" + thirty, "1:" + thirty.substr(1) + "8"};
    for (unsigned i = 0; i < apart.size(); ++i) push(quote(i, apart[i]).leaf());
    for (unsigned i = 0; i < apart.size(); ++i) {
        EXPECT_EQ(push(slices(quote(i, apart[i]), {base})), cleaned(quote(i, apart[i]))) << i;
    }
    EXPECT_EQ(push(slices(quote(0, "1:600000\0rubbish"s), {base})), cleaned(quote(0, apart[0])));
    EXPECT_EQ(push(slices(quote(8, "1:" + thirty + "x"), {base})), cleaned(quote(8, apart[8])));
}

TEST_P(Merge, ThousandsOfSnapshotsOutliveTheirConnection) {
    MarketFront& server = is_derived ? derive : front;
    const Codes securities = numbered(3000, "2:");
    for (unsigned i = 0; i < securities.size(); ++i) server.push("Rtn" + GetParam(), quote(i, securities[i]).leaf());
    ASSERT_EQ(take_calls(server, customer, is_derived).size(), securities.size());
    front.tcp().cut();
    ASSERT_TRUE(customer.wait_login() && derive.wait_requests("ReqUserLogin", 2));
    customer.forget();

    // The SP kind and the plain one share theirs.
    const View kind = is_derived ? whole : GetParam() == whole ? "SPMarketData" : whole;
    for (unsigned i = 0; i < securities.size(); ++i) server.push("Rtn" + kind, slices(quote(i, securities[i]), {base}));
    const std::vector<Call> calls = take_calls(server, customer, is_derived);
    ASSERT_EQ(calls.size(), securities.size());
    for (unsigned i = 0; i < securities.size(); ++i) ASSERT_EQ(calls[i].record, cleaned(quote(i, securities[i]))) << i;
}

TEST(Merging, GoesOnWithoutACallbackObject) {
    MarketFront front, derive;
    Customer customer;
    customer.derive_from(derive.address());
    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnRspUserLogin") && derive.wait_requests("ReqUserLogin"));
    customer->RegisterSpi(nullptr);
    const Record quote = dirty("MarketData");
    front.push("RtnMarketData", quote.leaf());

    // The derive connection's end shows that the callback thread has come to the front's.
    front.tcp().cut();
    ASSERT_TRUE(derive.tcp().wait_closed());
    ASSERT_TRUE(reconnecting(front, [&] { return front.tcp().accepted() == 2 && customer.send_login() == 0; }));
    ASSERT_TRUE(derive.wait_requests("ReqUserLogin", 2));
    EXPECT_EQ(customer.count("OnRtnMarketData"), 0u);
    customer->RegisterSpi(customer.spi());
    front.push("RtnMarketData", slices(quote, {"MarketDataBase"}));
    ASSERT_TRUE(customer.wait("OnRtnMarketData"));
    EXPECT_EQ(customer.last("OnRtnMarketData").record, cleaned(quote));
}

}  // namespace
