// Programs that are already compiled call by slot number, and are called by it.

#include "trading/requests.h"

namespace {

using namespace library;

TEST(Slots, EachMethodHasItsOwn) {
    std::size_t known = 0;
#define METHOD(slot, Name) EXPECT_SLOT(Api::Name, slot)
#define REQUEST(slot, Name, Record) EXPECT_SLOT(Api::Req##Name, slot)
#define QUERY(slot, callback, Name) EXPECT_SLOT(Api::ReqQry##Name, slot)
    EACH_FIRST_METHOD(METHOD)
    EACH_REQUEST(REQUEST)
    EACH_QUERY(QUERY)
#undef QUERY
    EXPECT_EQ(slot_count<Api>(), known) << "surface.h needs a line for the method in slot " << known;
    static_assert(sizeof(Api) == sizeof(void*) && !std::has_virtual_destructor_v<Api>);
}

TEST(Slots, EachCallbackHasItsOwn) {
    std::size_t known = 0;
    std::size_t returns = 0;
#define CALLBACK(slot, Name, Record) \
    EXPECT_SLOT(Spi::On##Name, slot) \
    returns += !front::View(#Name).starts_with("Rsp");
#define QUERY(method, slot, Name) EXPECT_SLOT(Spi::OnRspQry##Name, slot)
    EXPECT_SLOT(Spi::OnFrontConnected, 0)
    EXPECT_SLOT(Spi::OnFrontDisconnected, 1)
    EXPECT_SLOT(Spi::OnRspError, 2)
    EACH_CALLBACK(CALLBACK, CALLBACK)
    EACH_QUERY(QUERY)
    EXPECT_EQ(slot_count<Spi>() - DESTRUCTOR_SLOTS, known)
        << "surface.h needs a line for the callback in slot " << known;
    EXPECT_EQ(returns, RETURNS) << "a new return crashes older programs: raise VERSION's first number, then RETURNS";
}

}  // namespace
