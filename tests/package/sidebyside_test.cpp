// All libraries in one process, each with every chance to take another's names, or this program's, for its own.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <future>

#include "front/group.h"
#include "front/tradingfront.h"
#include "sptraderapi.h"
#include "support/eventually.h"
#include "traderapi.h"
#include "utils/errorquery.h"
#include "xmdapi.h"

[[gnu::visibility("default")]] std::span<const ErrorText> library_error_texts() {
    static constexpr ErrorText TEXTS[] = {{3, '0', "the program's own"}};
    return TEXTS;
}

namespace {

/// Logs in to a front that refuses the query for exchanges with the error 3, and returns the text of that.
/// `EXT_ROUTE` is the factory's last argument, where it has that.
template <class Api, class Spi, class Login, class Filter, class Row, class Info, const front::Dialect& (*Dialect)(),
          auto... EXT_ROUTE>
std::string trader_error_text(void* factory) {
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
    std::future<std::string> text = program.text.get_future();
    program.api = reinterpret_cast<Factory>(factory)(nullptr, false, '0', nullptr, EXT_ROUTE...);
    program.api->RegisterSpi(&program);
    program.api->RegisterFront(front.address().data());
    program.api->Init();
    Filter filter{};
    const bool answered = eventually([&] { return program.api->ReqQryExchange(&filter, 2) == 0; }) &&
                          text.wait_for(front::PATIENCE) == std::future_status::ready;
    program.api->Release();
    return answered ? text.get() : "no answer";
}

/// Logs in to a group, and returns the text of the library's own answer.
std::string market_data_error_text(void* factory) {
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
    return answered ? text.get() : "no answer";
}

namespace Stock = KELOSTOCKAPI;
namespace Options = KELOSPAPI;

const struct {
    const char* file;
    const char* factory;
    std::string (*error_text)(void* factory);
    const char* expected;
} LIBRARIES[] = {
    {TRADERAPI_FILE, "_ZN12KELOSTOCKAPI18CKELOVazuTraderApi19CreateVazuTraderApiEPKcbcS2_b",
     trader_error_text<Stock::CKELOVazuTraderApi, Stock::CKELOVazuTraderSpi, Stock::CKELOVazuReqUserLoginField,
                       Stock::CKELOVazuQryExchangeField, Stock::CKELOVazuExchangeField, Stock::CKELOVazuRspInfoField,
                       front::stock, false>,
     "ZEQ:\xCD\xA8\xD0\xC5\xB4\xED\xCE\xF3"},
    {SPTRADERAPI_FILE, "_ZN9KELOSPAPI20CKELOVazuSPTraderApi21CreateVazuSPTraderApiEPKcbcS2_",
     trader_error_text<Options::CKELOVazuSPTraderApi, Options::CKELOVazuSPTraderSpi,
                       Options::CKELOVazuSPReqUserLoginField, Options::CKELOVazuSPQryExchangeField,
                       Options::CKELOVazuSPExchangeField, Options::CKELOVazuSPRspInfoField, front::options>,
     "REZUV:\xCD\xA8\xD0\xC5\xB4\xED\xCE\xF3"},
    {XMDAPI_FILE, "_ZN11KELOLEV1API15CKELOVazuXMdApi16CreateVazuXMdApiERKcS2_", market_data_error_text,
     "ZEQ:\xD5\xFD\xC8\xB7"},
};

TEST(SideBySide, EachLibraryKeepsItsOwnErrorTexts) {
    ASSERT_NE(dlsym(RTLD_DEFAULT, "_Z19library_error_textsv"), nullptr) << "this program must offer its table";
    EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(3, '0'), "the program's own");
    for (const auto& library : LIBRARIES) ASSERT_NE(dlopen(library.file, RTLD_NOW | RTLD_GLOBAL), nullptr) << dlerror();

    for (const auto& library : LIBRARIES) {
        void* factory = dlsym(RTLD_DEFAULT, library.factory);
        ASSERT_NE(factory, nullptr) << library.file;
        EXPECT_EQ(library.error_text(factory), library.expected) << library.file;
    }
    EXPECT_STREQ(ErrorQuery::get_instance()->get_error_msg(3, '0'), "the program's own");
}

}  // namespace
