// From member lists as they were written to members with their types, and the checks on the whole dictionary.

#include <algorithm>
#include <cstdlib>
#include <set>
#include <utility>

#include "dictionary.h"

namespace RecordCompiler {
namespace {

int round_up(int offset, int alignment) { return (offset + alignment - 1) / alignment * alignment; }

int end_of(const std::vector<Member>& members) {
    int end = 0;
    for (const Member& member : members) end = round_up(end, member.type.form.alignment) + member.type.form.size;
    return end;
}

/// `members` are the record's own or its public ones.
auto find_member(const Record& record, std::vector<Member>& members, const std::string& name) {
    const auto member = std::find_if(members.begin(), members.end(), [&](const Member& m) { return m.name == name; });
    if (member == members.end()) throw Error(record.place, name + " is no member of " + record.name());
    return member;
}

void check_names(const Record& record, const std::vector<Member>& members) {
    std::set<std::string> names;
    for (const Member& member : members) {
        if (!names.insert(member.name).second) {
            throw Error(record.place, record.name() + " has two members " + member.name);
        }
    }
}

void check_size(const Record& record, const std::vector<Member>& members, int stated, const std::string& what) {
    int alignment = 1;
    for (const Member& member : members) alignment = std::max(alignment, member.type.form.alignment);
    const int size = round_up(end_of(members) + record.reserved, alignment);
    if (size != stated) {
        throw Error(record.place, "the members of " + what + " add up to " + std::to_string(size) + " bytes, not " +
                                      std::to_string(stated) + "; mend the list or the size");
    }
}

/// Together the slices hold every member of the whole record once, with its type, and nothing else.
void check_slices(const Record& whole) {
    std::map<std::string, const Record*> holders;
    for (const Record* slice : whole.slices) {
        for (const Member& member : slice->members) {
            const auto same = [&](const Member& m) {
                return m.name == member.name && m.type.name == member.type.name &&
                       m.type.form.word == member.type.form.word;
            };
            if (std::none_of(whole.members.begin(), whole.members.end(), same)) {
                throw Error(slice->place, whole.name() + " has no member " + member.name + " of this type");
            }
            if (const auto [other, added] = holders.emplace(member.name, slice); !added) {
                throw Error(slice->place, member.name + " is in the slice " + other->second->name() + " already");
            }
        }
    }
    for (const Member& member : whole.members) {
        if (!holders.contains(member.name)) {
            throw Error(whole.place, "no slice of " + whole.name() + " holds " + member.name);
        }
    }
}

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
        for (const Record* record : dictionary_.records()) {
            if (!record->slice_of.empty()) named(record->slice_of, record->place).slices.push_back(record);
        }
        for (const Record* record : dictionary_.records()) {
            if (!record->slices.empty()) check_slices(*record);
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

    Record& named(const std::string& name, const Place& place) const {
        const auto found = by_name_.find(name);
        if (found == by_name_.end()) throw Error(place, "no record " + name);
        return *found->second;
    }

    void resolve(Record& record) {
        if (finished_.contains(&record)) return;
        if (!begun_.insert(&record).second) throw Error(record.place, record.name() + " takes its members from itself");

        for (const MemberList::Item& item : record.list.first) record.members.push_back(member_of(item));
        if (!record.list.base.empty()) take_base(record);
        for (const MemberList::Item& item : record.list.more) record.members.push_back(member_of(item));
        if (!record.list.keys.empty()) replace_keys(record);
        if (record.is_public) make_public_members(record);
        if (record.kind != Record::WIRE) make_query_record(record);
        check_names(record, record.members);
        if (record.is_partial) record.reserved = std::max(0, record.size - end_of(record.members));
        check_size(record, record.members, record.size, record.name());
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
        return type->second;
    }

    Member member_of(const MemberList::Item& item) const {
        return {item.name, type_of(item), item.is_key, item.remark};
    }

    void take_base(Record& record) {
        const MemberList& list = record.list;
        const Record* base = nullptr;
        if (list.base_is_shared) {
            base = shared_.find(list.base);
            if (!base) throw Error(record.place, "no shared record " + list.base);
        } else {
            Record& own = named(list.base, record.place);
            resolve(own);
            base = &own;
        }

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
        for (const std::string& key : record.list.keys) find_member(record, record.members, key)->is_key = true;
    }

    /// What the dictionary says of the member's name or else of its type.
    const std::string& usual_remark(const Member& member) const {
        const auto usual = dictionary_.member_types.find(member.name);
        const bool has_own = usual != dictionary_.member_types.end() && !usual->second.remark.empty();
        return has_own ? usual->second.remark : member.type.remark;
    }

    void make_public_members(Record& record) const {
        std::vector<Member>& members = record.public_members = record.members;
        if (!record.public_lacks.empty()) members.erase(find_member(record, members, record.public_lacks));
        for (const MemberList::Item& item : record.public_retypes) {
            find_member(record, members, item.name)->type = type_of(item);
        }
        for (Member& member : members) {
            if (member.name.empty()) throw Error(record.place, "name every member of a public filter");
            if (member.remark.empty()) member.remark = usual_remark(member);
            if (record.kind != Record::WIRE) member.is_key = false;
            if (member.type.name.starts_with(record.type_family())) member.type.name.clear();
            if (record.kind == Record::ROW && !dictionary_.mixed_case_results) member.name = upper_case(member.name);
        }
        check_names(record, members);
        if (record.own_public_size) {
            check_size(record, members, *record.own_public_size, "the public structure of " + record.name());
        }
    }

    void make_query_record(Record& record) const {
        const std::string family = record.type_family();
        const std::string own_family = record.is_super ? "Search" + record.word + "SuperUserParam" : family;
        int position = 0;
        for (Member& member : record.members) {
            member.is_key = true;
            if (record.kind == Record::FILTER) {
                member.name = "PARAM" + std::to_string(++position);
                member.type.name = own_family + std::to_string(position);
            } else if (record.kind == Record::ROW) {
                member.name = upper_case(member.name);
                if (!record.is_super || !member.type.name.starts_with(family)) continue;
                // A super-user row numbers such types one lower; 'types' may give them another form.
                member.type.name = own_family + std::to_string(std::atoi(&member.type.name[family.size()]) - 1);
                const auto declared = dictionary_.types.find(member.type.name);
                if (declared != dictionary_.types.end()) member.type.form = declared->second.form;
            }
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
