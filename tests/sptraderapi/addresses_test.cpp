// What only this library makes of addresses: empty texts, an '@', and the identity that no customer can set.

#include "../../sptraderapi/ckelovazusptraderapiimpl.h"
#include "front/nameserver.h"
#include "trading/scene.h"

namespace {

using namespace front;

TEST(Fronts, ATextWithoutAnAddressRegistersOneThatTakesItsTurn) {
    for (const char* nothing : {"", ",,"}) {
        Customer customer;
        customer.start(nothing);
        EXPECT_EQ(customer.send_login(), 0) << nothing;
    }

    Front front;
    Customer customer;
    customer->RegisterFront(std::string().data());
    customer.start(front.address());
    EXPECT_TRUE(customer.wait_hurried("OnRspUserLogin"));
}

TEST(Fronts, AnAtSignSeparatesNothing) {
    Front behind_it, next;
    Customer customer;
    customer.start("tcp://nonsense:1@" + behind_it.address() + ',' + next.address());
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));
    EXPECT_EQ(behind_it.tcp().accepted(), 0);
}

TEST(NameServers, NameTheFrontForAnEmptyIdentity) {
    Front front;
    NameServer names(front.address());
    Customer customer;
    customer->RegisterNameServer(names.address().data());
    customer->Init();
    ASSERT_TRUE(customer.wait_hurried("OnRspUserLogin"));

    const Bytes version = bytes_of(std::int16_t{2});
    EXPECT_EQ(names.tcp().data().at(0).body, root(0x0111, leaf(0x0114, version + zeros(122))));
    EXPECT_TRUE(names.tcp().wait_closed());
}

TEST(NameServers, GetAnIdentityThatTheImplementationWasTold) {
    NameServer names;
    Customer customer;
    KELOSPAPI::CKELOVazuSPNezoUserInfoField identity{};
    std::strcpy(identity.NezoNodeID, "42");
    auto* implementation = static_cast<KELOSPAPI::CKELOVazuSPTraderApiImpl*>(customer.api());
    implementation->RegisterNezoUserInfo(&identity);
    implementation->RegisterNezoUserInfo(nullptr);
    customer->RegisterNameServer(names.address().data());
    customer->Init();
    ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }));
    EXPECT_EQ(get_text(names.tcp().data().at(0).leaf(), 15, 11), "42");
}

TEST(NameServers, AnAnswerWithoutAnAddressMakesTheSessions) {
    NameServer names;
    Customer customer;
    customer->RegisterNameServer(names.address().data());
    customer->Init();
    ASSERT_TRUE(hurry([&] { return names.tcp().data_count() > 0; }));
    EXPECT_EQ(customer.send_login(), -1);
    names.answer("");
    EXPECT_TRUE(eventually([&] { return customer.send_login() == 0; }));
}

}  // namespace
