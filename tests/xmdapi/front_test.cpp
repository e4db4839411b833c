// Every request to a front and all that comes from one, byte for byte.

#include "../../xmdapi/mdapisession.h"
#include "support/slots.h"
#include "xmdapi/customer.h"
#include "xmdapi/surface.h"

namespace {

using namespace KELOLEV1API;
using namespace front;

constexpr std::size_t REQUEST_ID_SIZE = 4;

struct Inquiry {
    View name, row;
    std::size_t slot;
};
#define INQUIRY(Name, Row, slot, ...) {"Inquiry" #Name "Mirror", #Row, slot},
constexpr Inquiry INQUIRIES[] = {EACH_INQUIRY(INQUIRY)};

std::vector<MarketKind> level1_kinds() {
    std::vector<MarketKind> kinds = market_kinds();
    std::erase_if(kinds, [](const MarketKind& kind) { return kind.name == "RapidMarketData"; });
    return kinds;
}

/// The structure of a record that begins with the request id.
template <class Structure>
Structure structure_of(const Record& record) {
    return get<Structure>(record.bytes(), REQUEST_ID_SIZE);
}

Bytes info_leaf(int error_id = 0) { return market_record("RspInfo", {{"ErrorID", error_id}}).leaf(); }

struct Front : testing::Test {
    void SetUp() override { ASSERT_TRUE(customer.log_in(front)); }

    /// The only callback that these leaves bring.
    Call push(View message, const Bytes& leaves) {
        front.push(message, leaves);
        const std::vector<Call> calls = take_calls(front, customer);
        EXPECT_EQ(calls.size(), 1u) << message;
        EXPECT_EQ(calls.at(0).name, "On" + message);
        return calls.at(0);
    }

    MarketFront front;
    Customer customer;
};

TEST_F(Front, EveryKindIsSubscribedAndUnsubscribed) {
    for (const MarketKind& kind : level1_kinds()) {
        for (const bool on : {true, false}) {
            const std::string verb = (on ? "Sub" : "UnSub") + kind.name;
            SCOPED_TRACE(verb);
            front.set_error("Req" + verb, {kind.base, "no right"});
            customer.forget();
            ASSERT_EQ(on ? customer.subscribe(kind.name, '2') : customer.unsubscribe(kind.name, '2'), 0);
            ASSERT_TRUE(customer.wait(""));

            const Bytes record = kind.by_market ? "2" : "2600000" + zeros(25);
            const Bytes sent = kind.by_market ? leaf(0x100b, record + '\0') : leaf(0x100a, record);
            EXPECT_EQ(front.requests().back().body, root(kind.base + (on ? 0 : 2), sent));
            EXPECT_FALSE(front.requests().back().scrambled);
            const Call answer = customer.last();
            EXPECT_EQ(answer.name, "OnRsp" + verb);
            EXPECT_EQ(answer.record, record);
            EXPECT_EQ(answer.error_id, kind.base);
            EXPECT_EQ(answer.error_text, "no right");
        }
    }
}

TEST_F(Front, EveryKindsReturnArrivesWithItsTextsTerminated) {
    for (const MarketKind& kind : level1_kinds()) {
        const Record record = dirty(kind.record);
        const Bytes expected = kind.record == "MarketData" ? cleaned(record) : terminated(record);
        EXPECT_EQ(push("Rtn" + kind.name, record.leaf()).record, expected) << kind.name;
    }
}

TEST_F(Front, CodesTravel102ToAPackage) {
    const std::pair<std::size_t, std::vector<std::size_t>> cases[] = {
        {0, {0}}, {1, {1}}, {102, {102}}, {103, {102, 1}}, {250, {102, 102, 46}}};
    Codes all;
    std::vector<std::size_t> expected;
    for (const auto& [count, packages] : cases) {
        ASSERT_EQ(customer.subscribe("MarketData", '1', numbered(count)), 0);
        std::ranges::copy(numbered(count, "1:"), std::back_inserter(all));
        std::ranges::copy(packages, std::back_inserter(expected));
    }
    ASSERT_TRUE(customer.wait("OnRspSubMarketData", all.size()));
    std::vector<std::size_t> sizes;
    for (const Package& package : front.requests("ReqSubMarketData")) sizes.push_back(package.leaves().size());
    EXPECT_EQ(sizes, expected);
    EXPECT_EQ(front.codes("ReqSubMarketData"), all);
}

TEST_F(Front, OddListsAreSentAsFarAsTheyMakeSense) {
    std::string longer(31, '7');
    std::string empty;
    char* codes[] = {longer.data(), nullptr, empty.data()};
    EXPECT_EQ(customer->SubscribeIOPV(nullptr, 1, '\0'), -1);
    EXPECT_EQ(customer->SubscribeIOPV(nullptr, 0, '1'), 0);
    EXPECT_EQ(customer->SubscribeIOPV(codes, -5, '1'), 0);
    EXPECT_EQ(customer->SubscribeIOPV(codes, 3, '\0'), 0);
    ASSERT_TRUE(customer.wait("OnRspSubIOPV", 3));

    const std::vector<Package> sent = front.requests("ReqSubIOPV");
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[0].body, root(0x6014));
    EXPECT_EQ(sent[1].body, root(0x6014));
    const Bytes nothing = leaf(0x100a, zeros(32));
    EXPECT_EQ(sent[2].body, root(0x6014, leaf(0x100a, '\0' + longer.substr(1) + '\0') + nothing + nothing));
}

TEST_F(Front, EveryInquiryBringsItsRowsAndThenAnEnd) {
    for (const Inquiry& inquiry : INQUIRIES) {
        SCOPED_TRACE(inquiry.name);
        const std::string request = "Req" + inquiry.name;
        const Record rows[] = {dirty(inquiry.row, 1), dirty(inquiry.row, 2)};
        front.set_rows(request, {rows[0].bytes(), rows[1].bytes()});
        const Record asked = dirty("InquiryMarketData").set("RequestID", 7);
        auto structure = structure_of<CKELOVazuInquiryMarketDataField>(asked);
        EXPECT_EQ(call_slot(customer.api(), inquiry.slot, nullptr, 6), -1);
        ASSERT_EQ(call_slot(customer.api(), inquiry.slot, &structure, 7), 0);
        ASSERT_TRUE(front.wait_requests(request));
        EXPECT_EQ(front.requests().back().body, root(market_data().message(request).id, leaf(0x1016, cleaned(asked))));

        const std::vector<Call> calls = take_calls(front, customer);
        ASSERT_EQ(calls.size(), 3u);
        for (std::size_t i = 0; i < 3; ++i) {
            EXPECT_EQ(calls[i].name, "OnRsp" + inquiry.name);
            EXPECT_EQ(calls[i].record, i < 2 ? cleaned(rows[i]) : "");
            EXPECT_EQ(calls[i].request_id, 7);
            EXPECT_EQ(calls[i].is_last, i == 2);
        }

        const Record end = dirty("QryRspInfo").set({{"EndFlag", '3'}, {"ErrorID", 6}});
        const Call refusal = push("Rsp" + inquiry.name, end.leaf() + rows[0].leaf());
        EXPECT_TRUE(refusal.record.empty() && refusal.is_last);
        EXPECT_EQ(refusal.error_id, 6);
        EXPECT_EQ(refusal.error_text, end.text("ErrorMsg").substr(0, 80));
    }
}

TEST_F(Front, TheLoginIsCompletedOnlyWhereItIsEmpty) {
    const Record filled_in = market_record("ReqUserLogin", {{"RequestID", 1},
                                                            {"LogInAccount", "reader"},
                                                            {"AuthMode", '0'},
                                                            {"Lang", '0'},
                                                            {"InterfaceProductInfo", Customer::Api::GetApiVersion()},
                                                            {"InnerIPAddress", "127.0.0.1"},
                                                            {"MacAddress", "00-00-00-00-00-00"}});
    EXPECT_EQ(front.requests().at(0).body, root(0x1002, filled_in.leaf()));

    Record given = dirty("ReqUserLogin").set("RequestID", 2);
    auto login = structure_of<CKELOVazuReqUserLoginField>(given);
    login.Password[3] = '\0';
    given.set({{"Password", login.Password}, {"InterfaceProductInfo", Customer::Api::GetApiVersion()}});
    ASSERT_EQ(customer->ReqUserLogin(&login, 2), 0);
    ASSERT_TRUE(customer.wait("OnRspUserLogin"));
    EXPECT_EQ(front.requests().back().body, root(0x1002, leaf(0x1002, cleaned(given))));
}

TEST_F(Front, LogoutAndConnectionInformationTravelAndLeaveTheLoginAlone) {
    const Record given = dirty("UserLogout").set("RequestID", 3);
    auto logout = structure_of<CKELOVazuUserLogoutField>(given);
    EXPECT_EQ(customer->ReqUserLogin(nullptr, 1), -1);
    EXPECT_EQ(customer->ReqUserLogout(nullptr, 2), -1);
    ASSERT_EQ(customer->ReqUserLogout(&logout, 3), 0);
    ASSERT_EQ(customer->ReqGetConnectionInfo(4), 0);
    ASSERT_TRUE(customer.wait("OnRspGetConnectionInfo"));

    EXPECT_EQ(front.requests().at(1).body, root(0x1004, leaf(0x1004, cleaned(given))));
    const int port = customer.last().as<CKELOVazuConnectionInfoField>().InnerPort;
    EXPECT_GT(port, 0);
    EXPECT_NE(port, front.port());
    const Record ours = market_record(
        "ConnectionInfo",
        {{"RequestID", 4}, {"InnerIPAddress", "127.0.0.1"}, {"InnerPort", port}, {"MacAddress", "00-00-00-00-00-00"}});
    EXPECT_EQ(front.requests().at(2).body, root(0x1000, ours.leaf()));
    EXPECT_EQ(customer.subscribe("MarketData"), 0);
}

TEST_F(Front, AnAnswerGivesItsRequestIdApart) {
    for (const View message : {"RspGetConnectionInfo", "RspUserLogin", "RspUserLogout"}) {
        const Record record = dirty(market_data().message(message).record);
        const Record info = dirty("RspInfo");
        const Call call = push(message, leaf(1, record.bytes()) + leaf(2, info.bytes()) + leaf(3, "more"));
        EXPECT_EQ(call.record, cleaned(record).substr(REQUEST_ID_SIZE)) << message;
        EXPECT_EQ(call.request_id, record.get("RequestID"));
        EXPECT_EQ(call.error_id, info.get("ErrorID"));
        EXPECT_EQ(call.error_text, info.text("ErrorMsg").substr(0, 80));
    }
}

// Leaves of odd lengths also push all that follows out of its alignment.
TEST_F(Front, AShortLeafIsFilledWithZerosAndALongOneCut) {
    const Bytes head = market_record("QryRspInfo", {{"EndFlag", '0'}}).leaf();
    const struct {
        View message;
        Bytes before, behind;
        bool is_copied;
        std::size_t skipped = 0;
    } patterns[] = {{"RspUserLogin", "", info_leaf(), true, REQUEST_ID_SIZE},
                    {"RspSubMarketData", "", info_leaf(), true},
                    {"RspInquiryPHMarketDataMirror", head, "", true},
                    {"RtnMarketData", "", "", true},
                    {"RtnIOPV", "", "", false}};
    for (const auto& [message, before, behind, is_copied, skipped] : patterns) {
        const Record full = dirty(market_data().message(message).record);
        const Layout& layout = full.layout();
        for (std::size_t size = 0; size < layout.size + 10; ++size) {
            front.push(message, before + leaf(layout.id, (full.bytes() + "0123456789").substr(0, size)) + behind);
        }
        const std::vector<Call> calls = take_calls(front, customer);
        ASSERT_EQ(calls.size(), layout.size + 10) << message;
        for (std::size_t size = 0; size < calls.size(); ++size) {
            const Record sent(layout, full.bytes().substr(0, size));
            ASSERT_EQ(calls[size].record, (is_copied ? cleaned(sent) : terminated(sent)).substr(skipped))
                << message << " of " << size;
        }
    }
    const Call call = push("RspSubIOPV", leaf(0x100a, "") + leaf(0x1000, bytes_of(9) + "ab") + leaf(1, "cd"));
    EXPECT_EQ(call.error_id, 9);
    EXPECT_EQ(call.error_text, "ab");
}

TEST_F(Front, WhatLacksALeafOrIsNotAFrontsToSendIsDropped) {
    const Bytes security = market_record("SpecificSecurity").leaf();
    const std::pair<View, Bytes> packages[] = {
        {"RspUserLogin", market_record("RspUserLogin").leaf()},
        {"RspSubMarketData", security},
        {"RspUnSubImcParams", ""},
        {"RspInquiryMarketDataMirror", ""},
        {"RspInquiryMarketDataMirror", market_record("QryRspInfo", {{"EndFlag", '1'}}).leaf()},
        {"RtnIOPV", ""},
        {"RtnIOPV", market_record("PHMarketData").leaf() + market_record("IOPV").leaf()},
        {"ReqSubMarketData", security + info_leaf()},
        {"RspSubRapidMarketData", security + info_leaf(5)},
        {"RtnRapidMarketData", market_record("RapidMarketData").leaf()},
    };
    for (const auto& [message, leaves] : packages) {
        front.push(message, leaves);
        EXPECT_TRUE(take_calls(front, customer).empty()) << message;
    }
}

TEST(Gates, AllButThreeRequestsWaitForALoginThatSucceeds) {
    MarketFront front;
    front.set_error("ReqUserLogin", {3, "who?"});
    Customer customer;
    const auto expect_refusals = [&] {
        for (const MarketKind& kind : market_kinds()) {
            EXPECT_EQ(customer.subscribe(kind.name), -1) << kind.name;
            EXPECT_EQ(customer.unsubscribe(kind.name), -1) << kind.name;
        }
        CKELOVazuInquiryMarketDataField structure{};
        for (const Inquiry& inquiry : INQUIRIES) EXPECT_EQ(call_slot(customer.api(), inquiry.slot, &structure, 1), -1);
    };
    expect_refusals();
    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnRspUserLogin"));
    EXPECT_EQ(customer.last().error_id, 3);
    expect_refusals();
    EXPECT_EQ(customer.send_logout(), 0);
    EXPECT_EQ(customer->ReqGetConnectionInfo(1), 0);

    // From the login's very callback, and also after a second login that fails.
    customer.on_call([&](const Call& call) {
        if (call.name == "OnRspUserLogin") customer.subscribe("MarketData");
    });
    for (const int error_id : {0, 3}) {
        front.set_error("ReqUserLogin", {error_id});
        customer.forget();
        ASSERT_EQ(customer.send_login(), 0);
        ASSERT_TRUE(customer.wait("OnRspSubMarketData"));
    }
    EXPECT_EQ(front.requests().size(), 7u);
}

// No callback tells of the first refusal, so this one watches the session.
TEST(Gates, ARequestAfterARefusedConnectCarriesNoAddress) {
    MarketFront front;
    front.tcp().door(Server::Door::REFUSE);
    KeloBase::Clock::advance(0);
    KeloBase::ChannelReactor reactor(nullptr, 0);
    KeloBase::Handler nobody;
    MdApiSession session(&reactor, {LOOPBACK, front.port()}, {&reactor, &nobody, 10000});
    reactor.create();
    session.start();
    ASSERT_TRUE(eventually([&] {
        bool refused = false;
        reactor.call([&] { refused = !session.get_channel()->is_valid(); });
        return refused;
    }));
    session.request_connection_info(1);
    front.tcp().door(Server::Door::OPEN);
    ASSERT_TRUE(reconnecting(front, [&] { return !front.requests().empty(); }));
    EXPECT_EQ(front.requests().at(0).body, root(0x1000, market_record("ConnectionInfo", {{"RequestID", 1}}).leaf()));
}

}  // namespace
