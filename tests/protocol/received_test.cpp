#include "protocol/received.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/bytes.h"

using namespace KeloBase;

namespace {

struct Sample {
    char name[5];
    char side;
    double price;
    char note[8];
};

}  // namespace

template <>
struct KeloBase::RecordTraits<Sample> {
    static constexpr RecordMember members[] = {
        {"name", MEMBER_STRING, 0, 5},
        {"side", MEMBER_CHAR, 5, 1},
        {"price", MEMBER_DOUBLE, 8, 8},
        {"note", MEMBER_STRING, 16, 8},
    };
};

TEST(Received, GivesAWholeTerminatedRecordForEveryLengthAndAddress) {
    for (std::size_t shift = 0; shift < alignof(Sample); ++shift) {
        for (std::uint16_t length = 0; length < sizeof(Sample) + 10; ++length) {
            // The leaf ends where the memory does.
            std::vector<char> memory(shift + sizeof(VazuNode::Header) + length, 'x');
            auto* leaf = reinterpret_cast<VazuNode::Header*>(memory.data() + shift);
            *leaf = {0, VazuNode::LEAF, 1, length, length};

            std::string expected(length, 'x');
            expected.resize(sizeof(Sample));
            expected[4] = expected[23] = '\0';

            const Received<Sample> record(leaf);
            const void* address = record.get();
            ASSERT_EQ(bytes_at(address, sizeof(Sample)), expected) << "shift " << shift << ", length " << length;
            ASSERT_EQ(reinterpret_cast<std::uintptr_t>(address) % alignof(Sample), 0u);
            ASSERT_EQ(address == leaf->content(), shift == 0 && length >= sizeof(Sample));
        }
    }
}

TEST(CopyRecord, SendsNothingFromGapsOrFromBehindAText) {
    Sample record;
    std::memset(&record, 'x', sizeof record);
    record.name[2] = '\0';
    record.price = 1.0;

    std::string image(1 + sizeof record, '?');
    copy_record(image.data() + 1, record);
    EXPECT_EQ(image, from_hex("3f  7878000000 78 0000 000000000000f03f 7878787878787800"));
}
