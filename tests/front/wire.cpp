#include "front/wire.h"

#include <algorithm>
#include <optional>
#include <random>

namespace front {
namespace {

constexpr int SCRAMBLED = 0x8000;

enum class Direction { SCRAMBLE, UNSCRAMBLE };

void chain(Direction direction, char* body, std::size_t size, std::uint32_t number) {
    std::uint32_t state = (static_cast<std::uint32_t>(size) * 0x9E3779B1u) ^ number;
    std::size_t at = 0;
    for (; at + 4 <= size; at += 4) {
        std::uint32_t in;
        std::memcpy(&in, body + at, 4);
        const std::uint32_t out = in ^ state;
        std::memcpy(body + at, &out, 4);
        state = direction == Direction::SCRAMBLE ? out : in;
    }
    for (; at < size; ++at) body[at] = static_cast<char>(body[at] ^ static_cast<char>(state));
}

Bytes joined(View head, View rest) {
    Bytes bytes;
    bytes.reserve(head.size() + rest.size());
    bytes.append(head).append(rest);
    return bytes;
}

Bytes node(char kind, int id, View content) {
    Bytes head = zeros(HEADER_SIZE);
    put(head, 1, kind);
    put(head, 2, static_cast<std::uint16_t>(id));
    put(head, 4, static_cast<std::uint16_t>(content.size()));
    put(head, 6, static_cast<std::uint16_t>(content.size()));
    return joined(head, content);
}

View content_of(View node) { return node.substr(std::min(HEADER_SIZE, node.size())); }

std::optional<Leaf> take_leaf(View& content) {
    if (content.size() < HEADER_SIZE) return {};
    const Leaf first{get<std::uint16_t>(content, 2), content.substr(HEADER_SIZE, get<std::uint16_t>(content, 6))};
    content.remove_prefix(HEADER_SIZE + first.record.size());
    return first;
}

}  // namespace

std::string get_text(View bytes, std::size_t offset, std::size_t size) {
    if (offset + size > bytes.size()) throw std::out_of_range("front::get_text");
    const View member = bytes.substr(offset, size);
    return std::string(member.substr(0, member.find('\0')));
}

void put_text(Bytes& bytes, std::size_t offset, std::size_t size, View text) {
    if (offset + size > bytes.size()) throw std::out_of_range("front::put_text");
    std::memset(bytes.data() + offset, 0, size);
    text.copy(bytes.data() + offset, size);
}

Bytes junk(std::size_t size, unsigned seed) {
    std::mt19937 random(seed);
    Bytes bytes = zeros(size);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

Bytes leaf(int field_id, View record) { return node(1, field_id, record); }

Bytes root(int transaction_id, View content) { return node(0, transaction_id, content); }

Bytes header(std::size_t body_size, int flow, std::uint32_t number) {
    Bytes bytes = zeros(HEADER_SIZE);
    put(bytes, 0, static_cast<std::uint16_t>(body_size));
    put(bytes, 2, static_cast<std::uint16_t>(flow));
    put(bytes, 4, number);
    return bytes;
}

Bytes package(int flow, std::uint32_t number, View body) { return joined(header(body.size(), flow, number), body); }

Bytes scrambled(View package) {
    const auto number = get<std::uint32_t>(package, 4);
    Bytes bytes(package);
    put(bytes, 2, static_cast<std::uint16_t>(get<std::uint16_t>(package, 2) | SCRAMBLED));
    chain(Direction::SCRAMBLE, bytes.data() + HEADER_SIZE, bytes.size() - HEADER_SIZE, number);
    return bytes;
}

std::vector<Leaf> Package::leaves() const {
    std::vector<Leaf> all;
    View content = content_of(body);
    while (const auto next = take_leaf(content)) all.push_back(*next);
    return all;
}

View Package::leaf(std::size_t index) const {
    View content = content_of(body);
    while (const auto next = take_leaf(content)) {
        if (index-- == 0) return next->record;
    }
    return {};
}

bool take(View& stream, Package& package) {
    if (stream.size() < HEADER_SIZE) return false;
    const std::size_t size = get<std::uint16_t>(stream, 0);
    if (stream.size() < HEADER_SIZE + size) return false;

    const int flow = get<std::uint16_t>(stream, 2);
    package.flow = flow & ~SCRAMBLED;
    package.scrambled = (flow & SCRAMBLED) != 0;
    package.number = get<std::uint32_t>(stream, 4);
    package.body.assign(stream.substr(HEADER_SIZE, size));
    if (package.scrambled) chain(Direction::UNSCRAMBLE, package.body.data(), size, package.number);
    stream.remove_prefix(HEADER_SIZE + size);
    return true;
}

std::vector<Package> parse(View stream) {
    std::vector<Package> all;
    for (Package next; take(stream, next);) all.push_back(next);
    return all;
}

}  // namespace front
