#include "dictionary.h"

#include <cctype>
#include <cstdlib>

namespace RecordCompiler {

std::optional<Form> Form::parse(const std::string& word) {
    static const Form scalars[] = {
        {"char", "char", "MEMBER_CHAR", 1, 1},
        {"int16", "short", "MEMBER_I16", 2, 2},
        {"uint16", "unsigned short", "MEMBER_U16", 2, 2},
        {"int32", "int", "MEMBER_I32", 4, 4},
        {"int64", "long long", "MEMBER_I64", 8, 8},
        {"double", "double", "MEMBER_DOUBLE", 8, 8},
    };
    for (const Form& form : scalars) {
        if (form.word == word) return form;
    }
    if (!word.starts_with("char[")) return std::nullopt;
    const long size = std::strtol(word.c_str() + 5, nullptr, 10);
    if (size < 1 || size > 0xffff || word != "char[" + std::to_string(size) + "]") return std::nullopt;
    return Form{word, "char", "MEMBER_STRING", static_cast<int>(size), 1};
}

std::string Record::name() const {
    if (kind == WIRE) return "Vazu" + word + "Field";
    if (kind == HEADER) return "Qry" + word + "Field";
    return "QrySearch" + word + (is_super ? "SuperUser" : "") + (kind == FILTER ? "Param" : "Set");
}

std::vector<const Record*> Dictionary::records() const {
    std::vector<const Record*> all;
    for (const Area& area : areas) {
        for (const Record& record : area.records) all.push_back(&record);
    }
    return all;
}

const Record* Dictionary::find(const std::string& class_name) const {
    for (const Record* record : records()) {
        if (record->name() == class_name) return record;
    }
    return nullptr;
}

std::string upper_case(std::string text) {
    for (char& c : text) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    return text;
}

}  // namespace RecordCompiler
