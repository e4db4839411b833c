#include "generate.h"

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <utility>

namespace RecordCompiler {
namespace {

using Out = std::ostringstream;

std::string hex(int id) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%04x", static_cast<unsigned>(id));
    return text;
}

std::string type_name(const Type& type) { return "Vazu" + type.name + "Type"; }

/// "char Date[9]"
std::string declaration(const Form& form, const std::string& name) {
    return form.cpp_type + (' ' + name) + (form.is_text() ? '[' + std::to_string(form.size) + ']' : "");
}

std::string declaration(const Type& type, const std::string& name) {
    return type.name.empty() ? declaration(type.form, name) : type_name(type) + ' ' + name;
}

std::string id_constant(const Record& record) {
    if (record.kind == Record::WIRE) return "VAZU_FID_" + record.word;
    if (record.kind == Record::HEADER) return "QRY_FID_" + record.word;
    return "QRY_FID_SEARCH_" + upper_case(record.word) + (record.is_super ? "SUPERUSER" : "") +
           (record.kind == Record::FILTER ? "_PARAM" : "_SET");
}

void write_comment(Out& out, const Comment& comment, const char* mark = "///") {
    for (const std::string& line : comment) out << mark << (line.empty() ? "" : " ") << line << '\n';
}

void write_typedef(Out& out, const Type& type) {
    out << "typedef " << declaration(type.form, type_name(type)) << ";\n";
}

void write_size_check(Out& out, const std::string& name, int size) {
    out << "static_assert(sizeof(" << name << ") == " << size << ", \"the layout is not that of the platform\");\n";
}

/// A record's own structure or its public one.
struct Structure {
    const Record* record;
    std::string name;
    bool is_public = false;

    const std::vector<Member>& members() const { return is_public ? record->public_members : record->members; }
    bool has_record_layout() const { return !is_public || !record->own_public_size; }
    int size() const { return has_record_layout() ? record->size : *record->own_public_size; }
};

/// What stands behind a member of a public structure.
std::string remark_on(const Member& member) {
    if (!member.is_key) return member.remark;
    return member.remark.empty() ? "Key." : "Key. " + member.remark;
}

void open_structure(Out& out, const Structure& structure) {
    std::size_t width = 0;
    for (const Member& m : structure.members()) {
        if (!remark_on(m).empty()) width = std::max(width, declaration(m.type, m.name).size());
    }
    out << "struct " << structure.name << " {\n";
    for (const Member& member : structure.members()) {
        const std::string text = declaration(member.type, member.name);
        const std::string remark = structure.is_public ? remark_on(member) : "";
        out << "    " << text << ';';
        if (!remark.empty()) out << std::string(width - text.size(), ' ') << "  ///< " << remark;
        out << '\n';
    }
    if (structure.record->reserved > 0) out << "    char reserved[" << structure.record->reserved << "];\n";
}

/// The names that the member tables of one source file refer to by position.
class NameBlock {
public:
    std::size_t position_of(const std::string& name) {
        const auto [entry, added] = positions_.emplace(name, size_);
        if (added) {
            literal_ += "\n    \"" + name + "\\0\"";
            size_ += name.size() + 1;
        }
        return entry->second;
    }
    const std::string& literal() const { return literal_; }

private:
    std::map<std::string, std::size_t> positions_;
    std::string literal_ = "\"\"";
    std::size_t size_ = 0;
};

class Generator {
public:
    Generator(const Dictionary& dictionary, const std::string& folder, const std::string& public_header)
        : dictionary_(dictionary), folder_(folder), public_header_(public_header) {}

    std::map<std::string, std::string> files() const {
        if (dictionary_.layouts_only) return {{"layouts.h", layouts()}};
        std::map<std::string, std::string> files = {{"types.h", types()},
                                                    {"traits.h", traits()},
                                                    {"registry.h", registry_header()},
                                                    {"registry.cpp", registry()}};
        for (const Area& area : dictionary_.areas) {
            if (area.records.empty()) continue;
            files[area.name + ".h"] = area_header(area);
            files[area.name + ".cpp"] = area_source(area);
        }
        if (!public_header_.empty()) files[public_header_] = public_structures();
        return files;
    }

private:
    Out begin(const std::string& from = "*") const {
        Out out;
        out << "// Generated from " << folder_ << '/' << from << ".records. Do not edit.\n";
        return out;
    }
    std::string include(const std::string& name) const { return "#include \"" + folder_ + '/' + name + ".h\"\n"; }
    std::string open_namespace() const { return "\nnamespace " + dictionary_.name_space + " {\n"; }
    std::string close_namespace() const { return "\n}  // namespace " + dictionary_.name_space + '\n'; }

    void write_types(Out& out) const {
        out << '\n';
        for (const auto& [name, type] : dictionary_.types) write_typedef(out, type);
    }

    std::string types() const {
        Out out = begin();
        out << "#pragma once\n" << open_namespace();
        write_types(out);
        out << close_namespace();
        return out.str();
    }

    std::string layouts() const {
        Out out = begin();
        out << "#pragma once\n\n#include \"protocol/recordtraits.h\"\n" << open_namespace();
        write_types(out);
        for (const Record* record : dictionary_.records()) {
            out << '\n';
            write_comment(out, record->comment);
            open_structure(out, {record, record->name()});
            out << "};\n";
            write_size_check(out, record->name(), record->size);
            write_traits(out, {record, record->name()});
        }
        out << close_namespace();
        return out.str();
    }

    /// Records of an area that have the same members share the member table of the first of them.
    static std::map<const Record*, const Record*> table_owners(const Area& area) {
        std::map<std::string, const Record*> by_members;
        std::map<const Record*, const Record*> owners;
        for (const Record& record : area.records) {
            std::string members;
            for (const Member& m : record.members) members += declaration(m.type, m.name) + (m.is_key ? '*' : ';');
            owners[&record] = by_members.emplace(members, &record).first->second;
        }
        return owners;
    }

    static std::string member_table(const Record& owner) {
        if (owner.members.empty()) return "{nullptr, 0}";
        return '{' + owner.name() + "::MEMBERS, " + std::to_string(owner.members.size()) + '}';
    }

    std::string area_header(const Area& area) const {
        Out out = begin(area.name);
        write_comment(out, area.heading, "//");
        out << "#pragma once\n\n#include \"csv/membertable.h\"\n" << include("types") << open_namespace();
        const auto owners = table_owners(area);
        for (const Record& record : area.records) write_record(out, record, *owners.at(&record));
        out << close_namespace();
        return out.str();
    }

    void write_record(Out& out, const Record& record, const Record& owner) const {
        const std::string name = record.name();
        out << "\nconstexpr unsigned short " << id_constant(record) << " = " << hex(record.id) << ";\n";
        for (const Member& member : record.members) {
            if (!member.type.name.empty() && !dictionary_.types.contains(member.type.name))
                write_typedef(out, member.type);
        }
        write_comment(out, record.comment);
        if (record.is_partial) out << "/// Partial: only id, size, keys and doubles are certain, no offset is.\n";
        open_structure(out, {&record, name});
        out << "\n    static KeloBase::FieldDesc DESC;\n";
        if (&owner == &record && !record.members.empty()) {
            out << "    static const KeloBase::StoredMember MEMBERS[" << record.members.size() << "];\n";
        }
        out << "    static void describe_static();\n";
        if (record.kind == Record::WIRE) {
            if (record.id < dictionary_.isvalid_below) {
                out << "    bool isvalid() const { return KeloBase::all_finite(" << member_table(owner)
                    << ", this); }\n";
            }
            out << "    static int compare(const " << name << "* a, const " << name << "* b) {\n"
                << "        return KeloBase::compare_keys(" << member_table(owner) << ", a, b);\n    }\n";
        }
        out << "};\n";
        write_size_check(out, name, record.size);
    }

    std::string area_source(const Area& area) const {
        NameBlock names;
        Out body;
        const auto owners = table_owners(area);
        for (const Record& record : area.records) {
            const std::string name = record.name();
            const Record& owner = *owners.at(&record);
            body << '\n';
            if (&owner == &record && !record.members.empty()) write_member_table(body, record, names);
            body << "void " << name << "::describe_static() { DESC.setup_members(" << member_table(owner) << ", "
                 << packed_size(record) << ", NAMES); }\n"
                 << "FieldDesc " << name << "::DESC(" << id_constant(record) << ", sizeof(" << name << "), \"" << name
                 << "\", describe_static);\n";
        }
        Out out = begin(area.name);
        out << include(area.name) << "\n#include <cstddef>\n\n#include \"csv/fielddesc.h\"\n"
            << open_namespace() << "\nusing KeloBase::FieldDesc;\nusing enum KeloBase::MemberType;\n\n"
            << "static const char NAMES[] = " << names.literal() << ";\n"
            << body.str() << close_namespace();
        return out.str();
    }

    static int packed_size(const Record& record) {
        int size = 0;
        for (const Member& member : record.members) size += member.type.form.size;
        return size;
    }

    static void write_member_table(Out& out, const Record& record, NameBlock& names) {
        out << "constinit const KeloBase::StoredMember " << record.name() << "::MEMBERS[] = {\n";
        int packed_offset = 0;
        for (const Member& member : record.members) {
            const Type& type = member.type;
            out << "    {" << type.form.member_type << (member.is_key ? ", true, " : ", false, ") << type.form.size
                << ", " << type.form.size << ", 1, offsetof(" << record.name() << ", " << member.name << "), "
                << packed_offset << ", "
                << names.position_of(type.name.empty() ? upper_case(type.form.word) : type_name(type)) << ", "
                << names.position_of(member.name) << "},\n";
            packed_offset += type.form.size;
        }
        out << "};\n";
    }

    /// The wire records and the query records, each by ascending id, a row before the filter with its id.
    std::map<std::string, std::vector<const Record*>> registry_tables() const {
        std::vector<const Record*> records = dictionary_.records();
        std::stable_sort(records.begin(), records.end(), [](const Record* a, const Record* b) {
            return std::pair(a->id, a->kind != Record::ROW) < std::pair(b->id, b->kind != Record::ROW);
        });
        std::map<std::string, std::vector<const Record*>> tables;
        for (const Record* record : records) {
            tables[record->kind == Record::WIRE ? "g_all_vazu_field_define" : "g_all_qry_field_define"].push_back(
                record);
        }
        return tables;
    }

    std::string registry_header() const {
        Out out = begin();
        out << "#pragma once\n\n#include \"csv/fielddesc.h\"\n" << open_namespace();
        for (const auto& [table, records] : registry_tables()) {
            out << "\n/// By ascending id, closed by {0, nullptr}, which is not counted.\n"
                << "extern const KeloBase::FieldDefine " << table << "[];\nextern const int " << table << "_count;\n";
        }
        out << close_namespace();
        return out.str();
    }

    std::string registry() const {
        Out out = begin();
        out << include("registry") << '\n';
        for (const Area& area : dictionary_.areas) {
            if (!area.records.empty()) out << include(area.name);
        }
        out << open_namespace();
        for (const auto& [table, records] : registry_tables()) {
            out << "\n[[gnu::used]] const KeloBase::FieldDefine " << table << "[] = {\n";
            for (const Record* r : records) out << "    {" << id_constant(*r) << ", &" << r->name() << "::DESC},\n";
            out << "    {0, nullptr},\n};\n[[gnu::used]] const int " << table << "_count = " << records.size() << ";\n";
        }
        out << close_namespace();
        return out.str();
    }

    /// The result structure of a query is the public record of its name, if there is one, and else has the row's
    /// layout.
    std::vector<Structure> public_structures_of(const Area& area) const {
        std::vector<Structure> structures;
        for (const Record& record : area.records) {
            if (!record.is_public) continue;
            const std::string name = (record.kind == Record::FILTER ? "Qry" : "") + record.word + "Field";
            const Record* wire = record.kind == Record::ROW ? dictionary_.find("Vazu" + name) : nullptr;
            if (!wire || !wire->is_public) structures.push_back({&record, dictionary_.public_prefix + name, true});
        }
        return structures;
    }

    std::string public_structures() const {
        std::map<std::string, Form> used;
        Out body;
        Out by_position;
        for (const Area& area : dictionary_.areas) {
            const std::vector<Structure> structures = public_structures_of(area);
            if (structures.empty()) continue;
            body << "\n// " << std::string(117, '-') << '\n';
            write_comment(body, area.heading, "//");
            body << "// " << std::string(117, '-') << '\n';
            for (const Structure& structure : structures) {
                write_public_structure(body, structure);
                for (const Member& m : structure.members()) used.emplace(m.type.name, m.type.form);
                for (const Member& m : structure.record->members) {
                    if (m.type.name.starts_with(structure.record->type_family())) write_typedef(by_position, m.type);
                }
            }
        }
        used.erase("");

        Out out = begin();
        out << "//\n";
        write_comment(out, dictionary_.public_comment, "//");
        out << "#pragma once\n" << open_namespace() << '\n';
        for (const auto& [name, form] : used) write_typedef(out, {name, form});
        out << body.str();
        if (!by_position.view().empty()) {
            out << "\n// Other names for the types of a query's members, by their position.\n" << by_position.view();
        }
        out << "\n// Fails under #pragma pack, or with any other alignment than the natural one.\n";
        for (const Area& area : dictionary_.areas) {
            for (const Structure& s : public_structures_of(area)) write_size_check(out, s.name, s.size());
        }
        out << close_namespace();
        return out.str();
    }

    static void write_public_structure(Out& out, const Structure& structure) {
        const Record& record = *structure.record;
        if (record.comment.empty() && record.kind != Record::FILTER) {
            throw Error(record.place, "say in a comment above the statement what a " + structure.name + " is");
        }
        out << '\n';
        if (record.kind == Record::FILTER) out << "/// The filter of ReqQry" << record.word << ".\n";
        write_comment(out, record.comment);
        if (record.kind == Record::ROW) out << "/// One row of the answer to ReqQry" << record.word << ".\n";
        open_structure(out, structure);
        out << "};\n";
    }

    void write_traits(Out& out, const Structure& structure) const {
        const std::string name = dictionary_.name_space + "::" + structure.name;
        out << "\ntemplate <>\nstruct RecordTraits<" << name << "> {\n";
        if (!dictionary_.layouts_only && structure.has_record_layout()) {
            out << "    static constexpr std::uint16_t id = " << hex(structure.record->id) << ";\n";
        }
        out << "    static constexpr RecordMember members[] = {\n";
        for (const Member& member : structure.members()) {
            out << "        {\"" << member.name << "\", " << member.type.form.member_type << ", offsetof(" << name
                << ", " << member.name << "), " << member.type.form.size << "},\n";
        }
        out << "    };\n";
        if (const std::vector<const Record*>& slices = structure.record->slices; !slices.empty()) {
            out << "    using Slices = RecordList<";
            for (const Record* slice : slices) {
                out << "\n        " << dictionary_.name_space << "::" << slice->name()
                    << (slice == slices.back() ? ">;\n" : ",");
            }
        }
        out << "};\n";
    }

    std::string traits() const {
        Out out = begin();
        Out body;
        out << "#pragma once\n\n#include \"protocol/recordtraits.h\"\n";
        for (const Area& area : dictionary_.areas) {
            bool needed = false;
            for (const Record& record : area.records) {
                if (record.has_traits) write_traits(body, {&record, record.name()});
                needed |= record.has_traits;
            }
            if (needed) out << include(area.name);
            if (public_header_.empty()) continue;
            for (const Structure& structure : public_structures_of(area)) write_traits(body, structure);
        }
        if (!public_header_.empty()) out << "#include \"" << public_header_ << "\"\n";
        out << "\nnamespace KeloBase {\n" << body.str() << "\n}  // namespace KeloBase\n";
        return out.str();
    }

    const Dictionary& dictionary_;
    const std::string& folder_;
    const std::string& public_header_;
};

}  // namespace

std::map<std::string, std::string> generate(const Dictionary& dictionary, const std::string& folder,
                                            const std::string& public_header) {
    return Generator(dictionary, folder, public_header).files();
}

}  // namespace RecordCompiler
