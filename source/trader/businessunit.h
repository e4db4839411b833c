#pragma once

#include <cstddef>
#include <cstring>

#include "trader/traderprofile.h"

namespace KeloBase {

/// Where the profile says so, puts the investor in the business unit's place, in the wire image of a request or filter.
template <class Record>
void set_business_unit([[maybe_unused]] char* image, [[maybe_unused]] const TraderProfile& profile) {
    if constexpr (requires(Record record) {
                      record.BusinessUnitID;
                      record.InvestorID;
                  }) {
        if (!profile.business_unit_from_investor) return;
        static_assert(sizeof(Record::InvestorID) <= sizeof(Record::BusinessUnitID));
        char* unit = image + offsetof(Record, BusinessUnitID);
        std::memset(unit, 0, sizeof(Record::BusinessUnitID));
        std::memcpy(unit, image + offsetof(Record, InvestorID), sizeof(Record::InvestorID));
    }
}

}  // namespace KeloBase
