#pragma once

#include "front/marketdata.h"
#include "front/server.h"

namespace front {

/// A front that the market-data library can log in to, and just as well a derive server.
///
///     MarketFront front;
///     front.set_error("ReqSubIOPV", {12, "no right"});
///     front.set_rows("ReqInquiryMarketDataMirror", {first.bytes(), second.bytes()});
///     ... the library is given front.address() ...
///     ASSERT_TRUE(front.wait_requests("ReqSubMarketData"));
///     front.push("RtnMarketStatus", {{"MarketID", '1'}});
///
/// Left alone it answers every request with success: a subscription once for each leaf, an inquiry with its rows and a
/// closing package. It insists neither on a login nor on a subscription. Threads and scripts: as with Server.
class MarketFront {
public:
    using Script = Server::Script;

    explicit MarketFront(Pace pace = {});

    int port() const { return server_.port(); }
    std::string address() const { return server_.address(); }

    /// For what was received, and for every fault. Its on_package belongs to this class.
    Server& tcp() { return server_; }

    // How it answers.

    /// Refuses every such request from now on, until the id is 0 again.
    void set_error(View request, Error error);

    void set_rows(View inquiry, std::vector<Bytes> rows);

    /// Takes the place of answer() for one kind of request; an empty script gives it back.
    void on(View request, Script script);

    /// What the front does when left alone; also later, for a request that a script has put aside.
    void answer(const Package& request);

    // What it sends unasked.

    /// A message with its whole record; an answer gets a successful "RspInfo" too.
    void push(View message, Values values);

    /// A message with any leaves.
    void push(View message, View leaves);

    // What happened.

    /// The client's packages of one kind, or of all.
    std::vector<Package> requests(View message = "") const;

    /// The leaves of all such subscriptions in order, as the exchange's byte, a colon and the code: "1:600000".
    std::vector<std::string> codes(View request) const;

    [[nodiscard]] bool wait_requests(View message, std::size_t count = 1,
                                     std::chrono::milliseconds limit = PATIENCE) const;

private:
    struct Handling {
        Error error;
        std::vector<Bytes> rows;
        Script script;
    };

    void handle(const Package& package);
    void answer_inquiry(const Package& request, const Message& answer, const Handling& handling);

    std::map<int, Handling> handlings_;
    Record login_;
    Server server_;  // last: its thread uses the others
};

}  // namespace front
