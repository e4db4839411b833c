// What only this library makes of addresses: empty texts, the ext front behind an '@', and the identity.

#include "front/nameserver.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;

TEST(Fronts, ATextWithoutAnAddressRegistersNone) {
    Customer customer;
    customer->RegisterNezoUserInfo(nullptr);
    for (const char* nothing : {"", ",,", "@", ",@,"}) {
        customer.start(nothing);
        EXPECT_EQ(customer.send_login(), -1) << nothing;
    }
    EXPECT_EQ(customer->Join(), 0);

    TradingFront front;
    EXPECT_TRUE(customer.log_in(front)) << "an Init that did nothing does not count";
}

TEST(NameServers, NameTheFrontsForAnIdentity) {
    TradingFront front, ext;
    NameServer names(front.address() + '@' + ext.address());
    const Shape shape("h 13 11 16 16 65");
    Bytes identity = shape.dirty_records()[0];
    put_text(identity, 15, 11, "42");  // NezoNodeID

    Customer customer({.ext_route = true});
    auto given = get<CKELOVazuNezoUserInfoField>(identity);
    customer->RegisterNezoUserInfo(&given);
    given = {};
    customer->RegisterNameServer(names.address().data());
    customer->Init();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));

    put<std::int16_t>(identity, 0, 2);  // NezoVer is the library's
    EXPECT_EQ(names.tcp().data().at(0).body, root(0x0111, leaf(0x116e, shape.cleaned(identity))));
    EXPECT_TRUE(names.tcp().wait_closed());
    ASSERT_TRUE(ext.wait_requests("ReqUserLogin"));
    EXPECT_EQ(get<int>(ext.requests("ReqUserLogin")[0].leaf(), 736), 42) << "NodeRef";
    EXPECT_EQ(get<int>(front.requests("ReqUserLogin")[0].leaf(), 736), 0);
}

TEST(NameServers, AnAnswerWithoutAnAddressMakesNoSession) {
    NameServer names("");
    Customer customer;
    customer->RegisterNameServer(names.address().data());
    customer->Init();
    ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }) && names.tcp().wait_closed());
    EXPECT_EQ(customer.send_login(), -1);
}

}  // namespace
