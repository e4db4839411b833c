#include "base/map.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <memory>
#include <random>
#include <set>

using namespace KeloBase;

namespace {

template <class Key>
unsigned hash_of(MapType type, Key key) {
    return hash_function(type)(&key);
}

std::vector<int> walk(Map::Iterator& iterator) {
    std::vector<int> values;
    while (!iterator.is_end()) values.push_back(*static_cast<int*>(iterator.next()));
    EXPECT_EQ(iterator.next(), nullptr);
    return values;
}

}  // namespace

TEST(Map, HashValues) {
    EXPECT_EQ(hash_of<std::uint8_t>(MEMBER_U8, 0), 0x10001u);
    EXPECT_EQ(hash_of<std::uint8_t>(MEMBER_U8, 200), 0x32C43u);
    EXPECT_EQ(hash_of<std::uint8_t>(MEMBER_I8, 200), 0xC40u);
    EXPECT_EQ(hash_of<std::uint8_t>(MEMBER_CHAR, 200), 0xC40u);
    EXPECT_EQ(hash_of<std::uint16_t>(MEMBER_U16, 40000), 0x6097F097u);
    EXPECT_EQ(hash_of<std::uint16_t>(MEMBER_I16, 40000), 0x2617B617u);
    EXPECT_EQ(hash_of(MEMBER_I32, -123456789), 0xDF9FA626u);
    EXPECT_EQ(hash_of<std::uint64_t>(MEMBER_U64, 0x123456789abcdef), 0x72FA35D3u);
    EXPECT_EQ(hash_of(MEMBER_DOUBLE, -1.5), 0x8401881u);
    EXPECT_EQ(hash_of(MEMBER_FLOAT, -1.5f), 0x8401881u);
    EXPECT_EQ(hash_function(MEMBER_STRING)("600000"), 0x2714F8EEu);
    EXPECT_EQ(hash_function(MEMBER_STRING)("\325\375A"), 0xAAF51u);
}

TEST(Map, BucketCounts) {
    const std::size_t cases[][2] = {{0, 53}, {53, 53}, {54, 97}, {100, 193}, {40960, 49157}};
    for (const auto& [wanted, made] : cases) EXPECT_EQ(Map(MEMBER_I32, wanted, 4).get_bucket_count(), made);
}

TEST(Map, AgreesWithTheStandardMap) {
    Map map(MEMBER_I32, 0, sizeof(int), 4);
    std::map<int, void*> model;
    char values[16];
    std::mt19937 random(1);
    for (int step = 1; step <= 20000; ++step) {
        const int key = static_cast<int>(random() % 400) - 200;
        void* const before = model.contains(key) ? model[key] : nullptr;
        ASSERT_EQ(map.find(&key), before);
        if (random() % 2) {
            model[key] = &values[random() % 16];
            ASSERT_EQ(map.insert(&key, model[key]), before);
        } else {
            model.erase(key);
            ASSERT_EQ(map.erase(&key), before);
        }
        if (step % 5000 == 0) {
            map.empty();
            model.clear();
        }
        ASSERT_EQ(map.get_count(), static_cast<int>(model.size()));
    }
}

TEST(Map, WalksBucketsUpwardsAndEachFromItsNewestEntry) {
    Map map([](const void* key) { return *static_cast<const unsigned*>(key); }, compare_function(MEMBER_I32), 53, 0);
    const int keys[] = {52, 1, 54, 0, 107};
    for (const int& key : keys) map.insert(&key, nullptr);
    EXPECT_EQ(map.find(&keys[2]), &keys[2]);

    Map::Iterator all(&map);
    EXPECT_EQ(walk(all), (std::vector{0, 107, 54, 1, 52}));
    all.reset();
    EXPECT_EQ(walk(all).size(), 5u);

    const int present = 54, absent = 160;
    Map::Iterator one(&map, &present), none(&map, &absent);
    EXPECT_EQ(walk(one), std::vector{54});
    EXPECT_TRUE(none.is_end());
}

TEST(Map, EntriesMayBeErasedOnTheWalkAndTheirNodesAreReused) {
    Map map(MEMBER_I32, 0, sizeof(int));
    std::set<void*> nodes;
    for (int round = 0; round < 3; ++round) {
        for (int key = round * 300; key < (round + 1) * 300; ++key) map.insert(&key, nullptr);
        Map::Iterator iterator(&map, nullptr, true);
        while (auto* node = static_cast<Map::KeyNode*>(iterator.next())) {
            nodes.insert(node);
            EXPECT_NE(map.erase(node->key), nullptr);
        }
        EXPECT_EQ(map.get_count(), 0);
    }
    EXPECT_EQ(nodes.size(), 300u);
}

TEST(Map, CopiesTextKeysOfEveryLength) {
    Map map(MEMBER_STRING, 0, 8);
    map.insert("xxxxxxxx", nullptr);
    map.erase("xxxxxxxx");
    for (std::size_t length = 0; length < 12; ++length) {
        const auto key = std::make_unique<char[]>(length + 1);  // of the exact size, for the sanitizer
        std::fill_n(key.get(), length, 'a');
        EXPECT_EQ(map.insert(key.get(), nullptr) == nullptr, length <= 8);

        const auto* stored = static_cast<const char*>(map.find(key.get()));
        ASSERT_NE(stored, nullptr);
        std::string expected(std::min<std::size_t>(length, 8), 'a');
        expected.resize(9);
        EXPECT_EQ(std::string(stored, 9), expected);
    }
}
