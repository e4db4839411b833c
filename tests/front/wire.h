#pragma once

// The bytes on the wire, written without any of the product's code so that both sides cannot be wrong together.
//
//     Bytes body = root(0x2001, leaf(0x0400, bytes_of(order)) + leaf(0x0106, zeros(88)));
//     Bytes stream = heartbeat() + scrambled(package(DIALOG, 1, body));
//     int request_id = get<int>(parse(stream)[1].leaf(0), 0);

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace front {

using Bytes = std::string;
using View = std::string_view;

constexpr int DIALOG = 1;  ///< Requests and answers; starts again with each connection.
constexpr int PRIVATE = 2;
constexpr int PUBLIC = 3;

constexpr std::size_t HEADER_SIZE = 8;  ///< Of a package and of a node alike.

// Values at an offset. All of them throw std::out_of_range rather than leave the bytes.

template <class T>
T get(View bytes, std::size_t offset = 0) {
    if (offset + sizeof(T) > bytes.size()) throw std::out_of_range("front::get");
    T value;
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

template <class T>
void put(Bytes& bytes, std::size_t offset, const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    if (offset + sizeof(T) > bytes.size()) throw std::out_of_range("front::put");
    std::memcpy(bytes.data() + offset, &value, sizeof value);
}

/// The text in a member of `size` bytes, up to its terminator.
std::string get_text(View bytes, std::size_t offset, std::size_t size);

/// Fills a member of `size` bytes. A text of that length or more leaves it without a terminator.
void put_text(Bytes& bytes, std::size_t offset, std::size_t size, View text);

template <class T>
Bytes bytes_of(const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    return Bytes(reinterpret_cast<const char*>(&value), sizeof value);
}

inline Bytes zeros(std::size_t size) { return Bytes(size, '\0'); }

/// Noise; the same for the same seed.
Bytes junk(std::size_t size, unsigned seed = 1);

// Building. Nothing is checked: wrong packages are made with the same functions, and put().

Bytes leaf(int field_id, View record);

/// The body of a data package. `content` is its leaves, joined with +.
Bytes root(int transaction_id, View content = {});

Bytes header(std::size_t body_size, int flow, std::uint32_t number);
Bytes package(int flow, std::uint32_t number, View body);
inline Bytes heartbeat() { return header(0, 0, 0); }

/// Asks for the packages of `flow` that follow the first `count`.
inline Bytes subscribe_request(int flow, std::uint32_t count) { return header(0, flow, count); }

/// One whole package, scrambled.
Bytes scrambled(View package);

// Reading.

struct Leaf {
    int id;
    View record;
};

/// A package that was received, in the clear. Views into it live as long as it does.
struct Package {
    int flow = 0;
    std::uint32_t number = 0;
    Bytes body;
    bool scrambled = false;  ///< How it travelled.
    int connection = 0;      ///< The how-manieth of its server, from 1; 0 by UDP.

    bool is_data() const { return !body.empty(); }
    bool is_heartbeat() const { return body.empty() && flow == 0; }
    bool is_subscribe_request() const { return body.empty() && flow != 0; }

    /// The transaction id; -1 without a root node.
    int id() const { return body.size() < HEADER_SIZE ? -1 : get<std::uint16_t>(body, 2); }

    std::vector<Leaf> leaves() const;

    /// The record of a leaf; empty when there is no such leaf.
    View leaf(std::size_t index = 0) const;
};

/// Moves the first package of `stream` into `package`; false, and nothing changes, while it is incomplete.
bool take(View& stream, Package& package);

/// The whole packages of a stream.
std::vector<Package> parse(View stream);

}  // namespace front
