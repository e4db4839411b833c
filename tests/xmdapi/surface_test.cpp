// What programs that are already compiled rely on: they call by slot number, and are called by it.

#include "xmdapi/surface.h"

#include <type_traits>

#include "support/slots.h"
#include "utils/errorquery.h"
#include "xmdapi/customer.h"

namespace {

using Api = Customer::Api;
using Spi = Customer::Spi;

TEST(Surface, TheMethodsStandInTheirOrder) {
    std::size_t known = 0;
    EXPECT_SLOT(Api::Release, 0)
    EXPECT_SLOT(Api::Init, 1)
    EXPECT_SLOT(Api::Join, 2)
    EXPECT_SLOT(Api::RegisterFront, 3)
    EXPECT_SLOT(Api::RegisterNameServer, 4)
    EXPECT_SLOT(Api::RegisterNezoUserInfo, 5)
    EXPECT_SLOT(Api::RegisterMulticast, 6)
    EXPECT_SLOT(Api::RegisterDeriveServer, 7)
    EXPECT_SLOT(Api::RegisterDeriveMulticast, 8)
    EXPECT_SLOT(Api::RegisterSpi, 9)
    EXPECT_SLOT(Api::ReqGetConnectionInfo, 10)
    EXPECT_SLOT(Api::ReqUserLogin, 11)
    EXPECT_SLOT(Api::ReqUserLogout, 12)
#define KIND(Name, By, slot, ...) EXPECT_SLOT(Api::Subscribe##Name, slot) EXPECT_SLOT(Api::UnSubscribe##Name, slot + 1)
#define INQUIRY(Name, Row, slot, ...) EXPECT_SLOT(Api::ReqInquiry##Name##Mirror, slot)
    EACH_KIND(KIND)
    EACH_INQUIRY(INQUIRY)
#undef KIND
#undef INQUIRY
    EXPECT_EQ(slot_count<Api>(), known) << "surface.h needs a line for the method in slot " << known;
    static_assert(sizeof(Api) == sizeof(void*) && !std::has_virtual_destructor_v<Api> && !std::is_destructible_v<Api>);
    EXPECT_STREQ(Api::GetApiVersion(), "1.0.9_20250825.17:00:00");
}

TEST(Surface, TheCallbacksStandInTheirOrder) {
    std::size_t known = 0;
    EXPECT_SLOT(Spi::OnFrontConnected, 0)
    EXPECT_SLOT(Spi::OnFrontDisconnected, 1)
    EXPECT_SLOT(Spi::OnRspGetConnectionInfo, 2)
    EXPECT_SLOT(Spi::OnRspUserLogin, 3)
    EXPECT_SLOT(Spi::OnRspUserLogout, 4)
#define KIND(Name, By, request, answer, data)      \
    EXPECT_SLOT(Spi::OnRspSub##Name, answer)       \
    EXPECT_SLOT(Spi::OnRspUnSub##Name, answer + 1) \
    EXPECT_SLOT(Spi::OnRtn##Name, data)            \
    front::market_data().message("Rtn" #Name); /* throws where the front lacks it */
#define INQUIRY(Name, Row, request, answer) EXPECT_SLOT(Spi::OnRspInquiry##Name##Mirror, answer)
    EACH_KIND(KIND)
    EACH_INQUIRY(INQUIRY)
    EXPECT_EQ(slot_count<Spi>() - DESTRUCTOR_SLOTS, known)
        << "surface.h needs a line for the callback in slot " << known;
    static_assert(std::has_virtual_destructor_v<Spi> && !std::is_abstract_v<Spi>);
}

TEST(Surface, TheErrorTextsAreTheLibrarysOwnAndInGbk) {
    EXPECT_EQ(library_error_texts().size(), 218u);
    EXPECT_EQ(ErrorQuery::get_instance()->get_error_msg(0, '0'), SUCCESS);
    EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(479, '0'),
                 "ZEQ:\xB3\xAC\xB9\xFD\xD7\xEE\xB4\xF3\xD4\xDA\xCD\xBE\xB2\xE9\xD1\xAF\xB1\xA8\xCE\xC4\xCA\xFD");
    EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(480, '0'), "Unknown Error");
}

}  // namespace
