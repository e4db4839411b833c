#pragma once

#include <cstddef>
#include <cstring>

namespace KeloBase {

/// The member of a request or an answer that carries the customer's request id; the dictionaries name it differently.
template <class Record>
consteval std::size_t request_id_offset() {
    if constexpr (requires { &Record::UserRequestID; }) {
        return offsetof(Record, UserRequestID);
    } else {
        return offsetof(Record, RequestID);
    }
}

template <class Record>
int get_request_id(const Record& record) {
    int id;
    std::memcpy(&id, reinterpret_cast<const char*>(&record) + request_id_offset<Record>(), sizeof id);
    return id;
}

/// In the wire image of a `Record`, which need not be aligned.
template <class Record>
void set_request_id(char* image, int id) {
    std::memcpy(image + request_id_offset<Record>(), &id, sizeof id);
}

}  // namespace KeloBase
