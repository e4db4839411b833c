// A customer's program in C++11, built against the installed library. A socket that listens is front enough for it.

// First, so that it has to stand alone.
#include <sptraderapi.h>

#include <netinet/in.h>
#include <sys/socket.h>

#include <chrono>
#include <future>
#include <string>

using namespace KELOSPAPI;

namespace {

struct Program : CKELOVazuSPTraderSpi {
    void OnFrontConnected() override { connected.set_value(); }
    std::promise<void> connected{};
};

int listening_port() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(0x7f000001);
    sockaddr* name = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    if (bind(fd, name, size) != 0 || listen(fd, 1) != 0 || getsockname(fd, name, &size) != 0) return 0;
    return ntohs(address.sin_port);
}

}  // namespace

int main() {
    Program program;
    std::future<void> connected = program.connected.get_future();
    std::string address = "tcp://127.0.0.1:" + std::to_string(listening_port());
    CKELOVazuSPTraderApi* api = CKELOVazuSPTraderApi::CreateVazuSPTraderApi();
    api->RegisterSpi(&program);
    api->RegisterFront(&address[0]);
    api->SubscribePrivateTopic(RESUME_FROM_NOW);
    api->Init();

    CKELOVazuSPReqUserLoginField login{};
    CKELOVazuSPInputOrderField order{};
    const bool works = connected.wait_for(std::chrono::seconds(20)) == std::future_status::ready &&
                       api->ReqUserLogin(&login, 1) == 0 && api->ReqOrderInsert(&order, 2) == -1;
    api->Release();
    return works && *CKELOVazuSPTraderApi::GetApiVersion() != '\0' ? 0 : 1;
}
