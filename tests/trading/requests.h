#pragma once

#include "surface.h"
#include "trading/scene.h"

/// One that needs the login.
struct Request {
    std::size_t slot;
    front::View name, callback;
    std::size_t size;

    const front::Layout& layout() const { return library::dialect().layout(library::dialect().message(name).record); }
    int send(Customer& customer, int request_id) const {
        return request(customer, slot, front::zeros(size), request_id);
    }
};

#define REQUEST(slot, Name, Record) {slot, "Req" #Name, "OnRsp" #Name, sizeof(FIELD(Record))},
inline constexpr Request REQUESTS[] = {EACH_REQUEST(REQUEST)};
#undef REQUEST

/// A customer who stays logged in, whatever is sent.
class Requests : public testing::Test {
protected:
    void SetUp() override {
        front.set_error("ReqUserLogout", {1, "stay"});
        ASSERT_TRUE(customer.log_in(front));
    }

    void set_limits(front::Values limits) {
        front.push("NtfCommFluxChanged", limits);
        ASSERT_TRUE(settle(front, customer));
    }

    Numbers send_orders(int count) {
        Numbers results;
        while (count-- > 0) results.push_back(customer.send_order(1));
        return results;
    }

    Front front;
    Customer customer;
};
