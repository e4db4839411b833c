#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>
#include <vector>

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

/// Server addresses that take turns. One that makes no sense takes its turn too, and fails to connect.
class AddressList {
public:
    void add(std::string_view address) {
        const Uri uri(address);
        addresses_.push_back({uri.get_host(), uri.get_port()});
    }

    std::size_t size() const { return addresses_.size(); }
    bool empty() const { return addresses_.empty(); }

    /// The address whose turn it is; the list must not be empty.
    Endpoint next() const { return addresses_[turn_ % size()]; }
    void advance() { turn_ = turn_ % size() + 1; }

    Endpoint take() {
        Endpoint address = next();
        advance();
        return address;
    }

private:
    std::vector<Endpoint> addresses_;
    std::size_t turn_ = 0;
};

}  // namespace KeloBase
