// Prints one security's quotes as they come, from a front or from a multicast group, and subscribes again after a loss.
// It ends after so many quotes, or after half a minute without one.
//
// With the library installed in ~/kelo, as in the README:
//     g++ quotes.cpp -I ~/kelo/include -L ~/kelo/lib -lxmdapi -Wl,-rpath,$HOME/kelo/lib -pthread
//
// All work is done in the callbacks, on the library's thread. The main thread only waits for the end.

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <sstream>
#include <stdexcept>
#include <string>

#include "xmdapi.h"

using namespace KELOLEV1API;

namespace {

const char USAGE[] =
    "usage: KELO_PASSWORD=... quotes --front tcp://HOST:PORT --account ID --account-type CODE\n"
    "           --exchange CODE --security ID --count NUMBER\n"
    "   or: quotes --group udp://GROUP:PORT --interface ADDRESS --exchange CODE --security ID --count NUMBER\n"
    "A CODE is one character from your broker's documentation.\n";

// The command line: pairs of a name and its value. What is missing or does not fit throws.
class Arguments {
public:
    Arguments(int argc, char** argv) {
        if (argc % 2 == 0) throw std::invalid_argument("every argument is a name and a value");
        for (int i = 1; i < argc; i += 2) values_[argv[i]] = argv[i + 1];
        if (const char* password = std::getenv("KELO_PASSWORD")) values_["KELO_PASSWORD"] = password;
    }

    bool has(const std::string& name) const { return values_.count(name) != 0; }

    std::string text(const std::string& name) const {
        if (!has(name)) throw std::invalid_argument(name + " is missing");
        return values_.at(name);
    }

    template <std::size_t SIZE>
    void read(const std::string& name, char (&member)[SIZE]) const {
        if (text(name).size() >= SIZE) throw std::invalid_argument(name + " is too long");
        std::strcpy(member, text(name).c_str());
    }

    template <class NumberOrCode>
    void read(const std::string& name, NumberOrCode& member) const {
        std::istringstream value(text(name));
        if (!(value >> member) || value.peek() != EOF) throw std::invalid_argument(name + " makes no sense");
    }

private:
    std::map<std::string, std::string> values_;
};

struct Settings {
    explicit Settings(const Arguments& arguments) : from_group(arguments.has("--group")) {
        if (from_group) {
            address = arguments.text("--group");
            interface_ip = arguments.text("--interface");
        } else {
            address = arguments.text("--front");
            arguments.read("--account", login.LogInAccount);
            arguments.read("--account-type", login.LogInAccountType);
            arguments.read("KELO_PASSWORD", login.Password);
        }
        arguments.read("--exchange", subject.ExchangeID);
        arguments.read("--security", subject.SecurityID);
        arguments.read("--count", count);
    }

    bool from_group;
    std::string address;
    std::string interface_ip;
    CKELOVazuReqUserLoginField login = {};  // a group needs the login too, but checks nothing
    CKELOVazuSpecificSecurityField subject = {};
    int count = 0;
};

// The library can refuse a request when the connection is lost already; all begins again with the next one.
void check(const char* what, int result) {
    if (result != 0) std::printf("%s not sent: no connection\n", what);
}

class Quotes : private CKELOVazuXMdSpi {
public:
    explicit Quotes(const Settings& settings)
        : settings_(settings), api_(CKELOVazuXMdApi::CreateVazuXMdApi(settings.from_group ? '2' : '1', '1')) {
        api_->RegisterSpi(this);
        if (settings_.from_group) {
            api_->RegisterMulticast(&settings_.address[0], &settings_.interface_ip[0], nullptr);
        } else {
            api_->RegisterFront(&settings_.address[0]);
        }
        api_->Init(nullptr);
    }

    // Release waits for a running callback, so the mutex must be free. No callback comes afterwards.
    ~Quotes() override { api_->Release(); }

    // The library tries a wrong or dead address silently and for ever: only a limit of our own tells.
    bool run() {
        Lock lock(mutex_);
        while (printed_ < settings_.count && !refused_) {
            const int before = printed_;
            if (!news_.wait_for(lock, std::chrono::seconds(30), [&] { return printed_ > before || refused_; })) {
                std::printf("no quote from %s for half a minute\n", settings_.address.c_str());
                return false;
            }
        }
        return !refused_;
    }

private:
    using Lock = std::unique_lock<std::mutex>;

    // Every connection begins without a login and without subscriptions: these three steps come after each loss too.
    void OnFrontConnected() override { check("login", api_->ReqUserLogin(&settings_.login, 1)); }

    void OnRspUserLogin(CKELOVazuRspUserLoginField*, CKELOVazuRspInfoField* info, int) override {
        if (!taken("login", *info)) return;
        char* codes[] = {settings_.subject.SecurityID};
        check("subscription", api_->SubscribeMarketData(codes, 1, settings_.subject.ExchangeID));
    }

    void OnRspSubMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField* info) override {
        if (taken("subscription", *info)) std::printf("subscribed to %s\n", settings_.subject.SecurityID);
    }

    void OnFrontDisconnected(int reason) override {
        std::printf("connection lost: %s\n", reason == -15 ? "closed by the front" : "broken or silent");
    }

    // Always the whole snapshot; what was never sent is zero. While this runs, later quotes wait: keep it short.
    void OnRtnMarketData(CKELOVazuMarketDataField* quote) override {
        const Lock lock(mutex_);
        if (printed_ >= settings_.count) return;
        std::printf("%s: bid %.2f, ask %.2f, last %.2f, volume %lld\n", quote->SecurityID, quote->BidPrice1,
                    quote->AskPrice1, quote->LastPrice, quote->Volume);
        ++printed_;
        news_.notify_one();
    }

    // Whether the platform took a request. Its texts are in GBK: read them through `iconv -f GBK`.
    bool taken(const char* what, const CKELOVazuRspInfoField& info) {
        if (info.ErrorID == 0) return true;
        std::printf("%s refused: error %d, %s\n", what, info.ErrorID, info.ErrorMsg);
        const Lock lock(mutex_);
        refused_ = true;
        news_.notify_one();
        return false;
    }

    Settings settings_;
    CKELOVazuXMdApi* const api_;

    std::mutex mutex_;  // guards all below
    std::condition_variable news_;
    int printed_ = 0;
    bool refused_ = false;
};

}  // namespace

int main(int argc, char** argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    try {
        const Settings settings(Arguments(argc, argv));
        Quotes program(settings);
        return program.run() ? 0 : 1;
    } catch (const std::invalid_argument& mistake) {
        std::fprintf(stderr, "%s\n%s", mistake.what(), USAGE);
        return 2;
    }
}
