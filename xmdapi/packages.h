#pragma once

// What the sessions return, and the packages that more than one of them writes.

#include <cstddef>
#include <cstdint>

#include "client/clientsession.h"
#include "client/copybyname.h"
#include "records/market-data/traits.h"
#include "securitykey.h"
#include "utils/errorquery.h"

namespace KELOLEV1API {

enum Result : int {
    REQUEST_TAKEN = 0,
    REQUEST_REFUSED = -1,
    NO_DERIVE_SERVER = -2,
    NO_DERIVE_GROUP = -3,
    NULL_CODE = -3,
};

/// The record of a request whose structure lacks the request id.
template <class Record, class Structure>
Record to_record(const Structure& structure, int request_id) {
    Record record{};
    KeloBase::patch_by_name<Structure>(record, reinterpret_cast<const char*>(&structure));
    record.UserRequestID = request_id;
    return record;
}

template <class Record>
void append_record(KeloBase::VazuNode* root, const Record& record) {
    KeloBase::append_record(root, KeloBase::RecordTraits<Record>::id, record);
}

/// A package of these records.
template <class... Records>
void write_package(KeloBase::VazuFlowWriter& writer, std::uint16_t transaction_id, const Records&... records) {
    [[maybe_unused]] KeloBase::VazuNode* root = writer.alloc_node(transaction_id);
    (append_record(root, records), ...);
    writer.commit_node();
}

inline void reserve_codes(KeloBase::VazuFlowWriter& writer, std::size_t count, std::size_t most) {
    writer.reserve((count + most - 1) / most);
}

/// A leaf for each of the `SecurityKey`s, at most `most` in a package. No key, no package; no memory, none.
void write_codes(KeloBase::VazuFlowWriter& writer, std::uint16_t transaction_id, const auto& keys, std::size_t most) {
    reserve_codes(writer, keys.size(), most);
    for (auto key = keys.begin(); key != keys.end();) {
        KeloBase::VazuNode* root = writer.alloc_node(transaction_id);
        for (std::size_t left = most; left > 0 && key != keys.end(); --left) append_record(root, key++->record());
        writer.commit_node();
    }
}

/// The answer that a server would give to a request that it accepts.
template <class Record>
void write_success(KeloBase::VazuFlowWriter& writer, std::uint16_t transaction_id, const Record& record) {
    CKELOVazuRspInfoField info{};
    KeloBase::set_text(info.ErrorMsg, ErrorQuery::get_instance()->get_error_msg(0, '0'));
    write_package(writer, transaction_id, record, info);
}

}  // namespace KELOLEV1API
