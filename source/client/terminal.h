#pragma once

#include <string.h>

#include <string>

#include "base/text.h"
#include "client/clientsession.h"
#include "client/requestid.h"

namespace KeloBase {

/// This end of the connection to a front, as a login reports it. Empty while there is no connection.
struct Terminal {
    Endpoint local;
    std::string mac_address;
};

/// A record that holds passwords: every copy wipes itself.
template <class Record>
struct Wiped {
    Record record;

    ~Wiped() { explicit_bzero(&record, sizeof record); }
};

/// Fills in what the customer may leave empty in a login record.
template <class Login>
void fill_in_login(Login& login, const Terminal& terminal) {
    if (login.AuthMode == '\0') login.AuthMode = '0';
    if (login.Lang == '\0') login.Lang = '0';
    if (login.InnerIPAddress[0] == '\0') set_text(login.InnerIPAddress, terminal.local.host);
    if (login.MacAddress[0] == '\0') set_text(login.MacAddress, terminal.mac_address);
}

/// Appends our half of the connection information; the front answers with both.
template <class Record>
void write_connection_info(VazuNode* root, const Terminal& terminal, int request_id) {
    Record record{};
    set_text(record.InnerIPAddress, terminal.local.host);
    record.InnerPort = terminal.local.port;
    set_text(record.MacAddress, terminal.mac_address);
    set_request_id<Record>(append_record(root, RecordTraits<Record>::id, record), request_id);
}

}  // namespace KeloBase
