// From member lists as they were written to members with their types, and the checks on the whole dictionary.

#include <algorithm>
#include <cstdlib>
#include <set>
#include <utility>

#include "dictionary.h"

namespace RecordCompiler {
namespace {

int round_up(int offset, int alignment) { return (offset + alignment - 1) / alignment * alignment; }

class Resolver {
public:
    Resolver(Dictionary& dictionary, const Dictionary& shared) : dictionary_(dictionary), shared_(shared) {}

    void run() {
        for (const auto& [name, item] : dictionary_.member_types) type_of(item);
        for (Area& area : dictionary_.areas) {
            for (Record& record : area.records) enter(record);
        }
        for (Area& area : dictionary_.areas) {
            for (Record& record : area.records) resolve(record);
        }
    }

private:
    void enter(Record& record) {
        if (const auto [other, added] = by_name_.emplace(record.name(), &record); !added) {
            throw Error(record.place, record.name() + " is given twice, first at " + other->second->place.text());
        }
        if (record.is_public && dictionary_.public_prefix.empty()) {
            throw Error(record.place, "a public record needs the dictionary's 'public' setting");
        }
        if (dictionary_.layouts_only || record.shares_id) return;
        // Filters travel only in requests and rows only in answers, so each kind has its own ids.
        if (const auto [other, added] = by_id_.emplace(std::pair(record.kind, record.id), &record); !added) {
            throw Error(record.place, record.name() + " has the id of " + other->second->name() + " (" +
                                          other->second->place.text() + "); give it another or mark it 'sharedid'");
        }
    }

    void resolve(Record& record) {
        if (finished_.contains(&record)) return;
        if (!begun_.insert(&record).second) throw Error(record.place, record.name() + " takes its members from itself");

        for (const MemberList::Item& item : record.list.first) record.members.push_back(member_of(item));
        if (!record.list.base.empty()) take_base(record);
        for (const MemberList::Item& item : record.list.more) record.members.push_back(member_of(item));
        if (record.list.keys) replace_keys(record);
        if (record.kind != Record::WIRE) make_query_record(record);
        check_names(record);
        check_size(record);
        finished_.insert(&record);
    }

    Type type_of(const MemberList::Item& item) const {
        std::string name = item.type;
        if (name.empty()) {
            const auto usual = dictionary_.member_types.find(item.name);
            name = usual == dictionary_.member_types.end() ? item.name : usual->second.type;
        }
        if (const std::optional<Form> form = Form::parse(name)) return {"", *form};
        const auto type = dictionary_.types.find(name);
        if (type == dictionary_.types.end()) {
            throw Error(item.place, "unknown type " + name + "; add it to 'types', or write " + item.name + ":TYPE");
        }
        return {name, type->second};
    }

    Member member_of(const MemberList::Item& item) const {
        const Type type = type_of(item);
        return {item.name, type, item.is_key, item.name, type};
    }

    void take_base(Record& record) {
        const MemberList& list = record.list;
        const Record* base = nullptr;
        if (list.base_is_shared) {
            base = shared_.find(list.base);
        } else if (const auto found = by_name_.find(list.base); found != by_name_.end()) {
            resolve(*found->second);
            base = found->second;
        }
        if (!base) throw Error(record.place, (list.base_is_shared ? "no shared record " : "no record ") + list.base);

        for (const Member& member : base->members) {
            if (list.base_is_shared && !member.type.name.empty() &&
                type_of({record.place, member.name, member.type.name}).form.word != member.type.form.word) {
                throw Error(record.place, "type " + member.type.name + " must be " + member.type.form.word +
                                              ", as in the shared record");
            }
            if (member.is_key || !list.only_keys_of_base) record.members.push_back(member);
        }
    }

    static void replace_keys(Record& record) {
        for (Member& member : record.members) member.is_key = false;
        for (const std::string& key : *record.list.keys) {
            const auto member = std::find_if(record.members.begin(), record.members.end(),
                                             [&](const Member& m) { return m.name == key; });
            if (member == record.members.end()) {
                throw Error(record.place, "key " + key + " is no member of " + record.name());
            }
            member->is_key = true;
        }
    }

    void make_query_record(Record& record) const {
        const std::string family = "Search" + record.word + "Param";
        const std::string own_family = record.is_super ? "Search" + record.word + "SuperUserParam" : family;
        int position = 0;
        for (Member& member : record.members) {
            member.is_key = true;
            if (record.kind == Record::FILTER) {
                member.name = "PARAM" + std::to_string(++position);
                member.type.name = own_family + std::to_string(position);
            } else if (record.kind == Record::ROW) {
                member.name = member.public_name = upper_case(member.name);
                if (!member.type.name.starts_with(family)) continue;
                member.public_type.name.clear();
                if (!record.is_super) continue;
                // A super-user row numbers such types one lower; 'types' may give them another form.
                member.type.name = own_family + std::to_string(std::atoi(&member.type.name[family.size()]) - 1);
                const auto declared = dictionary_.types.find(member.type.name);
                if (declared != dictionary_.types.end()) member.type.form = declared->second;
            }
        }
    }

    static void check_names(const Record& record) {
        std::set<std::string> names;
        for (const Member& member : record.members) {
            const std::string& name = record.is_public ? member.public_name : member.name;
            if (name.empty()) throw Error(record.place, "name every member of a public filter");
            if (!names.insert(name).second) throw Error(record.place, record.name() + " has two members " + name);
        }
    }

    static void check_size(Record& record) {
        int end = 0;
        int alignment = 1;
        for (const Member& member : record.members) {
            end = round_up(end, member.type.form.alignment) + member.type.form.size;
            alignment = std::max(alignment, member.type.form.alignment);
        }
        if (record.is_partial && end < record.size) record.reserved = record.size - end;
        const int size = round_up(end + record.reserved, alignment);
        if (size != record.size) {
            throw Error(record.place, "the members of " + record.name() + " add up to " + std::to_string(size) +
                                          " bytes, not " + std::to_string(record.size) + "; mend the list or the size");
        }
    }

    Dictionary& dictionary_;
    const Dictionary& shared_;
    std::map<std::string, Record*> by_name_;
    std::map<std::pair<Record::Kind, int>, const Record*> by_id_;
    std::set<const Record*> begun_;
    std::set<const Record*> finished_;
};

}  // namespace

void Dictionary::resolve(const Dictionary& shared) { Resolver(*this, shared).run(); }

}  // namespace RecordCompiler
