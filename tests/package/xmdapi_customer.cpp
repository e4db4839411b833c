// A customer's program in C++11, built against the installed library. Its front is never there.

// First, so that it has to stand alone.
#include <xmdapi.h>

using namespace KELOLEV1API;

namespace {

struct Program : CKELOVazuXMdSpi {
    void OnRtnMarketData(CKELOVazuMarketDataField* snapshot) override { volume = snapshot->Volume; }
    long long volume = 0;
};

}  // namespace

int main() {
    Program program;
    char address[] = "tcp://127.0.0.1:1";
    char code[] = "600000";
    char* codes[] = {code};
    CKELOVazuReqUserLoginField login{};
    CKELOVazuXMdApi* api = CKELOVazuXMdApi::CreateVazuXMdApi('1', '1');
    api->RegisterSpi(&program);
    api->RegisterFront(address);
    const bool waits_for_init = api->ReqUserLogin(&login, 1) == -1;
    api->Init(nullptr);

    const bool works = api->ReqUserLogin(&login, 2) == 0 && api->SubscribeMarketData(codes, 1, '1') == -1;
    api->Release();
    return waits_for_init && works && *CKELOVazuXMdApi::GetApiVersion() != '\0' ? 0 : 1;
}
