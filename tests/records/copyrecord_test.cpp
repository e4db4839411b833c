#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>

#include "records/options/traits.h"
#include "records/shared/layouts.h"
#include "records/stock/traits.h"

namespace {

using namespace KELOSTOCKAPI;
using KeloBase::RecordMember;
using KeloBase::RecordTraits;

template <class Record>
std::string bytes_of(const Record& record) {
    return std::string(reinterpret_cast<const char*>(&record), sizeof record);
}

template <class Record>
std::string naive_image(const Record& record) {
    const std::string from = bytes_of(record);
    std::string image(sizeof record, '\0');
    for (const RecordMember& member : RecordTraits<Record>::members) {
        for (std::size_t i = 0; i < member.size; ++i) {
            const char byte = from[member.offset + i];
            if (member.type == KeloBase::MEMBER_STRING && (byte == '\0' || i + 1 == member.size)) break;
            image[member.offset + i] = byte;
        }
    }
    return image;
}

template <class Record>
class CopyRecord : public testing::Test {
protected:
    /// Every byte, gaps included, is zero with the chance `zeros`.
    void scramble(double zeros) {
        std::bernoulli_distribution is_zero(zeros);
        for (std::size_t i = 0; i < sizeof(Record); ++i) {
            bytes()[i] = is_zero(random_) ? '\0' : static_cast<char>(1 + random_() % 255);
        }
    }

    /// The image stands at an odd address, between two bytes that must stay.
    void expect_naive_image() {
        std::string memory(sizeof(Record) + 2, '#');
        KeloBase::copy_record(&memory[1], *record_);
        ASSERT_EQ(memory, '#' + naive_image(*record_) + '#');
    }

    char* bytes() { return reinterpret_cast<char*>(record_.get()); }

    // On the heap, where the address sanitizer sees a read beyond either end.
    std::unique_ptr<Record> record_ = std::make_unique<Record>();
    std::mt19937 random_{1};
};

// Below one block, one block exactly, whole blocks, rests of several lengths, and texts that span many blocks.
using Shapes = testing::Types<CKELOVazuQryHKPriceTickInfoField, CKELOVazuQryInvestorField, CKELOVazuQrySecurityField,
                              CKELOVazuQryETFFileField, CKELOVazuInputOrderField, CKELOVazuInputOrderExField,
                              CKELOVazuReqUserLoginField, CKELOVazuTradingNoticeField, KeloBase::VazuNezoUserInfoField,
                              KELOSPAPI::CKELOVazuSPInputOrderField>;
TYPED_TEST_SUITE(CopyRecord, Shapes);

TYPED_TEST(CopyRecord, EqualsANaiveCopyWhereverTheTextsEnd) {
    for (std::size_t zero = 0; zero < sizeof(TypeParam); ++zero) {
        this->scramble(0);
        this->bytes()[zero] = '\0';
        ASSERT_NO_FATAL_FAILURE(this->expect_naive_image()) << "the only zero is byte " << zero;
    }
    for (const double zeros : {0.0, 0.02, 0.1, 0.5, 1.0}) {
        for (int round = 0; round < 100; ++round) {
            this->scramble(zeros);
            ASSERT_NO_FATAL_FAILURE(this->expect_naive_image());
        }
    }
}

TEST(TerminateTexts, ChangesTheLastByteOfEachTextAndNoOther) {
    KeloBase::VazuGwRspInfoField answer;
    std::memset(&answer, 'x', sizeof answer);
    KeloBase::terminate_texts(answer);
    EXPECT_EQ(bytes_of(answer), std::string(84, 'x') + '\0' + std::string(7, 'x'));
}

}  // namespace
