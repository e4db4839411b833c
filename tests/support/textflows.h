#pragma once

// Flows whose messages are texts, and flows whose packages carry a text as their only leaf.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/vazuflowreader.h"
#include "protocol/vazuflowwriter.h"

using Texts = std::vector<std::string>;

inline int put_message(KeloBase::CachedFlow& flow, std::string_view text) {
    text.copy(flow.alloc(text.size()), text.size());
    return flow.commit(text.size());
}

inline Texts read_messages(KeloBase::CachedFlow::Iterator& iterator) {
    Texts texts;
    for (auto message = iterator.next(); !message.empty(); message = iterator.next()) {
        texts.emplace_back(message.data(), message.size());
    }
    return texts;
}

/// With transaction id 0x1234 and field id 0x0400.
inline int put_package(KeloBase::VazuFlowWriter& writer, std::string_view text) {
    void* image = writer.alloc_node(0x1234)->append(0x0400, static_cast<std::uint16_t>(text.size()));
    text.copy(static_cast<char*>(image), text.size());
    return writer.commit_node();
}

inline Texts read_packages(KeloBase::VazuFlowReader& reader) {
    Texts texts;
    while (KeloBase::VazuNode::Header* root = reader.read()) {
        const KeloBase::VazuNode::Header* leaf = KeloBase::VazuNode::Iterator(root).next();
        texts.push_back(leaf ? std::string(leaf->content(), leaf->length) : "no leaf");
    }
    return texts;
}
