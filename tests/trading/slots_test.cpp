// Programs that are already compiled call by slot number, and are called by it.

#include <bit>

#include "traderapi/surface.h"
#include "trading/scene.h"

namespace {

using namespace KELOSTOCKAPI;
using Api = Customer::Api;

/// A pointer to a virtual method holds its offset in the table, plus one.
template <class Method>
std::size_t slot_of(Method method) {
    return (std::bit_cast<std::array<std::size_t, 2>>(method)[0] - 1) / sizeof(void*);
}

TEST(Slots, TheMethodsStandInTheirOrder) {
#define REQUEST(slot, Name, Record) slot_of(&Api::Req##Name),
#define QUERY(Name) slot_of(&Api::ReqQry##Name),
    const std::size_t slots[] = {slot_of(&Api::Release),
                                 slot_of(&Api::Init),
                                 slot_of(&Api::Join),
                                 slot_of(&Api::RegisterFront),
                                 slot_of(&Api::RegisterNameServer),
                                 slot_of(&Api::RegisterNezoUserInfo),
                                 slot_of(&Api::RegisterSpi),
                                 slot_of(&Api::SubscribePrivateTopic),
                                 slot_of(&Api::SubscribePublicTopic),
                                 slot_of(&Api::ReqGetConnectionInfo),
                                 slot_of(&Api::ReqUserLogin),
                                 EACH_REQUEST(REQUEST) EACH_QUERY(QUERY)};
#undef QUERY
    EXPECT_EQ(Numbers(std::begin(slots), std::end(slots)), from_to(0, 82));
    static_assert(sizeof(Api) == sizeof(void*) && !std::has_virtual_destructor_v<Api>);
}

TEST(Slots, EachOfTheCallbackClassLeadsToItsCallback) {
#define CALLBACK(slot, Name, Record) "On" #Name,
#define QUERY(Name) "OnRspQry" #Name,
    const Names names = {"OnFrontConnected", "OnFrontDisconnected", "OnRspError",
                         EACH_CALLBACK(CALLBACK, CALLBACK) EACH_QUERY(QUERY)};
    ASSERT_EQ(names.size(), 96u);

    Customer customer({.logs_in = false});
    alignas(8) char record[2048] = {};
    CKELOVazuRspInfoField info{};
    call_slot<void>(customer.spi(), 0);
    call_slot<void>(customer.spi(), 1, -4);
    call_slot<void>(customer.spi(), 2, &info, 0, true);
    for (std::size_t slot = 3; slot < names.size(); ++slot)
        call_slot<void>(customer.spi(), slot, record, &info, 0, true);
    EXPECT_EQ(customer.names(), names);
}

}  // namespace
