#pragma once

#include <algorithm>
#include <cstddef>
#include <random>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "network/socket/tcpsocket.h"
#include "network/socket/uri.h"

namespace KeloBase {

/// The pieces of `text` between separators, without the empty ones.
inline std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    while (!text.empty()) {
        const std::string_view piece = text.substr(0, text.find(separator));
        if (!piece.empty()) pieces.push_back(piece);
        text.remove_prefix(std::min(piece.size() + 1, text.size()));
    }
    return pieces;
}

/// At most 1023 characters of a list. An entry that this would cut is left out.
inline std::string_view bounded_list(const char* text) {
    constexpr std::size_t LONGEST = 1023;
    const std::string_view list = bounded_text(text, LONGEST + 1);
    return list.size() > LONGEST ? list.substr(0, list.find_last_of(",@") + 1) : list;
}

/// Server addresses that take turns. One that makes no sense takes its turn too, and fails to connect.
class AddressList {
public:
    /// Whose turn it is at first. A random start spreads many programs over the servers.
    enum class Start { first, random };

    explicit AddressList(Start start = Start::first) : turn_(start == Start::random ? std::random_device()() : 0) {}

    void add(std::string_view address) {
        const Uri uri(address);
        addresses_.push_back({uri.get_host(), uri.get_port()});
    }

    /// Addresses between commas. A text without any counts as one; null is ignored.
    void add_list(const char* list) {
        if (!list) return;
        const std::string_view text = bounded_list(list);
        std::vector<std::string_view> addresses = split(text, ',');
        if (addresses.empty()) addresses.push_back(text);
        for (std::string_view address : addresses) add(address);
    }

    std::size_t size() const { return addresses_.size(); }
    bool empty() const { return addresses_.empty(); }

    /// The address whose turn it is; the list must not be empty.
    Endpoint next() const { return addresses_[turn_ % size()]; }

    Endpoint take() {
        Endpoint address = next();
        turn_ = turn_ % size() + 1;
        return address;
    }

private:
    std::vector<Endpoint> addresses_;
    std::size_t turn_;
};

}  // namespace KeloBase
