// One stock order from beginning to end: logs in, sends it, cancels what is left after its first fill or ten seconds,
// and asks for the position. It goes on after a lost connection, and never sends the order twice. But started again, it
// sends a new one: RESUME_FROM_START in traderapi.h tells what a program that may be restarted has to write down.
//
// With the library installed in ~/kelo, as in the README:
//     g++ one_order.cpp -I ~/kelo/include -L ~/kelo/lib -ltraderapi -Wl,-rpath,$HOME/kelo/lib -pthread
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

#include "traderapi.h"

using namespace KELOSTOCKAPI;

namespace {

const char USAGE[] =
    "usage: KELO_PASSWORD=... one_order --front tcp://HOST:PORT --flow-path DIRECTORY\n"
    "           --account ID --account-type CODE --investor ID --shareholder ID\n"
    "           --exchange CODE --security ID --direction CODE --price NUMBER --volume NUMBER\n"
    "           --price-type CODE --time-condition CODE --volume-condition CODE --cancel-flag CODE\n"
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
        arguments.read("--price", order.LimitPrice);
        arguments.read("--volume", order.VolumeTotalOriginal);
        if (order.VolumeTotalOriginal <= 0) throw std::invalid_argument("--volume must be above 0");
        arguments.read("--price-type", order.OrderPriceType);
        arguments.read("--time-condition", order.TimeCondition);
        arguments.read("--volume-condition", order.VolumeCondition);
        arguments.read("--cancel-flag", cancel_flag);
    }

    std::string front;
    std::string flow_path;
    CKELOVazuReqUserLoginField login = {};  // always begin with zeros
    CKELOVazuInputOrderField order = {};
    char cancel_flag = 0;
};

// Whether the library took a request. -1: not logged in, or no connection. -2: too many in this second.
bool sent(const char* what, int result) {
    if (result != 0) std::printf("%s not sent: %s\n", what, result == -2 ? "too many requests" : "no connection");
    return result == 0;
}

// Whether the platform took it. Its texts are in GBK: read them through `iconv -f GBK`.
bool taken(const char* what, const CKELOVazuRspInfoField& info) {
    if (info.ErrorID != 0) std::printf("%s refused: error %d, %s\n", what, info.ErrorID, info.ErrorMsg);
    return info.ErrorID == 0;
}

class OneOrder : private CKELOVazuTraderSpi {
public:
    explicit OneOrder(const Settings& settings)
        : settings_(settings), api_(CKELOVazuTraderApi::CreateVazuTraderApi(settings.flow_path.c_str())) {
        api_->RegisterSpi(this);
        api_->RegisterFront(&settings_.front[0]);
        api_->SubscribePrivateTopic(RESUME_FROM_FILE);  // after a loss, what was missed comes first
        api_->Init();
    }

    // Release waits for a running callback, so the mutex must be free. No callback comes afterwards.
    ~OneOrder() override { api_->Release(); }

    bool run() {
        Lock lock(mutex_);
        if (!wait_for_login(lock) || !send_order()) return false;
        wait(lock, [this] { return filled() > 0 || is_over(); });

        // A cancel may be lost with its connection. Unlike an order, it does no harm when it arrives twice.
        for (int attempt = 0; attempt < 3 && !is_over() && wait_for_login(lock); ++attempt) {
            const int losses = losses_;
            send_cancel();
            wait(lock, [this, losses] { return is_over() || losses_ != losses; });
        }
        return report() && wait_for_login(lock) && ask_for_position(lock);
    }

private:
    using Lock = std::unique_lock<std::mutex>;
    enum Request { LOGIN = 1, ORDER, CANCEL, POSITION };

    // The main thread. It holds the mutex except while it waits; requests return at once, so they may be made under it.

    template <class Condition>
    bool wait(Lock& lock, Condition condition) {
        return news_.wait_for(lock, std::chrono::seconds(10), condition);
    }

    // The library tries a wrong or dead address silently and for ever: only a limit of our own tells.
    bool wait_for_login(Lock& lock) {
        if (!wait(lock, [this] { return logged_in_ || login_refused_; })) {
            std::printf("no login at %s within ten seconds\n", settings_.front.c_str());
        }
        return logged_in_;
    }

    // Front, session and OrderRef name the order before the platform has given it an id, and in every later session.
    bool send_order() {
        front_id_ = session_.FrontID;
        session_id_ = session_.SessionID;
        settings_.order.OrderRef = session_.MaxOrderRef + 1;
        order_sent_ = sent("order", api_->ReqOrderInsert(&settings_.order, ORDER));
        return order_sent_;
    }

    void send_cancel() {
        CKELOVazuInputOrderActionField cancel = {};
        cancel.ExchangeID = settings_.order.ExchangeID;
        cancel.FrontID = front_id_;
        cancel.SessionID = session_id_;
        cancel.OrderRef = settings_.order.OrderRef;
        cancel.ActionFlag = settings_.cancel_flag;
        sent("cancel", api_->ReqOrderAction(&cancel, CANCEL));
    }

    int filled() {
        int volume = 0;
        for (const auto& fill : fills_[order_id_]) volume += fill.second.Volume;
        return volume;
    }

    bool is_refused() const { return order_refused_ || late_refusals_.count(order_id_) != 0; }

    // Counts fills, not VolumeTraded: the order's last return may come before its last fill.
    bool is_over() { return is_refused() || filled() + cancelled_ >= settings_.order.VolumeTotalOriginal; }

    bool report() {
        for (const auto& fill : fills_[order_id_]) {
            std::printf("fill %s: %d at %.2f\n", fill.first.c_str(), fill.second.Volume, fill.second.Price);
        }
        if (late_refusals_.count(order_id_) != 0) return taken("order", late_refusals_[order_id_]);
        if (!is_over()) std::printf("the order may still be open: look at your orders before you send it again\n");
        return is_over() && !is_refused();
    }

    bool ask_for_position(Lock& lock) {
        CKELOVazuQryPositionField filter = {};
        filter.ExchangeID = settings_.order.ExchangeID;
        std::strcpy(filter.InvestorID, settings_.order.InvestorID);
        std::strcpy(filter.SecurityID, settings_.order.SecurityID);
        if (!sent("query", api_->ReqQryPosition(&filter, POSITION))) return false;
        if (!wait(lock, [this] { return query_ended_; })) std::printf("the query was not answered\n");
        return query_ended_ && !query_refused_;
    }

    // The library's thread. What a pointer shows is gone when the callback returns: all that is kept is a copy.

    void OnFrontConnected() override { sent("login", api_->ReqUserLogin(&settings_.login, LOGIN)); }

    void OnFrontDisconnected(int reason) override {
        const Lock lock(mutex_);
        std::printf("connection lost: %s\n", reason == -15 ? "closed by the front" : "broken or silent");
        logged_in_ = false;
        ++losses_;
        news_.notify_one();
    }

    void OnRspUserLogin(CKELOVazuRspUserLoginField* session, CKELOVazuRspInfoField* info, int) override {
        const Lock lock(mutex_);
        logged_in_ = taken("login", *info);
        login_refused_ = !logged_in_;
        session_ = *session;
        if (logged_in_) std::printf("logged in\n");
        news_.notify_one();
    }

    // Comes in place of any request's usual answer.
    void OnRspError(CKELOVazuRspInfoField* info, int request, bool) override {
        const Lock lock(mutex_);
        taken("request", *info);
        if (request == LOGIN) login_refused_ = true;
        if (request == ORDER) order_refused_ = true;
        if (request == POSITION) query_ended_ = query_refused_ = true;
        news_.notify_one();
    }

    // Nothing waits for this answer: a return may overtake it, and it is lost with its connection.
    void OnRspOrderInsert(CKELOVazuInputOrderField* order, CKELOVazuRspInfoField* info, int) override {
        const Lock lock(mutex_);
        order_refused_ = !taken("order", *info);
        note_id(order->OrderSysID);
        news_.notify_one();
    }

    // The private flow also tells of other programs' orders, and of earlier ones that nobody has heard of yet.
    void OnRtnOrder(CKELOVazuOrderField* order) override {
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
        return order_sent_ && record.FrontID == front_id_ && record.SessionID == session_id_ &&
               record.OrderRef == settings_.order.OrderRef;
    }

    void note_id(const char* id) {
        if (*id != '\0') order_id_ = id;
    }

    // Fills and late refusals name no session, and other sessions use the same OrderRef. They go by exchange and
    // OrderSysID, and are kept under that even before we know ours. Within its order, a fill goes by TradeID.
    void OnRtnTrade(CKELOVazuTradeField* fill) override {
        const Lock lock(mutex_);
        if (fill->ExchangeID != settings_.order.ExchangeID || fill->OrderSysID[0] == '\0') return;
        fills_[fill->OrderSysID][fill->TradeID] = *fill;
        news_.notify_one();
    }

    void OnErrRtnOrderInsert(CKELOVazuInputOrderField* order, CKELOVazuRspInfoField* info, int) override {
        const Lock lock(mutex_);
        if (order->ExchangeID != settings_.order.ExchangeID) return;
        if (order->OrderSysID[0] != '\0') {
            late_refusals_[order->OrderSysID] = *info;
            news_.notify_one();
        } else if (order_sent_ && order->OrderRef == settings_.order.OrderRef) {
            taken("an order with our OrderRef", *info);  // perhaps another session's, so ours may still be open
        }
    }

    // Taken or not, only OnRtnOrder tells what became of the order: it may have been filled meanwhile.
    void OnRspOrderAction(CKELOVazuInputOrderActionField*, CKELOVazuRspInfoField* info, int) override {
        taken("cancel", *info);
    }

    void OnErrRtnOrderAction(CKELOVazuInputOrderActionField* cancel, CKELOVazuRspInfoField* info, int) override {
        const Lock lock(mutex_);
        if (names_our_order(*cancel)) taken("cancel", *info);
    }

    void OnRspQryPosition(CKELOVazuPositionField* row, CKELOVazuRspInfoField* info, int, bool is_last) override {
        if (row) std::printf("position in %s: %d\n", row->SECURITYID, row->CURRENTPOSITION);
        if (!is_last) return;
        const Lock lock(mutex_);
        query_ended_ = true;
        query_refused_ = !taken("query", *info);
        news_.notify_one();
    }

    Settings settings_;
    CKELOVazuTraderApi* const api_;

    std::mutex mutex_;  // guards all below
    std::condition_variable news_;

    bool logged_in_ = false;
    bool login_refused_ = false;
    int losses_ = 0;
    CKELOVazuRspUserLoginField session_ = {};

    bool order_sent_ = false;
    bool order_refused_ = false;
    int front_id_ = 0;  // of the session that sent the order
    int session_id_ = 0;
    std::string order_id_;  // its OrderSysID, once known
    int cancelled_ = 0;
    std::map<std::string, std::map<std::string, CKELOVazuTradeField>> fills_;  // by OrderSysID, then TradeID
    std::map<std::string, CKELOVazuRspInfoField> late_refusals_;               // by OrderSysID

    bool query_ended_ = false;
    bool query_refused_ = false;
};

}  // namespace

int main(int argc, char** argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    try {
        const Settings settings(Arguments(argc, argv));
        OneOrder program(settings);
        return program.run() ? 0 : 1;
    } catch (const std::invalid_argument& mistake) {
        std::fprintf(stderr, "%s\n%s", mistake.what(), USAGE);
        return 2;
    }
}
