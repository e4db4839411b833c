// mortal_customer FRONT FLOW_PATH: writes the OrderRef of every order return to standard output, until it is killed.

#include <unistd.h>

#include "traderapi.h"

using namespace KELOSTOCKAPI;

struct Listener : CKELOVazuTraderSpi {
    void OnFrontConnected() override {
        CKELOVazuReqUserLoginField login{};
        api->ReqUserLogin(&login, 1);
    }
    void OnRtnOrder(CKELOVazuOrderField* order) override {
        if (write(STDOUT_FILENO, &order->OrderRef, sizeof order->OrderRef) < 0) _exit(1);
    }

    CKELOVazuTraderApi* api = nullptr;
};

int main(int, char** argv) {
    Listener listener;
    listener.api = CKELOVazuTraderApi::CreateVazuTraderApi(argv[2]);
    listener.api->RegisterSpi(&listener);
    listener.api->RegisterFront(argv[1]);
    listener.api->SubscribePrivateTopic(RESUME_FROM_FILE);
    listener.api->Init();
    return listener.api->Join();
}
