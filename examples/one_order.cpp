// Logs in, sends one order, cancels what is left after its first trade or ten seconds, and asks how things stand.
// CODES are seven characters that your broker documents: account type, exchange, direction, price type,
// time condition, volume condition, and the action flag that cancels.
// clang-format off
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "traderapi.h"

using namespace KELOSTOCKAPI;
using Info = CKELOVazuRspInfoField;
#define SET(member, text) snprintf(member, sizeof member, "%s", text)

static CKELOVazuTraderApi* api;
static CKELOVazuReqUserLoginField login;
static CKELOVazuInputOrderField order;
static CKELOVazuInputOrderActionField cancel;
static std::atomic<bool> logged_in, taken, traded, cancel_taken, ended;

// Waits ten seconds at most for a callback to raise the flag, and takes it down.
static bool await(std::atomic<bool>& flag) {
    for (int i = 0; i < 1000 && !flag; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return flag.exchange(false);
}
static bool tell(const char* what, Info* info) {
    printf(info->ErrorID == 0 ? "%s: ok\n" : "%s: error %d %s\n", what, info->ErrorID, info->ErrorMsg);
    return info->ErrorID == 0;
}
template <class Filter> bool ask(int (CKELOVazuTraderApi::*query)(Filter*, int), const char* heading) {
    Filter all = {};
    printf("\n%s\n", heading);
    return (api->*query)(&all, 4) == 0 && await(ended);
}

struct Listener : CKELOVazuTraderSpi {
    void OnFrontConnected() override { api->ReqUserLogin(&login, 1); }
    void OnFrontDisconnected(int reason) override { printf("disconnected (%d)\n", reason); }
    void OnRspUserLogin(CKELOVazuRspUserLoginField*, Info* info, int) override { logged_in = tell("login", info); }
    void OnRspOrderInsert(CKELOVazuInputOrderField* input, Info* info, int) override {
        SET(cancel.OrderSysID, input->OrderSysID);
        taken = tell("order", info);
    }
    void OnRspOrderAction(CKELOVazuInputOrderActionField*, Info* i, int) override { cancel_taken = tell("cancel", i); }
    void OnRtnOrder(CKELOVazuOrderField* o) override {
        printf("order %s: %d traded, %d cancelled\n", o->OrderSysID, o->VolumeTraded, o->VolumeCanceled);
    }
    void OnRtnTrade(CKELOVazuTradeField* t) override {
        printf("trade %s: %d at %.2f\n", t->TradeID, t->Volume, t->Price);
        traded = true;
    }
    void OnRspQryOrder(CKELOVazuOrderField* o, Info* info, int, bool is_last) override {
        if (is_last) ended = info->ErrorID == 0 || tell("query", info);
        else printf("%-6s %-9s %7.2f %7d %7d\n", o->OrderSysID, o->SecurityID, o->LimitPrice, o->VolumeTotalOriginal,
                    o->VolumeTraded);
    }
    void OnRspQryTrade(CKELOVazuTradeField* t, Info* info, int, bool is_last) override {
        if (is_last) ended = info->ErrorID == 0 || tell("query", info);
        else printf("%-6s %-9s %7.2f %7d\n", t->TradeID, t->SecurityID, t->Price, t->Volume);
    }
    void OnRspQryPosition(CKELOVazuPositionField* p, Info* info, int, bool is_last) override {
        if (is_last) ended = info->ErrorID == 0 || tell("query", info);
        else printf("%-9s %8d %10.2f\n", p->SECURITYID, p->CURRENTPOSITION, p->TOTALPOSCOST);
    }
} listener;

int main(int argc, char** argv) {
    if (argc != 8 || strlen(argv[7]) != 7 || !getenv("KELO_PASSWORD")) {
        fputs("usage: KELO_PASSWORD=... one_order FRONT ACCOUNT SHAREHOLDER SECURITY PRICE VOLUME CODES\n", stderr);
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, 0);
    const char* code = argv[7];
    SET(login.LogInAccount, argv[2]), SET(login.Password, getenv("KELO_PASSWORD")), login.LogInAccountType = code[0];
    SET(order.InvestorID, argv[2]), SET(order.ShareholderID, argv[3]), SET(order.SecurityID, argv[4]);
    order.LimitPrice = atof(argv[5]), order.VolumeTotalOriginal = atoi(argv[6]);
    order.ExchangeID = cancel.ExchangeID = code[1], order.Direction = code[2], order.OrderPriceType = code[3];
    order.TimeCondition = code[4], order.VolumeCondition = code[5], cancel.ActionFlag = code[6];

    api = CKELOVazuTraderApi::CreateVazuTraderApi();
    api->RegisterSpi(&listener);
    api->RegisterFront(argv[1]);
    api->SubscribePrivateTopic(RESUME_FROM_FILE);
    api->Init();
    bool fine = await(logged_in) && api->ReqOrderInsert(&order, 2) == 0 && await(taken);
    if (fine) await(traded);
    fine = fine && api->ReqOrderAction(&cancel, 3) == 0 && await(cancel_taken) &&
           ask(&CKELOVazuTraderApi::ReqQryOrder, "ORDER  SECURITY    PRICE  VOLUME  TRADED") &&
           ask(&CKELOVazuTraderApi::ReqQryTrade, "TRADE  SECURITY    PRICE  VOLUME") &&
           ask(&CKELOVazuTraderApi::ReqQryPosition, "SECURITY  POSITION       COST");
    api->Release();
    if (!fine) fputs("gave up: a request was refused or not answered; look at your orders\n", stderr);
    return fine ? 0 : 1;
}
