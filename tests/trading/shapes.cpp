#include "trading/shapes.h"

#include <algorithm>
#include <cctype>
#include <sstream>

using namespace front;

namespace {

// clang-format off
constexpr std::pair<View, View> RECORDS[] = {
    {"ConditionOrder",
     "c 16 16 11 31 ccccdiccc 9 c 21 ciii 33 icccdiiii 31 cdii 31 i 9 c 81 16 9 9 9 9 16 9 ii 11 11 16 21"},
    {"ConnectionInfo", "i 16 i 16 i 21"},
    {"InputCondOrderAction", "iciiiiccii 33 i"},
    {"InputCondOrder", "ic 16 16 11 31 ccccdiccc 9 c 21 ciii 33 icccdiiii 31 cdii 31"},
    {"InputNegoOrderAction", "ic 21 c 21 c 33 i"},
    {"InputNegoOrder", "ic 16 16 11 31 cdi 17 65 17 11 21 c 33 i"},
    {"InputNodeFundAssignment", "i 11 21 c 16 ididididid"},
    {"InputOrderActionEx", "iciii 21 ci 21 c 33 i 31"},
    {"InputOrderAction", "iciii 21 ci 21 c 33 i"},
    {"InputOrderEx", "ic 16 16 11 31 cdiccccic 21 c 9 c 21 ci 33 ii"},
    {"InputOrder", "ic 16 16 11 31 cdiccccic 21 c 9 c 21 ci 33 i"},
    {"InputTransferFund", "i 11 21 cicdc 41 41 i 21 cdi"},
    {"InputTransferPosition", "16 16 c 11 31 icicici"},
    {"InquiryTradeConcentration", "icc 31 16 16 21 11 dd"},
    {"MarketStatus", "cc"},
    {"NegoOrder", "c 16 16 11 31 cdi 17 65 17 11 c 33 iiii 13 21 cc 81 ii 9 16 9 9 9 16 9 11 21 c 11 11 16 21"},
    {"NegoTrade", "c 11 16 16 11 31 21 c 21 13 di 9 9 9 11 21 c 11 11"},
    {"Order",
     "c 16 16 11 31 ccccdic 9 cc 33 iiiii 13 21 cc 81 ii 9 16 9 9 9 16 9 11 21 c 11 dc 11 c 17 c 21 16 21 "
     "didddl"},
    {"PeripheryTransferFund", "iiiic 11 21 cd 16 21 c 9 9 9 9 21 81 16"},
    {"PeripheryTransferPosition", "iiiiccc 16 16 11 31 iii 9 21 c 9 9 9 9 21 81 i"},
    {"ReqInputDeviceSerial", "i 16 129 129 c"},
    {"ReqInquiryBankAccountFund", "i 11 21 cc 41"},
    {"ReqInquiryJZFund", "21 ci 11"},
    {"ReqInquiryMaxOrderVolume", "ic 31 16 16 11 ccccdci 21 c"},
    {"ReqInquiryNodeFundAssignment", "11 21 cii"},
    {"ReqModifyOpenPosCost", "ic 16 16 11 31 d"},
    {"ReqUserLogin", "i 21 c 11 c 41 11 33 256 16 16 21 c 41 129 129 ci 16 16 21"},
    {"RspInputDeviceSerial", "i 16"},
    {"RspInquiryBankAccountFund", "i 11 21 cc 31 d"},
    {"RspInquiryJZFund", "21 cddi 11"},
    {"RspInquiryMaxOrderVolume", "ic 31 16 16 11 ccccdci 21 c"},
    {"RspInquiryNodeFundAssignment", "i 11 21 c 16 ididididid"},
    {"RspUserLogin", "i 11 21 ciiiii 9 41 9 16 81 cii 9 i 129 16 16 21 iiii"},
    {"Trade", "c 11 16 16 11 31 21 c 21 13 di 9 9 9 11 i 21 c"},
    {"TradingNotice", "i 9 9 16 16 501 16"},
    {"TransferFund", "iiii 11 21 ccdc 16 9 9 31 c 16 ic 16 21 16"},
    {"TransferPosition", "iiii 16 16 c 11 c 31 9 cciiiic 16 9 9 16 21 i"},
    {"UserLogout", "i 16"},
    {"UserPasswordUpdate", "16 41 41 i"},
};

constexpr QueryFacts QUERIES[] = {
    {"Exchange", 0x1001, 0x1002, "c", "c 61 9 c"},
    {"Security", 0x1005, 0x1006, "c 31 c", "9 c 31 81 81 31 cccciiiiiiiiiiiiiiiiiiid 9 dlddddidddi"},
    {"IPOInfo", 0x100b, 0x100c, "c 31", "c 31 cccdc 81 31 81 iiic 9 dl"},
    {"User", 0x1017, 0x1018, "16 c", "16 81 c 11 ic 9 9 iiiii"},
    {"Investor", 0x101f, 0x1020, "16", "16 c 81 c 51 9 9 c 41 41 41 61 21 101 21 cci 513"},
    {"ShareholderAccount", 0x1023, 0x1024, "16 cc 11 c", "16 c 11 ccii"},
    {"RationalInfo", 0x10df, 0x10e0, "c 31", "9 c 31 dccc 81 31 81 iii"},
    {"Order", 0x1035, 0x1036, "c 16 16 31 11 21 9 9 33 ii",
     "c 16 16 11 31 ccccdic 9 cc 33 iiiii 13 21 cc 81 ii 9 16 9 9 9 16 9 11 21 c 11 dc 11 c 17 c 21 16 21 "
     "didddl"},
    {"OrderAction", 0x1039, 0x103a, "c 16 16 11 13 13 33 i",
     "ciii 21 c 13 c 33 i 11 16 16 11 13 16 9 9 9 c 81 iiii 21 c 11 16 21"},
    {"Trade", 0x103b, 0x103c, "c 16 16 31 11 21 9 9", "c 11 16 16 11 31 21 c 21 11 13 di 9 9 9 21 ci",
     "0 1 2 3 4 5 6 7 8 10 11 12 13 14 15 9 18 16 17"},
    {"TradingAccount", 0x103f, 0x1040, "16 c 21 c 11", "11 21 cdddddddddddddc 16 c 31 dddddd 16"},
    {"Position", 0x1043, 0x1044, "c 16 16 31 11", "c 16 16 c 11 9 31 81 iiiiiiiiddiiidiiiiiididdddiddddiidddidddii"},
    {"TradingFee", 0x105f, 0x1060, "c", "ccc 31 cdddddddddddddddddddddddddddddd"},
    {"InvestorTradingFee", 0x1061, 0x1062, "16 c 11", "16 ccc 31 ccdddddd 11 c"},
    {"IPOQuota", 0x1065, 0x1066, "16 cc 11", "16 cc 11 ll"},
    {"OrderFundDetail", 0x1067, 0x1068, "c 16 16 31 21", "16 31 c 9 21 11 13 16 21 dddddddddddddddidd"},
    {"FundTransferDetail", 0x1068, 0x1069, "11 21 c 16 c", "iiii 21 ccdcc 16 9 9 81 11 c 31 16 21 16 65 ic 21 16 21 c"},
    {"PositionTransferDetail", 0x1069, 0x106a, "c 16 11 31 c 16", "iiii 16 c 11 c 31 9 ccciiii 16 9 9 16 81 16 21 i"},
    {"PeripheryPositionTransferDetail", 0x10b4, 0x10b5, "c 16 11 31 c 16",
     "iiiiccc 16 16 11 31 iiii 9 21 c 9 9 9 9 21 81"},
    {"PeripheryFundTransferDetail", 0x10e0, 0x10e1, "16 11 21 cc", "iiii 11 21 ccd 16 c 21 9 9 9 9 21 81 16"},
    {"BondConversionInfo", 0x10a4, 0x10a5, "c 31", "cc 31 31 diii 9 9 81"},
    {"BondPutbackInfo", 0x10a5, 0x10a6, "c 31", "cc 31 31 81 diii 9 9 9 9"},
    {"InvestorCondOrderLimitParam", 0x10b7, 0x10b8, "16", "16 ii"},
    {"ConditionOrder", 0x10b9, 0x10ba, "c 16 16 31 11 i 9 9 33 i",
     "c 16 16 11 31 ccccdiccc 9 ii 33 icccdiiii 31 cdii 31 i 9 c 81 16 9 9 9 9 16 9 ii 11 11 c 21 ci 16 21",
     "0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 48 49 50 51 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 "
     "34 35 36 37 38 39 40 41 42 43 44 45 46 47 52 53"},
    {"CondOrderAction", 0x10bb, 0x10bc, "c 16 16 11 ii 33 i", "ciiiiccii 33 iiii 11 16 16 11 16 9 9 16 21"},
    {"TradingNotice", 0x10c8, 0x10c9, "16 9 9 9 9", "i 9 9 16 16 501 16"},
    {"IPONumberResult", 0x10cb, 0x10cc, "16 31 c 11", "31 c 11 c 9 81 c 31 i 16"},
    {"IPOMatchNumberResult", 0x10cc, 0x10cd, "16 31 c 11 31", "31 c 11 31 c 9 81 cidd 16"},
    {"ShareholderSpecPrivilege", 0x10d8, 0x10d9, "16 c 11 ccc", "c 11 ccci 16"},
    {"Market", 0x1066, 0x1067, "cc", "c 61 cc"},
    {"ETFFile", 0x1007, 0x1008, "c 31 31", "9 c 31 31 iddddddc 81"},
    {"ETFBasket", 0x1009, 0x100a, "c 31 31", "9 c 31 31 81 icdddcc"},
    {"InvestorPositionLimit", 0x10da, 0x10db, "c 16 31", "c 16 31 iiiiiiiiiiiiiiiiiiiiiiii 16"},
    {"ImcParams", 0x10d5, 0x10d6, "c", "ciddi"},
    {"ImcExchangeRate", 0x10d6, 0x10d7, "ccc", "ccdddc"},
    {"HKPriceTickInfo", 0x10d7, 0x10d8, "cc", "cicdddc"},
    {"LofFundInfo", 0x10e3, 0x10e4, "c 31 31", "c 31 31 ciiiid"},
    {"PledgePosition", 0x10a1, 0x10a2, "16 31 cc 11 16", "31 16 16 cc 11 9 iiiiii"},
    {"PledgeInfo", 0x10a2, 0x10a3, "c 31", "cc 31 31 81 31 diiiiii"},
    {"SystemNodeInfo", 0x10e2, 0x10e3, "i", "i 33 i"},
    {"StandardBondPosition", 0x10a6, 0x10a7, "16 31 cc 11 16", "31 16 16 cc 11 9 iii"},
    {"PrematurityRepoOrder", 0x10ad, 0x10ae, "16 31 cc 11 16 13 ccc 21", "cc 16 11 16 9 9 13 31 81 cccidd 21 dd"},
    {"NegoOrder", 0x10e4, 0x10e5, "c 16 16 31 11 21 9 9 33 i",
     "c 16 16 11 31 cdi 17 65 17 11 c 33 iiii 13 21 cc 81 ii 9 16 9 9 9 16 9 11 21 c 11 11 16 21"},
    {"NegoOrderAction", 0x10e6, 0x10e7, "c 16 16 11 13 13 33 i",
     "c 16 16 11 c 13 21 21 13 c 33 i 11 16 9 9 9 c 81 iii 11 16 21"},
    {"NegoTrade", 0x10e8, 0x10e9, "c 16 16 31 11 21 9 9", "c 11 16 16 11 31 21 c 21 13 di 9 9 9 11 21 c 11 11"},
    {"NegotiationParam", 0x10ea, 0x10eb, "c 31", "c 31 iiiddddi"},
    {"PublicOfferedFundInfo", 0x10eb, 0x10ec, "c 31 16", "c 31 16 11 11"},
    {"PublicOfferedFundTradeDetail", 0x10ef, 0x10f0, "c 31 16 ii",
     "c 11 c 31 31 c 21 11 13 21 iiddddd 9 9 16 11 11 ic 11 11"},
    {"TenderInfo", 0x10f3, 0x10f4, "c 31 11 31", "c 31 11 81 31 81 ccdiii 9 9"},
    {"AdditionalOfferingInfo", 0x10f6, 0x10f7, "c 31", "c 31 81 ccddiii 9 9 l"},
    {"AdditionalOfferingQuota", 0x10f9, 0x10fa, "c 31 11 16", "c 11 31 16 ii"},
};
// clang-format on

}  // namespace

Shape shape_of(View record) {
    const auto found = std::ranges::find(RECORDS, record, &std::pair<View, View>::first);
    if (found == std::end(RECORDS)) throw std::out_of_range("no shape for " + std::string(record));
    return Shape(found->second);
}

std::span<const QueryFacts> stock_queries() { return QUERIES; }

Shape::Shape(View members) {
    std::istringstream words{std::string(members)};
    for (std::string word; words >> word;) {
        if (std::isdigit(word[0])) {
            add(std::stoul(word), true);
        } else {
            for (const char kind : word) add(kind == 'c' ? 1 : kind == 'h' ? 2 : kind == 'i' ? 4 : 8, false);
        }
    }
}

void Shape::add(std::size_t size, bool is_text) {
    const std::size_t alignment = is_text ? 1 : size;
    members_.push_back({(end_ + alignment - 1) / alignment * alignment, size, is_text});
    end_ = members_.back().offset + size;
    alignment_ = std::max(alignment_, alignment);
}

std::vector<Bytes> Shape::dirty_records() const {
    std::vector<Bytes> records{junk(size(), 1), junk(size(), 2)};
    for (Bytes& record : records) std::ranges::replace(record, '\0', '?');
    for (const Member& member : members_) {
        if (member.is_text) records[1][member.offset + member.offset % (member.size - 1)] = '\0';
    }
    return records;
}

Bytes Shape::cleaned(View record) const {
    Bytes image = zeros(size());
    for (const Member& member : members_) {
        View value = record.substr(member.offset, member.size);
        if (member.is_text) value = value.substr(0, std::min(value.find('\0'), member.size - 1));
        image.replace(member.offset, value.size(), value);
    }
    return image;
}

Bytes Shape::terminated(Bytes record) const {
    for (const Member& member : members_) {
        if (member.is_text) record.at(member.offset + member.size - 1) = '\0';
    }
    return record;
}

Bytes Shape::picked(View record, View indexes) const {
    Shape target("");
    Bytes result;
    std::istringstream numbers{std::string(indexes)};
    for (std::size_t index; numbers >> index;) {
        const Member& member = members_.at(index);
        target.add(member.size, member.is_text);
        result.resize(target.members_.back().offset);
        result += record.substr(member.offset, member.size);
    }
    result.resize(target.size());
    return result;
}
