// Apart from fielddesc.cpp, so that a library that never calls these does not carry CSVParse.

#include <cstring>

#include "base/text.h"
#include "csv/csvparse.h"
#include "csv/fielddesc.h"
#include "csv/visitnumber.h"

namespace KeloBase {

int FieldDesc::import_csv(const CSVParse* parser, void* record) const {
    for (int i = 0; i < member_count(); ++i) {
        const Member m = member(i);
        char* at = static_cast<char*>(record) + m.offset;
        if (m.type == MEMBER_STRING) parser->get_field_value(i, at, static_cast<std::size_t>(m.size));
        if (m.type == MEMBER_CHAR) parser->get_field_value(i, *at);
        visit_number(m.type, [&](auto value) {
            if (parser->get_field_value(i, value)) std::memcpy(at, &value, sizeof value);
        });
    }
    return member_count();
}

int FieldDesc::export_csv(CSVParse* parser, const void* record) const {
    for (int i = 0; i < member_count(); ++i) {
        const Member m = member(i);
        const char* at = static_cast<const char*>(record) + m.offset;
        if (m.type == MEMBER_STRING) parser->set_field_value(i, bounded_text(at, static_cast<std::size_t>(m.size)));
        if (m.type == MEMBER_CHAR) parser->set_field_value(i, *at);
        visit_number(m.type, [&](auto value) {
            std::memcpy(&value, at, sizeof value);
            parser->set_field_value(i, value);
        });
    }
    return member_count();
}

}  // namespace KeloBase
