#pragma once

#include <cstddef>
#include <vector>

#include "base/blockallocator.h"
#include "base/iterator.h"
#include "base/maptype.h"

namespace KeloBase {

/// A hash map with a fixed number of buckets. It owns no values and does not lock.
class Map {
public:
    struct KeyNode {
        const void* key;
        void* value;
        KeyNode* next;
    };

    /// Walks the buckets upwards, each from its newest entry. The entry that `next` has just returned may be erased.
    class Iterator : public ResetIterator {
    public:
        /// With a `key` it visits that key's entry only. With `nodes`, `next` gives the `KeyNode`, else the value.
        explicit Iterator(Map* map, const void* key = nullptr, bool nodes = false);

        bool is_end() override;
        void* next() override;
        void reset() override;

    private:
        Map* map_;
        const void* key_;
        bool nodes_;
        std::size_t next_bucket_ = 0;
        KeyNode* node_ = nullptr;
    };

    /// `buckets` is rounded up to one of a list of primes. With `key_size` 0 keys are kept by pointer and must outlive
    /// their entries; otherwise they are copied, and of a text only the first `key_size` bytes count.
    /// 0 stands for 1024 `block_nodes` and for 1 of `first_blocks`, the blocks that are reserved at once.
    Map(MapType type, std::size_t buckets, int key_size, int block_nodes = 0, int first_blocks = 0);
    Map(HashFunction hash, CompareFunction compare, std::size_t buckets, int key_size, int block_nodes = 0,
        int first_blocks = 0);
    Map(const Map&) = delete;
    Map& operator=(const Map&) = delete;

    /// Returns the value that it replaces, or null. A null `value` stands for the stored key, which makes a set.
    void* insert(const void* key, const void* value);

    /// Null when the key is absent.
    void* find(const void* key) const;

    /// Returns the entry's value, or null. The stored key stays readable until the next `insert`.
    void* erase(const void* key);

    /// Erases every entry.
    void empty();

    int get_count() const { return count_; }
    std::size_t get_bucket_count() const { return buckets_.size(); }

private:
    struct Place {
        std::size_t bucket;
        KeyNode* previous;
        KeyNode* node;  ///< null when the key is absent
    };

    Place locate(const void* key) const;
    KeyNode* make_node(const void* key);

    HashFunction hash_;
    CompareFunction compare_;
    std::size_t key_size_;
    bool copies_texts_;
    std::size_t node_size_;
    BlockAllocator allocator_;
    std::vector<KeyNode*> buckets_;
    KeyNode* erased_ = nullptr;
    int count_ = 0;
};

}  // namespace KeloBase
