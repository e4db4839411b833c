// All libraries in one process, each with every chance to take another's names, or this program's, for its own.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/xattr.h>

#include <array>
#include <future>

#include "front/group.h"
#include "front/tradingfront.h"
#include "sptraderapi.h"
#include "support/eventually.h"
#include "support/temporaryfolder.h"
#include "traderapi.h"
#include "utils/errorquery.h"
#include "xmdapi.h"

[[gnu::visibility("default")]] std::span<const ErrorText> library_error_texts() {
    static constexpr ErrorText TEXTS[] = {{3, '0', "the program's own"}};
    return TEXTS;
}

namespace {

using Starts = std::array<std::optional<std::uint32_t>, 2>;

struct Sight {
    std::string error_text;
    Starts starts;  ///< Where a trader goes on in the private and the public flow.
};

/// Logs in to a front that has one package in each flow and refuses the query for exchanges with the error 3.
/// `EXT_ROUTE` is the factory's last argument, where it has that.
template <class Api, class Spi, class Login, class Filter, class Row, class Info, const front::Dialect& (*Dialect)(),
          auto RESUME, auto... EXT_ROUTE>
Sight use_trader(void* factory, const char* flow_path) {
    using Factory = Api* (*)(const char*, bool, char, const char*, decltype(EXT_ROUTE)...);
    struct Program : Spi {
        void OnFrontConnected() override {
            Login login{};
            api->ReqUserLogin(&login, 1);
        }
        void OnRspQryExchange(Row*, Info* info, int, bool) override { text.set_value(info->ErrorMsg); }

        Api* api = nullptr;
        std::promise<std::string> text;
    } program;

    front::TradingFront front(Dialect());
    front.query().on_query([&](const front::Query& query) { front.query().send_error(query, 3); });
    for (const int flow : {front::PRIVATE, front::PUBLIC}) front.tcp().publish(flow, front::root(0x7777));
    std::future<std::string> text = program.text.get_future();
    program.api = reinterpret_cast<Factory>(factory)(flow_path, false, '0', nullptr, EXT_ROUTE...);
    program.api->RegisterSpi(&program);
    program.api->SubscribePrivateTopic(RESUME);
    program.api->SubscribePublicTopic(RESUME);
    program.api->RegisterFront(front.address().data());
    program.api->Init();
    Filter filter{};
    const bool answered = eventually([&] { return program.api->ReqQryExchange(&filter, 2) == 0; }) &&
                          text.wait_for(front::PATIENCE) == std::future_status::ready &&
                          front.tcp().wait_subscribed(front::PRIVATE) && front.tcp().wait_subscribed(front::PUBLIC);
    const Starts starts{front.tcp().subscription(front::PRIVATE), front.tcp().subscription(front::PUBLIC)};
    program.api->Release();
    return {answered ? text.get() : "no answer", starts};
}

/// Logs in to a group, which the library answers itself.
Sight use_market_data(void* factory, const char* /*flow_path*/) {
    using namespace KELOLEV1API;
    struct Program : CKELOVazuXMdSpi {
        void OnRspUserLogin(CKELOVazuRspUserLoginField*, CKELOVazuRspInfoField* info, int) override {
            text.set_value(info->ErrorMsg);
        }

        std::promise<std::string> text;
    } program;

    const front::Group group;
    std::future<std::string> text = program.text.get_future();
    CKELOVazuXMdApi* api = reinterpret_cast<decltype(&CKELOVazuXMdApi::CreateVazuXMdApi)>(factory)('2', '1');
    api->RegisterSpi(&program);
    api->RegisterMulticast(group.address().data(), std::string(front::LOOPBACK).data(), nullptr);
    api->Init(nullptr);
    CKELOVazuReqUserLoginField login{};
    const bool answered = eventually([&] { return api->ReqUserLogin(&login, 1) == 0; }) &&
                          text.wait_for(front::PATIENCE) == std::future_status::ready;
    api->Release();
    return {answered ? text.get() : "no answer", {}};
}

namespace Stock = KELOSTOCKAPI;
namespace Options = KELOSPAPI;

const struct {
    const char* file;
    const char* factory;
    Sight (*use)(void* factory, const char* flow_path);
    const char* error_text;
} LIBRARIES[] = {
    {TRADERAPI_FILE, "_ZN12KELOSTOCKAPI18CKELOVazuTraderApi19CreateVazuTraderApiEPKcbcS2_b",
     use_trader<Stock::CKELOVazuTraderApi, Stock::CKELOVazuTraderSpi, Stock::CKELOVazuReqUserLoginField,
                Stock::CKELOVazuQryExchangeField, Stock::CKELOVazuExchangeField, Stock::CKELOVazuRspInfoField,
                front::stock, Stock::RESUME_FROM_FILE, false>,
     "ZEQ:\xCD\xA8\xD0\xC5\xB4\xED\xCE\xF3"},
    {SPTRADERAPI_FILE, "_ZN9KELOSPAPI20CKELOVazuSPTraderApi21CreateVazuSPTraderApiEPKcbcS2_",
     use_trader<Options::CKELOVazuSPTraderApi, Options::CKELOVazuSPTraderSpi, Options::CKELOVazuSPReqUserLoginField,
                Options::CKELOVazuSPQryExchangeField, Options::CKELOVazuSPExchangeField,
                Options::CKELOVazuSPRspInfoField, front::options, Options::RESUME_FROM_FILE>,
     "REZUV:\xCD\xA8\xD0\xC5\xB4\xED\xCE\xF3"},
    {XMDAPI_FILE, "_ZN11KELOLEV1API15CKELOVazuXMdApi16CreateVazuXMdApiERKcS2_", use_market_data,
     "ZEQ:\xD5\xFD\xC8\xB7"},
};

class SideBySide : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_NE(dlsym(RTLD_DEFAULT, "_Z19library_error_textsv"), nullptr) << "this program must offer its table";
        EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(3, '0'), "the program's own");
        for (const auto& each : LIBRARIES) ASSERT_NE(dlopen(each.file, RTLD_NOW | RTLD_GLOBAL), nullptr) << dlerror();
    }

    /// All share one flow directory.
    Sight use(const auto& library) { return library.use(dlsym(RTLD_DEFAULT, library.factory), folder.path().c_str()); }

    const TemporaryFolder folder;
};

TEST_F(SideBySide, EachLibraryKeepsItsOwnErrorTexts) {
    for (const auto& library : LIBRARIES) EXPECT_EQ(use(library).error_text, library.error_text) << library.file;
    EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(3, '0'), "the program's own");
}

TEST_F(SideBySide, NoTraderGoesOnAtTheOthersPositions) {
    if (setxattr(folder.path().c_str(), "user.probe", "", 0, 0) != 0) GTEST_SKIP() << "no extended attributes here";
    const auto& stock = LIBRARIES[0];
    const auto& options = LIBRARIES[1];
    ASSERT_TRUE(eventually([&] { return use(stock).starts == Starts{1, 1}; }));
    EXPECT_EQ(use(options).starts, (Starts{0, 0}));
}

}  // namespace
