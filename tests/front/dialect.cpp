#include "front/dialect.h"

#include <algorithm>

namespace front {
namespace {

template <class Row, class Key>
const Row* find_row(const std::vector<Row>& rows, Key Row::*column, Key key) {
    const auto found = std::ranges::find(rows, key, column);
    return found == rows.end() ? nullptr : &*found;
}

template <class Row>
const Row& named(const std::vector<Row>& rows, View name, View place) {
    if (const Row* row = find_row(rows, &Row::name, name)) return *row;
    throw std::out_of_range("tests/front/{stock,options,marketdata}.cpp: no " + std::string(name) + " in " +
                            std::string(place));
}

}  // namespace

const Member* Layout::find(View member) const { return find_row(members, &Member::name, member); }

const Message& Dialect::message(View name) const { return named(messages, name, "messages"); }
const Layout& Dialect::layout(View name) const { return named(layouts, name, "layouts"); }
const Message* Dialect::find(int transaction_id) const { return find_row(messages, &Message::id, transaction_id); }

const Message& Dialect::order_return() const {
    const Message* combined = find_row(messages, &Message::kind, Message::COMBINED_RETURN);
    return combined ? *combined : message("RtnOrder");
}

Record::Record(const Layout& layout, View bytes) : layout_(&layout), bytes_(bytes) { bytes_.resize(layout.size); }

Record& Record::set(View member, Value value) {
    std::visit(
        [&]<class T>(const T& plain) {
            if constexpr (std::is_same_v<T, View>) {
                const Member& place = at(member);
                put_text(bytes_, place.offset, place.size, plain);
            } else {
                put(bytes_, at(member, sizeof plain).offset, plain);
            }
        },
        value);
    return *this;
}

Record& Record::set(Values values) {
    for (const auto& [member, value] : values) set(member, value);
    return *this;
}

Record& Record::fill_from(const Record& other) {
    for (const Member& to : layout_->members) {
        if (const Member* from = other.layout_->find(to.name)) {
            put_text(bytes_, to.offset, to.size, View(other.bytes_).substr(from->offset, from->size));
        }
    }
    return *this;
}

std::string Record::text(View member) const {
    const Member& place = at(member);
    return get_text(bytes_, place.offset, place.size);
}

const Member& Record::at(View member, std::size_t size) const {
    const Member& place = named(layout_->members, member, layout_->name);
    if (size != 0 && size != place.size) throw std::invalid_argument("wrong type for " + std::string(member));
    return place;
}

}  // namespace front
