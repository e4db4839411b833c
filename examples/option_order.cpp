// One option order: logs in, sends it, and follows it for ten seconds, also across a lost connection. What is not
// filled by then stays open; one_order.cpp shows a cancel and a query, which work the same way here. Started again, it
// sends a new order: RESUME_FROM_START in sptraderapi.h tells what a program that may be restarted has to write down.
//
// With the library installed in ~/kelo, as in the README:
//     g++ option_order.cpp -I ~/kelo/include -L ~/kelo/lib -lsptraderapi -Wl,-rpath,$HOME/kelo/lib -pthread
//
// The library's thread runs the callbacks, which note what they hear. The main thread waits for that, and decides.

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

#include "sptraderapi.h"

using namespace KELOSPAPI;

namespace {

const char USAGE[] =
    "usage: KELO_PASSWORD=... option_order --front tcp://HOST:PORT --flow-path DIRECTORY\n"
    "           --account ID --account-type CODE --investor ID --shareholder ID\n"
    "           --exchange CODE --security ID --direction CODE --offset-flag CODE --hedge-flag CODE\n"
    "           --price NUMBER --volume NUMBER --price-type CODE --time-condition CODE --volume-condition CODE\n"
    "A CODE is one character from your broker's documentation.\n";

// The command line: pairs of a name and its value. What is missing or does not fit throws.
class Arguments {
public:
    Arguments(int argc, char** argv) {
        if (argc % 2 == 0) throw std::invalid_argument("every argument is a name and a value");
        for (int i = 1; i < argc; i += 2) values_[argv[i]] = argv[i + 1];
        if (const char* password = std::getenv("KELO_PASSWORD")) values_["KELO_PASSWORD"] = password;
    }

    std::string text(const std::string& name) const {
        if (values_.count(name) == 0) throw std::invalid_argument(name + " is missing");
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
    explicit Settings(const Arguments& arguments) {
        front = arguments.text("--front");
        flow_path = arguments.text("--flow-path");

        arguments.read("--account", login.LogInAccount);
        arguments.read("--account-type", login.LogInAccountType);
        arguments.read("KELO_PASSWORD", login.Password);

        arguments.read("--investor", order.InvestorID);
        arguments.read("--shareholder", order.ShareholderID);
        arguments.read("--exchange", order.ExchangeID);
        arguments.read("--security", order.SecurityID);
        arguments.read("--direction", order.Direction);
        arguments.read("--offset-flag", order.CombOffsetFlag[0]);
        arguments.read("--hedge-flag", order.CombHedgeFlag[0]);
        arguments.read("--price", order.LimitPrice);
        arguments.read("--volume", order.VolumeTotalOriginal);
        if (order.VolumeTotalOriginal <= 0) throw std::invalid_argument("--volume must be above 0");
        arguments.read("--price-type", order.OrderPriceType);
        arguments.read("--time-condition", order.TimeCondition);
        arguments.read("--volume-condition", order.VolumeCondition);
    }

    std::string front;
    std::string flow_path;
    CKELOVazuSPReqUserLoginField login = {};  // always begin with zeros
    CKELOVazuSPInputOrderField order = {};
};

// Whether the library took a request. -1: not logged in, or no connection. -2: too many in this second.
bool sent(const char* what, int result) {
    if (result != 0) std::printf("%s not sent: %s\n", what, result == -2 ? "too many requests" : "no connection");
    return result == 0;
}

// Whether the platform took it. Its texts are in GBK: read them through `iconv -f GBK`.
bool taken(const char* what, const CKELOVazuSPRspInfoField& info) {
    if (info.ErrorID != 0) std::printf("%s refused: error %d, %s\n", what, info.ErrorID, info.ErrorMsg);
    return info.ErrorID == 0;
}

class OptionOrder : private CKELOVazuSPTraderSpi {
public:
    explicit OptionOrder(const Settings& settings)
        : settings_(settings), api_(CKELOVazuSPTraderApi::CreateVazuSPTraderApi(settings.flow_path.c_str())) {
        api_->RegisterSpi(this);
        api_->RegisterFront(&settings_.front[0]);
        api_->SubscribePrivateTopic(RESUME_FROM_FILE);  // after a loss, what was missed comes first
        api_->Init();
    }

    // Release waits for a running callback, so the mutex must be free. No callback comes afterwards.
    ~OptionOrder() override { api_->Release(); }

    bool run() {
        Lock lock(mutex_);

        // The library tries a wrong or dead address silently and for ever: only a limit of our own tells.
        if (!wait(lock, [this] { return logged_in_ || refused_; })) {
            std::printf("no login at %s within ten seconds\n", settings_.front.c_str());
        }
        if (!logged_in_ || !send_order()) return false;

        const bool over = wait(lock, [this] { return is_over(); });
        for (const auto& fill : fills_[order_id_]) {
            std::printf("fill %s: %d at %.4f\n", fill.first.c_str(), fill.second.Volume, fill.second.Price);
        }
        if (late_refusals_.count(order_id_) != 0) return taken("order", late_refusals_[order_id_]);
        if (!over) std::printf("the order may still be open: look at your orders before you send it again\n");
        return over && !refused_;
    }

private:
    using Lock = std::unique_lock<std::mutex>;
    enum Request { LOGIN = 1, ORDER };

    // The main thread. It holds the mutex except while it waits; requests return at once, so they may be made under it.

    template <class Condition>
    bool wait(Lock& lock, Condition condition) {
        return news_.wait_for(lock, std::chrono::seconds(10), condition);
    }

    // Front, session and OrderRef name the order before the platform has given it an id, and in every later session.
    bool send_order() {
        settings_.order.OrderRef = session_.MaxOrderRef + 1;
        order_sent_ = sent("order", api_->ReqOrderInsert(&settings_.order, ORDER));
        return order_sent_;
    }

    // Counts fills, not VolumeTraded: the order's last return may come before its last fill.
    bool is_over() {
        int done = cancelled_;
        for (const auto& fill : fills_[order_id_]) done += fill.second.Volume;
        return refused_ || late_refusals_.count(order_id_) != 0 || done >= settings_.order.VolumeTotalOriginal;
    }

    // The library's thread. What a pointer shows is gone when the callback returns: all that is kept is a copy.

    void OnFrontConnected() override { sent("login", api_->ReqUserLogin(&settings_.login, LOGIN)); }

    void OnFrontDisconnected(int reason) override {
        const Lock lock(mutex_);
        std::printf("connection lost: %s\n", reason == -15 ? "closed by the front" : "broken");
        logged_in_ = false;
    }

    void OnRspUserLogin(CKELOVazuSPRspUserLoginField* session, CKELOVazuSPRspInfoField* info, int) override {
        const Lock lock(mutex_);
        logged_in_ = taken("login", *info);
        if (logged_in_) std::printf("logged in\n");
        if (order_sent_) return;  // it belongs to the session that sent it
        session_ = *session;
        refused_ = !logged_in_;
        news_.notify_one();
    }

    // Comes in place of any request's usual answer.
    void OnRspError(CKELOVazuSPRspInfoField* info, int request, bool) override {
        const Lock lock(mutex_);
        taken("request", *info);
        if (request == (order_sent_ ? ORDER : LOGIN)) refused_ = true;
        news_.notify_one();
    }

    // Nothing waits for this answer: a return may overtake it, and it is lost with its connection.
    void OnRspOrderInsert(CKELOVazuSPInputOrderField* order, CKELOVazuSPRspInfoField* info, int) override {
        const Lock lock(mutex_);
        refused_ = !taken("order", *info);
        note_id(order->OrderSysID);
        news_.notify_one();
    }

    // The private flow also tells of other programs' orders, and of earlier ones that nobody has heard of yet.
    // A front may send an order's new state and its fill as one combined return: that comes here, then to OnRtnTrade.
    void OnRtnOrder(CKELOVazuSPOrderField* order) override {
        const Lock lock(mutex_);
        if (!names_our_order(*order)) return;
        std::printf("order %s: %d of %d traded, %d cancelled\n", order->OrderSysID, order->VolumeTraded,
                    order->VolumeTotalOriginal, order->VolumeCanceled);
        cancelled_ = order->VolumeCanceled;
        note_id(order->OrderSysID);
        news_.notify_one();
    }

    template <class Record>
    bool names_our_order(const Record& record) const {
        return order_sent_ && record.FrontID == session_.FrontID && record.SessionID == session_.SessionID &&
               record.OrderRef == settings_.order.OrderRef;
    }

    void note_id(const char* id) {
        if (*id != '\0') order_id_ = id;
    }

    // Fills and late refusals name no session, and other sessions use the same OrderRef. They go by exchange and
    // OrderSysID, and are kept under that even before we know ours. Within its order, a fill goes by TradeID.
    void OnRtnTrade(CKELOVazuSPTradeField* fill) override {
        const Lock lock(mutex_);
        if (fill->ExchangeID != settings_.order.ExchangeID || fill->OrderSysID[0] == '\0') return;
        fills_[fill->OrderSysID][fill->TradeID] = *fill;
        news_.notify_one();
    }

    void OnErrRtnOrderInsert(CKELOVazuSPInputOrderField* order, CKELOVazuSPRspInfoField* info, int) override {
        const Lock lock(mutex_);
        if (order->ExchangeID != settings_.order.ExchangeID) return;
        if (order->OrderSysID[0] != '\0') {
            late_refusals_[order->OrderSysID] = *info;
            news_.notify_one();
        } else if (order_sent_ && order->OrderRef == settings_.order.OrderRef) {
            taken("an order with our OrderRef", *info);  // perhaps another session's, so ours may still be open
        }
    }

    void OnErrRtnOrderAction(CKELOVazuSPInputOrderActionField* cancel, CKELOVazuSPRspInfoField* info, int) override {
        const Lock lock(mutex_);
        if (names_our_order(*cancel)) taken("cancel", *info);
    }

    Settings settings_;
    CKELOVazuSPTraderApi* const api_;

    std::mutex mutex_;  // guards all below
    std::condition_variable news_;

    bool logged_in_ = false;
    bool order_sent_ = false;
    bool refused_ = false;                       // the first login, or the order
    CKELOVazuSPRspUserLoginField session_ = {};  // the one that sends the order
    std::string order_id_;                       // its OrderSysID, once known
    int cancelled_ = 0;
    std::map<std::string, std::map<std::string, CKELOVazuSPTradeField>> fills_;  // by OrderSysID, then TradeID
    std::map<std::string, CKELOVazuSPRspInfoField> late_refusals_;               // by OrderSysID
};

}  // namespace

int main(int argc, char** argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    try {
        const Settings settings(Arguments(argc, argv));
        OptionOrder program(settings);
        return program.run() ? 0 : 1;
    } catch (const std::invalid_argument& mistake) {
        std::fprintf(stderr, "%s\n%s", mistake.what(), USAGE);
        return 2;
    }
}
