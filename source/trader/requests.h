#pragma once

// The bodies of a trader library's request methods. Without a session or without a structure they refuse.

#include <cstdint>
#include <string_view>

#include "client/requestid.h"
#include "client/terminal.h"
#include "trader/businessunit.h"
#include "trader/qryapisession.h"
#include "trader/userapisession.h"

namespace KeloBase::requests {

template <class Record>
char* append_request(VazuNode* root, const Record& record, int request_id) {
    char* image = append_record(root, RecordTraits<Record>::id, record);
    set_request_id<Record>(image, request_id);
    return image;
}

template <class Record>
int send(UserApiSession* session, std::uint16_t transaction_id, const RequestRule& rule, const Record* record,
         int request_id) {
    if (!session || !record) return REQUEST_NOT_READY;
    return session->request(transaction_id, rule, [&](VazuNode* root) {
        set_business_unit<Record>(append_request(root, *record, request_id), session->get_profile());
    });
}

template <class Filter>
int query(QryApiSession* session, const Filter* filter, int request_id) {
    return session && filter ? session->request(*filter, request_id) : REQUEST_NOT_READY;
}

template <class Record>
int get_connection_info(UserApiSession* session, std::uint16_t transaction_id, const RequestRule& rule,
                        int request_id) {
    if (!session) return REQUEST_NOT_READY;
    return session->introduce(transaction_id, rule, write_connection_info<Record>, request_id);
}

/// An `Introduction` that writes a copy of `login`. The member `Product` gets the constant text `product`, and in its
/// terminator's place the flag `accepts_udp`. `complete(record, terminal)` sets what only this library's record has.
template <auto Product, class Login, class Complete>
auto login_writer(const Login& login, std::string_view product, bool accepts_udp, Complete complete) {
    return [=, given = Wiped<Login>{login}](VazuNode* root, const Terminal& terminal, int request_id) {
        Wiped<Login> copy = given;
        Login& record = copy.record;
        fill_in_login(record, terminal);
        set_text(record.*Product, product);
        complete(record, terminal);

        char* image = append_request(root, record, request_id);
        image[std::end(record.*Product) - 1 - reinterpret_cast<char*>(&record)] = accepts_udp;
    };
}

}  // namespace KeloBase::requests
