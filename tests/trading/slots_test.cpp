// Programs that are already compiled call by slot number, and are called by it.

#include "surface.h"
#include "trading/scene.h"

namespace {

using namespace library;

TEST(Slots, TheMethodsStandInTheirOrder) {
#define METHOD(Name) slot_of(&Api::Name),
#define REQUEST(slot, Name, Record) slot_of(&Api::Req##Name),
#define QUERY(Name) slot_of(&Api::ReqQry##Name),
    const std::size_t slots[] = {EACH_FIRST_METHOD(METHOD) EACH_REQUEST(REQUEST) EACH_QUERY(QUERY)};
#undef QUERY
    EXPECT_EQ(Numbers(std::begin(slots), std::end(slots)), from_to(0, METHOD_SLOTS - 1));
    static_assert(sizeof(Api) == sizeof(void*) && !std::has_virtual_destructor_v<Api>);
}

TEST(Slots, EachOfTheCallbackClassLeadsToItsCallback) {
#define CALLBACK(slot, Name, Record) "On" #Name,
#define QUERY(Name) "OnRspQry" #Name,
    const Names names = {"OnFrontConnected", "OnFrontDisconnected", "OnRspError",
                         EACH_CALLBACK(CALLBACK, CALLBACK) EACH_QUERY(QUERY)};
    ASSERT_EQ(names.size(), CALLBACK_SLOTS);

    Customer customer({.logs_in = false});
    alignas(8) char record[2048] = {};
    FIELD(RspInfo) info{};
    call_slot<void>(customer.spi(), 0);
    call_slot<void>(customer.spi(), 1, -4);
    call_slot<void>(customer.spi(), 2, &info, 0, true);
    for (std::size_t slot = 3; slot < names.size(); ++slot)
        call_slot<void>(customer.spi(), slot, record, &info, 0, true);
    EXPECT_EQ(customer.names(), names);
}

}  // namespace
