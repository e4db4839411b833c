#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "records/market-data/registry.h"
#include "records/market-data/sessions.h"
#include "records/market-data/traits.h"
#include "records/options/orders.h"
#include "records/options/registry.h"
#include "records/options/system.h"
#include "records/options/traits.h"
#include "records/stock/orders.h"
#include "records/stock/registry.h"
#include "records/stock/securities.h"
#include "records/stock/traits.h"
#include "records/stock/users.h"

namespace {

using namespace KELOSTOCKAPI;
using KeloBase::FieldDesc;

template <class Record>
concept HasIsValid = requires(Record record) {
    record.isvalid();
};
template <class Record>
concept HasCompare = requires(Record* record) {
    Record::compare(record, record);
};

static_assert(HasIsValid<VazuInsSecurityField> && HasIsValid<KELOSPAPI::VazuOrderField>);
static_assert(!HasIsValid<KELOSPAPI::VazuInsSystemParamField> && HasCompare<KELOSPAPI::VazuInsSystemParamField>);
static_assert(!HasIsValid<KELOLEV1API::VazuRspInfoField> && HasCompare<KELOLEV1API::VazuRspInfoField>);
static_assert(!HasIsValid<QrySearchOrderSet> && !HasCompare<QrySearchOrderSet>);

template <class Structure>
concept HasId = requires {
    KeloBase::RecordTraits<Structure>::id;
};

// A structure whose layout is not its record's cannot be sent by mistake.
static_assert(HasId<KELOLEV1API::VazuReqUserLoginField> && !HasId<KELOLEV1API::CKELOVazuReqUserLoginField>);
static_assert(HasId<KELOSPAPI::QrySearchCondOrderSet> && !HasId<KELOSPAPI::CKELOVazuSPCondOrderField>);

TEST(Dictionary, EveryRecordIsRegisteredAndDescribedAtLoad) {
    const struct {
        const KeloBase::FieldDefine* table;
        int count;
        int expected_count;
    } dictionaries[] = {
        {g_all_vazu_field_define, g_all_vazu_field_define_count, 770},
        {g_all_qry_field_define, g_all_qry_field_define_count, 210},
        {KELOSPAPI::g_all_vazu_field_define, KELOSPAPI::g_all_vazu_field_define_count, 808},
        {KELOSPAPI::g_all_qry_field_define, KELOSPAPI::g_all_qry_field_define_count, 186},
        {KELOLEV1API::g_all_vazu_field_define, KELOLEV1API::g_all_vazu_field_define_count, 59},
    };
    for (const auto& [table, count, expected_count] : dictionaries) {
        EXPECT_EQ(count, expected_count) << "a new record, or one that is lost? A new query has two.";
        EXPECT_EQ(table[count].desc, nullptr);
        for (int r = 0; r < count; ++r) {
            const FieldDesc& desc = *table[r].desc;
            SCOPED_TRACE(desc.name());
            ASSERT_EQ(desc.id(), table[r].id);
            ASSERT_LE(table[r > 0 ? r - 1 : 0].id, desc.id());
            int end = 0;
            int packed = 0;
            for (int i = 0; i < desc.member_count(); ++i) {
                const FieldDesc::Member member = desc.member(i);
                ASSERT_GE(member.offset, end);
                ASSERT_EQ(member.packed_offset, packed);
                end = member.offset + member.size;
                packed += member.size;
            }
            ASSERT_LE(end, desc.size());
            ASSERT_EQ(desc.packed_size(), packed);
        }
    }
}

TEST(Dictionary, DerivedRecordsHaveThePlatformsLayout) {
    const struct {
        const FieldDesc& desc;
        int index;
        const char* expected;
    } cases[] = {
        {VazuReqInsImcParamsField::DESC, 0, "VazuReqInsImcParamsField 31a6 40: 0 UserRequestID VazuRequestIDType 4"},
        {VazuReqInsImcParamsField::DESC, 3, "VazuReqInsImcParamsField 31a6 40: 16 ThresholdAmount VazuMoneyType 8"},
        {KELOSPAPI::VazuReqDelSystemParamField::DESC, 1,
         "VazuReqDelSystemParamField e005 8: 4 PrmType VazuSystemParamTypeType 1 key"},
        {QrySearchOrderParam::DESC, 9, "QrySearchOrderParam 1035 156: 148 PARAM10 VazuSearchOrderParam10Type 4 key"},
        {QrySearchOrderSuperUserSet::DESC, 53,
         "QrySearchOrderSuperUserSet 1089 568: 560 ACCEPTTIMESTAMP VazuBigTimeStampType 8 key"},
        {QryRspInfoField::DESC, 1, "QryRspInfoField ff02 16: 4 FieldID UINT16 2 key"},
    };
    for (const auto& [desc, index, expected] : cases) {
        const FieldDesc::Member m = desc.member(index);
        char text[256];
        std::snprintf(text, sizeof text, "%s %x %d: %d %s %s %d%s", desc.name(), desc.id(), desc.size(), m.offset,
                      m.name, m.type_name, m.size, m.is_key ? " key" : "");
        EXPECT_STREQ(text, expected);
    }
}

template <class Public>
void expect_layout_of(const FieldDesc& desc) {
    using Traits = KeloBase::RecordTraits<Public>;
    SCOPED_TRACE(desc.name());
    EXPECT_EQ(Traits::id, desc.id());
    ASSERT_EQ(std::ssize(Traits::members), desc.member_count());
    for (int i = 0; i < desc.member_count(); ++i) {
        EXPECT_EQ(Traits::members[i].offset, desc.member(i).offset);
        EXPECT_EQ(Traits::members[i].size, desc.member(i).size);
        EXPECT_EQ(Traits::members[i].type, desc.member(i).type);
    }
}

TEST(Dictionary, APublicStructureHasTheLayoutAndIdOfItsRecord) {
    expect_layout_of<CKELOVazuInputOrderField>(VazuInputOrderField::DESC);
    expect_layout_of<CKELOVazuQryOrderField>(QrySearchOrderParam::DESC);
    // Both names belong to a wire record and to a query; only the wire record Trade is public.
    expect_layout_of<CKELOVazuTradeField>(VazuTradeField::DESC);
    expect_layout_of<CKELOVazuSecurityField>(QrySearchSecuritySet::DESC);
}

template <class... Slices>
std::vector<int> ids_of(KeloBase::RecordList<Slices...>) {
    return {KeloBase::RecordTraits<Slices>::id...};
}

TEST(Dictionary, AWholeRecordListsItsSlicesWithTheBaseFirst) {
    EXPECT_EQ(ids_of(KeloBase::RecordTraits<KELOLEV1API::CKELOVazuMarketDataField>::Slices()),
              (std::vector{0x100c, 0x100d, 0x100e, 0x100f, 0x1010, 0x1011, 0x1012, 0x1013, 0x1014, 0x1015}));
    const std::vector<int> rapid = ids_of(KeloBase::RecordTraits<KELOLEV1API::VazuRapidMarketDataField>::Slices());
    ASSERT_EQ(rapid.size(), 26u);
    EXPECT_EQ(rapid.front(), 0xa001);
}

TEST(Dictionary, ARecordIsValidWhileAllItsDoublesAreFinite) {
    const std::pair<double, bool> cases[] = {{-0.0, true}, {DBL_MAX, true},   {DBL_TRUE_MIN, true},
                                             {NAN, false}, {INFINITY, false}, {-INFINITY, false}};
    for (const auto& [value, valid] : cases) {
        for (const auto member : {&VazuInsImcParamsField::ThresholdAmount, &VazuInsImcParamsField::PosAmt}) {
            VazuInsImcParamsField record{};
            record.*member = value;
            EXPECT_EQ(record.isvalid(), valid) << value;
        }
    }
    VazuOrderField order{};
    order.AcceptTimeStamp = -1;  // The bits of a NaN.
    EXPECT_TRUE(order.isvalid());
}

template <class Record>
void expect_ascending(const std::vector<Record>& records) {
    for (std::size_t a = 0; a < records.size(); ++a) {
        for (std::size_t b = 0; b < records.size(); ++b) {
            EXPECT_EQ(Record::compare(&records[a], &records[b]), (a > b) - (a < b)) << a << " against " << b;
        }
    }
}

TEST(Dictionary, RecordsAreOrderedByTheirKeysInDeclarationOrder) {
    // A text, whose bytes are unsigned, and then a signed number.
    expect_ascending<KELOSPAPI::VazuDelAppUserField>(
        {{"", 9}, {"A", -1}, {"A", 0}, {"A", 256}, {"AB", -9}, {"\xc1", 0}});
    // A character, which is signed.
    expect_ascending<KELOSPAPI::VazuReqDelSystemParamField>({{3, '\xc1'}, {2, '\0'}, {1, 'A'}});
}

TEST(Dictionary, OnlyTheTextsOfKeysAreCompared) {
    VazuInsUserField a{};
    VazuInsUserField b;
    std::memset(&b, 'x', sizeof b);
    std::strcpy(a.UserID, "trader");
    std::strcpy(b.UserID, "trader");
    EXPECT_EQ(VazuInsUserField::compare(&a, &b), 0);

    // Without a terminator the comparison ends with the member.
    std::memset(a.UserID, 'x', sizeof a.UserID);
    std::memset(b.UserID, 'x', sizeof b.UserID);
    EXPECT_EQ(VazuInsUserField::compare(&a, &b), 0);

    const VazuDelUserField keyless[] = {{"one"}, {"other"}};
    EXPECT_EQ(VazuDelUserField::compare(&keyless[0], &keyless[1]), 0);
}

}  // namespace
