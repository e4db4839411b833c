#include "mutation/mutator.h"

#include <algorithm>

#include "front/marketdata.h"
#include "front/udppeer.h"

namespace mutation {

using namespace front;

constexpr std::size_t LARGEST_CONTENT = 4088;

Input Mutator::tcp_stream() {
    return as_stream(packages([this] {
        const int flow = static_cast<int>(1 + below(3));
        return subscribe_request(flow, static_cast<std::uint32_t>(below(6)));
    }));
}

Input Mutator::udp_datagrams() {
    return packages([this] {
        return UdpControl{one_in(2) ? UdpControl::SUBSCRIBE : UdpControl::ACK, static_cast<int>(1 + below(3)),
                          static_cast<std::uint32_t>(below(6)), static_cast<std::uint32_t>(below(3))}
            .bytes();
    });
}

Input Mutator::name_server_stream() {
    Input packages;
    for (std::size_t left = below(3); left > 0; --left) {
        packages.push_back(one_in(2) ? heartbeat() : subscribe_request(DIALOG, 0));
    }
    const Bytes text = one_in(8) ? Bytes(LARGEST_CONTENT - below(3), 'a') : "tcp://127.0.0.1:6500" + zeros(below(3));
    packages.push_back(package(DIALOG, 1, root(0, text)));
    if (one_in(2)) packages.push_back(Bytes(below(20), 'z'));
    damage(packages);
    return as_stream(packages);
}

Input Mutator::market_datagrams() {
    Input datagrams;
    for (std::size_t left = 1 + below(8); left > 0; --left) {
        const MarketKind& kind = any_of(market_kinds());
        const int type = one_in(8) || kind.datagram == 0 ? kind.base + static_cast<int>(below(5)) : kind.datagram;
        datagrams.push_back(datagram(type, market_image(market_data().layout(kind.record))));
        if (one_in(16)) datagrams.back().resize(below(4));
    }
    damage(datagrams);
    return datagrams;
}

Input Mutator::market_bodies() {
    const Dialect& dialect = market_data();
    constexpr View MERGED[] = {"RtnMarketData", "RtnSPMarketData", "RtnRapidMarketData"};
    Input bodies;
    for (std::size_t left = 1 + below(8); left > 0; --left) {
        const Message& message = one_in(2) ? dialect.message(any_of(MERGED)) : any_of(dialect.messages);
        std::vector<View> names{message.record, "RspInfo"};
        if (message.name.starts_with("RspInquiry")) names = {"QryRspInfo", message.record};
        if (std::ranges::count(MERGED, message.name) > 0) {
            names = {slices_of(message.record).front()};
            while (!one_in(5)) names.push_back(one_in(20) ? message.record : any_of(slices_of(message.record)));
        }
        if (one_in(4)) std::swap(names.front(), names[below(names.size())]);
        if (one_in(8)) names[below(names.size())] = any_of(dialect.layouts).name;
        if (one_in(8)) names.pop_back();

        Bytes content;
        for (const View name : names) {
            const Bytes next = leaf(dialect.layout(name).id, market_image(dialect.layout(name)));
            if (content.size() + next.size() <= LARGEST_CONTENT) content += next;
        }
        bodies.push_back(root(message.id, content));
    }
    return bodies;
}

// Noise, so most texts have no end. The few keys differ as little as keys can, and come again and again.
Bytes Mutator::market_image(const Layout& layout) {
    constexpr char EXCHANGES[] = {'1', '2', '2', 'a', '\0'};
    const Bytes longest(30, 'x');
    const Bytes codes[] = {"000001", "0000011", "", "00000000", longest.substr(1), longest, longest + 'y'};
    Bytes image = noise(layout.size);
    for (const Member& member : layout.members) {
        if (one_in(16)) continue;
        if (member.name == "ExchangeID" || member.name == "MarketID") {
            image[member.offset] = any_of(EXCHANGES);
        } else if (member.name == "SecurityID") {
            const Bytes code = (any_of(codes) + '\0').substr(0, member.size);
            image.replace(member.offset, code.size(), code);
        } else if (member.name == "ErrorID" && one_in(2)) {
            put(image, member.offset, 0);
        }
    }
    if (one_in(4)) image.resize(one_in(2) ? layout.size - 1 + below(10) : below(layout.size), 'z');
    return image;
}

Bytes Mutator::noise(std::size_t size) {
    Bytes bytes = zeros(size);
    for (char& byte : bytes) byte = static_cast<char>(random_());
    return bytes;
}

// Leaves shorter than, as long as and longer than the records that are read from them, and composites among them.
Bytes Mutator::children(int depth) {
    constexpr std::size_t SIZES[] = {0, 1, 7, 20, 87, 88, 89, 124, 200};
    Bytes content;
    for (std::size_t left = below(4); left > 0; --left) {
        content += depth < 2 && one_in(4) ? root(1, children(depth + 1)) : leaf(2, noise(any_of(SIZES)));
    }
    return content;
}

Input Mutator::packages(const std::function<Bytes()>& control) {
    Input packages;
    std::uint32_t counts[2] = {};
    for (std::size_t left = 1 + below(8); left > 0; --left) {
        if (one_in(4)) {
            packages.push_back(one_in(3) ? heartbeat() : control());
            continue;
        }
        const std::size_t flow = below(2);
        const Bytes content = one_in(20) ? leaf(2, noise(LARGEST_CONTENT - HEADER_SIZE - 1 + below(3))) : children(0);
        packages.push_back(package(DIALOG + static_cast<int>(flow), ++counts[flow], root(1, content)));
    }
    damage(packages);
    return packages;
}

void Mutator::damage(Bytes& package) {
    constexpr std::uint16_t EDGES[] = {0, 1, 5, 7, 8, 9, 0xFF, 4088, 4096, 4097, 0x7FFF, 0x8000, 0xFFF8, 0xFFFF};
    if (package.size() < HEADER_SIZE) return;
    // The headers are at the front, and their members at even offsets.
    const std::size_t at = below(one_in(2) ? package.size() - 1 : std::min<std::size_t>(package.size() - 1, 32));
    const std::size_t member = at & ~std::size_t{1};
    switch (below(6)) {
    case 0: package[at] = static_cast<char>(package[at] ^ (1 << below(8))); break;
    case 1: put(package, member, any_of(EDGES)); break;
    case 2:
        put(package, member, static_cast<std::uint16_t>(get<std::uint16_t>(package, member) + below(17) - 8));
        break;
    case 3: package.resize(at); break;
    case 4: package.erase(at, 1 + below(8)); break;
    default: package.insert(at, noise(1 + below(8)));
    }

    // Outer lengths that fit let the damage reach the inner checks.
    if (package.size() >= HEADER_SIZE && one_in(2)) {
        put(package, 0, static_cast<std::uint16_t>(package.size() - HEADER_SIZE));
        if (package.size() < 2 * HEADER_SIZE || one_in(4)) return;
        for (std::size_t length : {12u, 14u}) put(package, length, static_cast<std::uint16_t>(package.size() - 16));
    }
}

void Mutator::damage(Input& packages) {
    for (std::size_t left = below(4); left > 0; --left) {
        Bytes& victim = packages[below(packages.size())];
        Bytes& other = packages[below(packages.size())];
        switch (below(10)) {
        case 0: victim.swap(other); break;
        case 1: victim = other; break;
        case 2: victim = noise(below(32)); break;
        default: damage(victim);
        }
    }
}

Input Mutator::as_stream(const Input& packages) {
    Bytes stream;
    for (const Bytes& package : packages) {
        const bool whole = package.size() >= HEADER_SIZE && get<std::uint16_t>(package) + HEADER_SIZE == package.size();
        stream += whole && one_in(4) ? scrambled(package) : package;
    }
    Input pieces;
    for (std::size_t at = 0; at < stream.size(); at += pieces.back().size()) {
        pieces.push_back(stream.substr(at, 1 + below(one_in(2) ? 16 : 2 * stream.size())));
    }
    return pieces;
}

}  // namespace mutation
