#pragma once

#include "front/dialect.h"
#include "front/queryport.h"
#include "front/server.h"
#include "front/udppeer.h"

namespace front {

/// A front that a trader library can log in to: trading on port P, queries on P + 1.
///
///     TradingFront front;
///     front.set_login({{"TradingDay", "20250106"}, {"OrderInsertCommFlux", 5}});
///     front.orders(TradingFront::Orders::FILL);
///     front.on("ReqUserLogout", [&](const Package& request) {
///         front.answer(request);
///         front.tcp().cut();
///     });
///     ... the library is given front.address() ...
///     front.push("RtnMarketStatus", {{"MarketID", '1'}});
///
/// Left alone it answers every request with success, the way it came (TCP or UDP): with the request's record where
/// the answer has the same, else with an empty one that has the request id. It does not insist on a login.
/// Messages, records and members go by their names in the dialect. Threads and scripts: as with Server.
class TradingFront {
public:
    using Script = std::function<void(const Package&)>;

    /// What follows the answer to an order insert, on the private flow. Order returns are the dialect's `order_return`.
    enum class Orders {
        ANSWER,  ///< Nothing.
        ACCEPT,  ///< An order return. The order stays open; a cancel brings another order return.
        FILL,    ///< An order return, a trade return for all of it, and the order return that says so. Where
                 ///< order returns are combined ones, the second carries the trade.
    };

    enum class Way { TCP, UDP };

    explicit TradingFront(const Dialect& dialect = stock(), Pace pace = {}, Pace query_pace = {});
    ~TradingFront();

    int port() const { return server_->port(); }
    std::string address() const { return server_->address(); }

    /// For what was received, and for every fault. Its on_package belongs to this class.
    Server& tcp() { return *server_; }
    QueryPort& query() { return *query_; }

    // How it answers.

    /// Members of later login answers. At first: "TradingDay" 20250102, "FrontID" 1, "SessionID" 100, "UserID"
    /// trader, all limits 0. The flow counts are those of tcp(), and "MaxOrderRef" follows the orders.
    void set_login(Values values);

    /// Orders get the "OrderSysID" 1, 2, ... in any case.
    void orders(Orders what);

    /// Refuses every such request from now on, until the id is 0 again.
    void set_error(View request, Error error);

    /// Takes the place of answer() for one kind of request; an empty script gives it back.
    void on(View request, Script script);

    /// What the front does when left alone; also later, for a request that a script has put aside.
    void answer(const Package& request);

    /// Any body, on the dialog flow of the connection or channel that the request came by.
    void reply(const Package& request, View body);

    // What it sends unasked.

    /// Any message, on the flow that it belongs to:
    ///
    ///     push("RtnOrder", bytes_of(order));  // also a record that is too short or too long
    ///     push("ErrRtnOrderInsert", {{"RequestID", 7}}, {12, "no money"});
    ///     push("RspError", {{"ErrorID", 3}, {"ErrorMsg", "what?"}, {"RequestID", 7}});
    ///     push("NtfCommFluxChanged", {{"OrderInsertCommFlux", 10}});
    ///     push("NtfCollectApiIndex");  // the report is then in requests("SetApiIndex")
    void push(View message, Values values = {}, const Error& error = {});
    void push(View message, View record, const Error& error = {});

    /// Stock only: puts a security into the routing table of the ext front, or takes it out.
    void route(char exchange, View security, bool to_ext = true);

    /// Opens a new channel, which also serves the private and the public flow, and offers it; Way::UDP offers it
    /// over the channel before. All channels live as long as the front.
    UdpPeer& offer_udp(Way way = Way::TCP);

    // Building blocks for scripts.

    /// The first record of a package, or an empty one for a message.
    Record record(const Package& package) const;
    Record record(View message) const;

    Bytes body(View message, View record, const Error& error = {}) const;

    // What happened.

    /// The client's packages of one kind, or of all: those by TCP, then those of each UDP channel.
    std::vector<Package> requests(View message = "") const;

    [[nodiscard]] bool wait_requests(View message, std::size_t count = 1,
                                     std::chrono::milliseconds limit = PATIENCE) const;

private:
    /// One kind of request, with all names looked up.
    struct Handling {
        const Message* request;
        const Layout* request_layout;
        const Message* answer;
        const Layout* answer_layout;
        Bytes info_leaf;
        bool refused = false;
        Script script = {};
    };

    void handle(const Package& package, UdpPeer* channel);
    Bytes info_leaf(const Error& error) const;
    Record login_answer(const Record& request) const;
    void accept_order(const Record& input);
    void cancel_order(const Record& action);

    const Dialect& dialect_;
    const std::shared_ptr<Loop> loop_;
    const int login_id_;
    std::map<int, Handling> handlings_;
    Record login_;
    Orders orders_ = Orders::ANSWER;
    int order_count_ = 0;
    int trade_count_ = 0;
    std::vector<Record> open_orders_;
    UdpPeer* last_used_channel_ = nullptr;

    std::unique_ptr<QueryPort> query_;
    std::unique_ptr<Server> server_;
    std::vector<std::unique_ptr<UdpPeer>> channels_;
};

}  // namespace front
