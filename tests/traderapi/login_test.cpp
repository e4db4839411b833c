#include "surface.h"
#include "trading/scene.h"
#include "trading/shapes.h"

namespace {

using namespace KELOSTOCKAPI;
using namespace front;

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
            put(expected, 0, 77);                              // UserRequestID
            put_text(expected, 90, 33, library::VERSION);      // InterfaceProductInfo
            put(expected, 122, mode == '1');                   // its last byte
            put(expected, 736, 0);                             // NodeRef
            put_text(expected, 740, 16, "127.0.0.1");          // GwInnerIPAddress
            put_text(expected, 772, 21, "00-00-00-00-00-00");  // GwMacAddress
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

}  // namespace
