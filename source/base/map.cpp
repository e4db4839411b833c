#include "base/map.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <utility>

namespace KeloBase {

namespace {

constexpr std::size_t PRIMES[] = {53,        97,        193,       389,       769,        1543,       3079,
                                  6151,      12289,     24593,     49157,     98317,      196613,     393241,
                                  786433,    1572869,   3145739,   6291469,   12582917,   25165843,   50331653,
                                  100663319, 201326611, 402653189, 805306457, 1610612741, 3221225473, 4294967291};

std::size_t bucket_count_for(std::size_t wanted) {
    const auto* prime = std::lower_bound(std::begin(PRIMES), std::end(PRIMES), wanted);
    return prime != std::end(PRIMES) ? *prime : wanted;
}

std::size_t or_default(int value, std::size_t fallback) {
    return value > 0 ? static_cast<std::size_t>(value) : fallback;
}

/// The key's copy follows the node, with room for a terminator; the next node is aligned again.
std::size_t node_size_for(std::size_t key_size) {
    constexpr std::size_t ALIGNMENT = alignof(Map::KeyNode);
    return sizeof(Map::KeyNode) + (key_size ? (key_size / ALIGNMENT + 1) * ALIGNMENT : 0);
}

}  // namespace

Map::Map(MapType type, std::size_t buckets, int key_size, int block_nodes, int first_blocks)
    : Map(hash_function(type), compare_function(type), buckets, key_size, block_nodes, first_blocks) {}

Map::Map(HashFunction hash, CompareFunction compare, std::size_t buckets, int key_size, int block_nodes,
         int first_blocks)
    : hash_(hash),
      compare_(compare),
      key_size_(or_default(key_size, 0)),
      copies_texts_(key_size > 0 && compare == compare_function(MEMBER_STRING)),
      node_size_(node_size_for(key_size_)),
      allocator_(or_default(first_blocks, 1) * or_default(block_nodes, 1024) * node_size_,
                 or_default(block_nodes, 1024) * node_size_),
      buckets_(bucket_count_for(buckets)) {}

void* Map::insert(const void* key, const void* value) {
    auto [bucket, previous, node] = locate(key);
    if (!node) {
        node = make_node(key);
        node->next = std::exchange(buckets_[bucket], node);
        ++count_;
    }
    return std::exchange(node->value, const_cast<void*>(value ? value : node->key));
}

void* Map::find(const void* key) const {
    const KeyNode* node = locate(key).node;
    return node ? node->value : nullptr;
}

void* Map::erase(const void* key) {
    const auto [bucket, previous, node] = locate(key);
    if (!node) return nullptr;
    (previous ? previous->next : buckets_[bucket]) = node->next;
    --count_;
    void* value = node->value;
    *node = {nullptr, nullptr, erased_};
    erased_ = node;
    return value;
}

void Map::empty() {
    std::fill(buckets_.begin(), buckets_.end(), nullptr);
    erased_ = nullptr;
    count_ = 0;
    allocator_.clear();
}

Map::Place Map::locate(const void* key) const {
    std::string cut;
    if (const auto* text = static_cast<const char*>(key); copies_texts_ && strnlen(text, key_size_) == key_size_) {
        key = cut.assign(text, key_size_).c_str();
    }
    Place place{hash_(key) % buckets_.size(), nullptr, nullptr};
    place.node = buckets_[place.bucket];
    while (place.node && compare_(place.node->key, key) != 0)
        place.previous = std::exchange(place.node, place.node->next);
    return place;
}

Map::KeyNode* Map::make_node(const void* key) {
    void* memory = erased_ ? std::exchange(erased_, erased_->next) : allocator_.alloc(node_size_);
    if (key_size_ != 0) {
        char* copy = static_cast<char*>(memory) + sizeof(KeyNode);
        const std::size_t size = copies_texts_ ? strnlen(static_cast<const char*>(key), key_size_) : key_size_;
        std::memmove(copy, key, size);  // the key may be the one that this node held before
        std::fill(copy + size, copy + key_size_ + 1, '\0');
        key = copy;
    }
    return new (memory) KeyNode{key, nullptr, nullptr};
}

Map::Iterator::Iterator(Map* map, const void* key, bool nodes) : map_(map), key_(key), nodes_(nodes) {
    Iterator::reset();
}

bool Map::Iterator::is_end() {
    while (!node_ && next_bucket_ < map_->buckets_.size()) node_ = map_->buckets_[next_bucket_++];
    return !node_;
}

void* Map::Iterator::next() {
    if (is_end()) return nullptr;
    KeyNode* node = std::exchange(node_, key_ ? nullptr : node_->next);
    return nodes_ ? node : node->value;
}

void Map::Iterator::reset() {
    node_ = key_ ? map_->locate(key_).node : nullptr;
    next_bucket_ = key_ ? map_->buckets_.size() : 0;
}

}  // namespace KeloBase
