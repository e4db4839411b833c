// From statements to records whose member lists are still as they were written.

#include <utility>

#include "dictionary.h"

namespace RecordCompiler {
namespace {

bool ends_list(std::string_view word) {
    return word.empty() || word == "keys" || word == "row" || word == "result" || word == "insert" ||
           word == "update" || word == "delete";
}

std::string wire_class(const std::string& word) { return "Vazu" + word + "Field"; }

class Parser {
public:
    Parser(Dictionary& dictionary, Area& area, Statement& statement)
        : dictionary_(dictionary), area_(area), in_(statement) {}

    void parse() {
        if (in_.accept("namespace")) {
            dictionary_.name_space = in_.name("a namespace");
        } else if (in_.accept("layouts")) {
            dictionary_.layouts_only = true;
        } else if (in_.accept("request")) {
            dictionary_.request_member = in_.name("the member that a request form begins with");
        } else if (in_.accept("isvalid")) {
            require("below");
            dictionary_.isvalid_below = id();
        } else if (in_.accept("public")) {
            dictionary_.public_prefix = in_.name("the prefix of the public structures");
            dictionary_.public_comment = in_.comment();
        } else if (in_.accept("results")) {
            require("mixedcase");
            dictionary_.mixed_case_results = true;
        } else if (in_.accept("types")) {
            while (!in_.done()) type();
        } else if (in_.accept("members")) {
            while (!in_.done()) member_type();
        } else if (in_.accept("record")) {
            record(Record::WIRE);
        } else if (in_.accept("partial")) {
            record(Record::WIRE).is_partial = true;
        } else if (in_.accept("header")) {
            record(Record::HEADER);
        } else if (in_.accept("table")) {
            table();
        } else if (in_.accept("query")) {
            query();
        } else {
            in_.expected("record, partial, table, query, header, types, members or a setting (members are indented)");
        }
        if (!in_.done()) in_.expected("the end of the statement");
    }

private:
    void require(const std::string& word) {
        if (!in_.accept(word)) in_.expected("'" + word + "'");
    }
    int id() { return in_.number("a record id", 0, 0xffff); }
    int size() { return in_.number("a size in bytes", 1, 0xffff); }

    Record& add(Record::Kind kind, const std::string& word) {
        Record& added = area_.records.emplace_back();
        added.kind = kind;
        added.word = word;
        added.place = in_.place();
        return added;
    }

    void type() {
        const Place place = in_.place();
        const std::string name = in_.name("the name of a type");
        const std::optional<Form> form = Form::parse(std::string(in_.peek()));
        if (!form) in_.expected("char, char[N], int16, uint16, int32, int64 or double");
        in_.accept(form->word);
        if (!dictionary_.types.emplace(name, Type{name, *form, in_.remark()}).second) {
            throw Error(place, "type " + name + " is given twice");
        }
    }

    void member_type() {
        MemberList::Item item{in_.place(), in_.name("the name of a member"), in_.name("its type")};
        item.remark = in_.remark();
        if (!dictionary_.member_types.emplace(item.name, item).second) {
            throw Error(item.place, "the type of member " + item.name + " is given twice");
        }
    }

    MemberList::Item item(const Record& record) {
        MemberList::Item item{in_.place(), "", "", in_.accept("*")};
        if (record.kind == Record::FILTER && Form::parse(std::string(in_.peek()))) {
            item.type = in_.word("a form");
        } else {
            item.name = in_.name("the name of a member");
            if (in_.accept(":")) item.type = in_.word("a type or a form");
        }
        item.remark = in_.remark();
        return item;
    }

    MemberList list(const Record& record) {
        MemberList list;
        list.base_is_shared = in_.accept("shared");
        if (list.base_is_shared) {
            list.base = record.name();
        } else if (in_.accept("=")) {
            list.base = wire_class(in_.name("the name of a record"));
        }
        if (list.base.empty() || in_.accept("+")) {
            while (!ends_list(in_.peek())) list.more.push_back(item(record));
        }
        if (in_.accept("keys")) {
            do {
                list.keys.push_back(in_.name("a member's name"));
            } while (!ends_list(in_.peek()));
        }
        return list;
    }

    Record& record(Record::Kind kind) {
        Record& record = add(kind, in_.name("the name of the record"));
        record.comment = in_.comment();
        if (!dictionary_.layouts_only) record.id = id();
        record.size = size();
        record.is_public = kind == Record::WIRE && in_.accept("public");
        if (record.is_public && in_.accept("without")) {
            record.public_lacks = in_.name("the member that the public structure lacks");
            record.own_public_size = size();
        }
        if (in_.accept("slice")) {
            require("of");
            record.slice_of = wire_class(in_.name("the name of the whole record"));
        }
        record.has_traits =
            in_.accept("traits") || record.is_public || !record.slice_of.empty() || dictionary_.layouts_only;
        record.shares_id = in_.accept("sharedid");
        record.list = list(record);
        return record;
    }

    void table() {
        const std::string table = in_.name("the name of the table");
        const std::string request_member =
            in_.accept("request") ? in_.name("the member that a request form begins with") : dictionary_.request_member;
        const MemberList row = list(Record());
        std::string first_form;
        for (const auto& [keyword, prefix] : {std::pair("insert", "Ins"), {"update", "Upd"}, {"delete", "Del"}}) {
            if (!in_.accept(keyword)) continue;
            Record& form = add(Record::WIRE, prefix + table);
            form.id = id();
            form.size = size();
            if (in_.accept("request")) request_form(form, request_member);
            if (first_form.empty()) {
                first_form = form.name();
                form.comment = in_.comment();
                form.list = row;
            } else if (form.word.starts_with("Del") && !in_.done()) {
                form.list = list(form);
            } else {
                form.list.base = first_form;
                form.list.only_keys_of_base = form.word.starts_with("Del");
            }
        }
        if (first_form.empty()) in_.expected("insert, update or delete");
    }

    void request_form(const Record& base, const std::string& request_member) {
        if (request_member.empty()) {
            throw Error(in_.place(), "name the first member of request forms with a 'request' setting before this");
        }
        Record& form = add(Record::WIRE, "Req" + base.word);
        form.id = id();
        form.size = size();
        form.list.first.push_back({form.place, request_member, ""});
        form.list.base = base.name();
    }

    void query() {
        const std::string query = in_.name("the name of the query");
        Record& filter = add(Record::FILTER, query);
        filter.id = in_.number("the id of the filter", 0, 0xfffe);
        filter.is_public = filter.has_traits = in_.accept("public");
        const int super_id = in_.accept("super") ? in_.number("the id of the super-user filter", 0, 0xfffe) : -1;
        require("filter");
        filter.size = size();
        filter.list = list(filter);

        require("row");
        Record& row = add(Record::ROW, query);
        row.comment = in_.comment();
        row.id = filter.id + 1;
        row.is_public = row.has_traits = filter.is_public;
        row.size = size();
        row.list = list(row);
        if (row.is_public && in_.accept("result")) {
            row.own_public_size = size();
            while (!in_.done()) row.public_retypes.push_back(item(row));
        }

        if (super_id < 0) return;
        for (Record twin : {filter, row}) {
            twin.id += super_id - filter.id;
            twin.is_super = true;
            twin.is_public = twin.has_traits = false;
            twin.comment.clear();
            area_.records.push_back(std::move(twin));
        }
    }

    Dictionary& dictionary_;
    Area& area_;
    Statement& in_;
};

}  // namespace

void Dictionary::parse(RecordFile file) {
    const std::string file_name = file.path.substr(file.path.rfind('/') + 1);
    Area& area = areas.emplace_back(Area{file_name.substr(0, file_name.rfind('.')), file.heading, {}});
    for (Statement& statement : file.statements) Parser(*this, area, statement).parse();
}

}  // namespace RecordCompiler
