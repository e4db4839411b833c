// mortal_customer FRONT FLOW_PATH: writes the OrderRef of every order return to standard output, until it is killed.

#include <unistd.h>

#include "library.h"

using namespace library;

struct Listener : Spi {
    void OnFrontConnected() override {
        FIELD(ReqUserLogin) login{};
        api->ReqUserLogin(&login, 1);
    }
    void OnRtnOrder(FIELD(Order) * order) override {
        if (write(STDOUT_FILENO, &order->OrderRef, sizeof order->OrderRef) < 0) _exit(1);
    }

    Api* api = nullptr;
};

int main(int, char** argv) {
    Listener listener;
    listener.api = create(argv[2]);
    listener.api->RegisterSpi(&listener);
    listener.api->RegisterFront(argv[1]);
    listener.api->SubscribePrivateTopic(RESUME_FROM_FILE);
    listener.api->Init();
    return listener.api->Join();
}
