#include "network/socket/interfaces.h"
#include "surface.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace front;

TEST(Login, TheLibraryCompletesItsRecord) {
    const Shape shape = shape_of("ReqUserLogin");
    const Bytes empty = zeros(shape.size());
    const Bytes full = shape.dirty_records()[0];
    const Bytes version(library::VERSION, std::strcspn(library::VERSION, "_"));
    for (const char mode : {'0', '1', '2'}) {
        Front front;
        Customer customer({.mode = mode, .logs_in = false});
        customer.start(front.address());
        ASSERT_TRUE(customer.wait("OnFrontConnected"));
        for (const Bytes& given : {empty, full}) {
            Bytes expected = shape.cleaned(given);
            put_text(expected, 74, 11, "zv" + version);        // ProtocolInfo
            put(expected, 84, mode == '1');                    // its last byte
            put(expected, 164, 77);                            // RequestID
            put_text(expected, 424, 21, "00-00-00-00-00-00");  // GWMacAddress
            put_text(expected, 445, 16, "127.0.0.1");          // GWInnerIPAddress
            if (given == empty) {
                put_text(expected, 85, 21, "00-00-00-00-00-00");  // MacAddress
                put_text(expected, 147, 16, "127.0.0.1");         // InnerIPAddress
                put(expected, 163, '0');                          // Lang
                put(expected, 521, '0');                          // AuthMode
            }
            customer.forget();
            ASSERT_EQ(request(customer, LOGIN_SLOT, given, 77), 0);
            ASSERT_TRUE(customer.wait("OnRspUserLogin"));
            EXPECT_EQ(front.requests().back().body, root(0x3100, leaf(0x0107, expected))) << "mode " << mode;
            EXPECT_EQ(customer.last().request_id, 77);
        }
    }
}

TEST(Login, AndConnectionInfoTellOfTheInterfacesThatTheyPass) {
    const KeloBase::Interface last = KeloBase::list_interfaces().back();
    if (last.address.empty() || last.address == "127.0.0.1") GTEST_SKIP() << "the search begins with the loopback";
    Front front;
    Customer customer({.logs_in = false});
    customer.start(front.address());
    ASSERT_TRUE(customer.wait("OnFrontConnected"));
    for (const bool login : {true, false}) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(login ? customer.send_login() : customer->ReqGetConnectionInfo(1), 0);
        EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with(last.name + ": "));
    }
}

}  // namespace
