#include "trading/shapes.h"

#include <algorithm>
#include <cctype>
#include <sstream>

using namespace front;

namespace {

template <class Facts>
const Facts& named(std::span<const Facts> table, View name) {
    const auto found = std::ranges::find(table, name, &Facts::name);
    if (found == table.end()) throw std::out_of_range("shapetables.cpp lacks " + std::string(name));
    return *found;
}

}  // namespace

Shape shape_of(View record) { return Shape(named(record_facts(), record).members); }

const QueryFacts& query_named(View name) { return named(query_facts(), name); }

Shape::Shape(View members) {
    std::istringstream words{std::string(members)};
    for (std::string word; words >> word;) {
        if (std::isdigit(word[0])) {
            add(std::stoul(word), true);
        } else if (word == "I") {
            add(13, true);
            investor_ = members_.back();
        } else if (word == "B") {
            add(17, true);
            business_unit_ = members_.back();
        } else {
            for (const char kind : word) add(kind == 'c' ? 1 : kind == 'h' ? 2 : kind == 'i' ? 4 : 8, false);
        }
    }
}

void Shape::add(std::size_t size, bool is_text) {
    const std::size_t alignment = is_text ? 1 : size;
    members_.push_back({(end_ + alignment - 1) / alignment * alignment, size, is_text});
    end_ = members_.back().offset + size;
    alignment_ = std::max(alignment_, alignment);
}

std::vector<Bytes> Shape::dirty_records() const {
    std::vector<Bytes> records{junk(size(), 1), junk(size(), 2)};
    for (Bytes& record : records) std::ranges::replace(record, '\0', '?');
    for (const Member& member : members_) {
        if (member.is_text) records[1][member.offset + member.offset % (member.size - 1)] = '\0';
    }
    return records;
}

Bytes Shape::cleaned(View record) const {
    Bytes image = zeros(size());
    for (const Member& member : members_) {
        View value = record.substr(member.offset, member.size);
        if (member.is_text) value = value.substr(0, std::min(value.find('\0'), member.size - 1));
        image.replace(member.offset, value.size(), value);
    }
    return image;
}

Bytes Shape::sent(View record) const {
    Bytes image = cleaned(record);
    if (business_unit_) {
        const Member& investor = investor_.value();
        put_text(image, business_unit_->offset, business_unit_->size, get_text(image, investor.offset, investor.size));
    }
    return image;
}

Bytes Shape::terminated(Bytes record) const {
    for (const Member& member : members_) {
        if (member.is_text) record.at(member.offset + member.size - 1) = '\0';
    }
    return record;
}

Bytes Shape::picked(View record, View indexes) const {
    Shape target("");
    Bytes result;
    std::istringstream numbers{std::string(indexes)};
    for (std::size_t index; numbers >> index;) {
        const Member& member = members_.at(index);
        std::size_t size = member.size;
        if (numbers.peek() == ':') numbers.ignore() >> size;
        target.add(size, member.is_text);
        result.resize(target.members_.back().offset);
        result += record.substr(member.offset, std::min(size, member.size));
    }
    result.resize(target.size());
    return result;
}
