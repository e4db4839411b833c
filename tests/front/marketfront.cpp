#include "front/marketfront.h"

#include "support/eventually.h"

namespace front {
namespace {

constexpr char MORE = '0';
constexpr char END = '3';

int id_of(View message) { return market_data().message(message).id; }

Record info(View record, const Error& error) {
    return market_record(record, {{"ErrorID", error.id}, {"ErrorMsg", error.text}});
}

}  // namespace

MarketFront::MarketFront(Pace pace)
    : login_(market_record("RspUserLogin",
                           {{"TradingDay", "20250102"}, {"FrontID", 1}, {"SessionID", 100}, {"UserID", "reader"}})),
      server_(pace) {
    server_.on_package([this](const Package& package) { handle(package); });
}

void MarketFront::set_error(View request, Error error) {
    server_.together([&] { handlings_[id_of(request)].error = std::move(error); });
}

void MarketFront::set_rows(View inquiry, std::vector<Bytes> rows) {
    server_.together([&] { handlings_[id_of(inquiry)].rows = std::move(rows); });
}

void MarketFront::on(View request, Script script) {
    server_.together([&] { handlings_[id_of(request)].script = std::move(script); });
}

void MarketFront::handle(const Package& package) {
    const Message* request = market_data().find(package.id());
    if (!request || request->kind != Message::REQUEST) return;
    if (const Script script = handlings_[request->id].script) return script(package);
    answer(package);
}

void MarketFront::answer(const Package& request) {
    server_.with_connection(request.connection, [&] {
        const Handling& handling = handlings_[request.id()];
        const Message& message = *market_data().find(request.id() + 1);
        if (message.name.starts_with("RspInquiry")) return answer_inquiry(request, message, handling);

        const Layout& asked = market_data().layout(market_data().find(request.id())->record);
        const Bytes info_leaf = info("RspInfo", handling.error).leaf();
        for (const Leaf& each : request.leaves()) {
            Record record(asked, each.record);
            if (message.name == "RspUserLogin") record = Record(login_).fill_from(record);
            server_.publish(DIALOG, root(message.id, record.leaf() + info_leaf));
        }
    });
}

void MarketFront::answer_inquiry(const Package& request, const Message& answer, const Handling& handling) {
    Record head = info("QryRspInfo", handling.error).set("RequestID", get<int>(request.leaf()));
    if (handling.error.id == 0) {
        const int row_id = market_data().layout(answer.record).id;
        for (const Bytes& row : handling.rows) {
            server_.publish(DIALOG, root(answer.id, head.set("EndFlag", MORE).leaf() + leaf(row_id, row)));
        }
    }
    server_.publish(DIALOG, root(answer.id, head.set("EndFlag", END).leaf()));
}

void MarketFront::push(View name, Values values) {
    const Message& message = market_data().message(name);
    const Bytes info_leaf = message.kind == Message::ANSWER ? info("RspInfo", {}).leaf() : "";
    push(name, market_record(message.record, values).leaf() + info_leaf);
}

void MarketFront::push(View message, View leaves) { server_.publish(DIALOG, root(id_of(message), leaves)); }

std::vector<Package> MarketFront::requests(View message) const {
    std::vector<Package> found = server_.data();
    if (!message.empty()) std::erase_if(found, [id = id_of(message)](const Package& each) { return each.id() != id; });
    return found;
}

std::vector<std::string> MarketFront::codes(View request) const {
    std::vector<std::string> found;
    for (const Package& package : requests(request)) {
        for (const Leaf& each : package.leaves()) {
            const Record security(market_data().layout("SpecificSecurity"), each.record);
            found.push_back(std::string{security.get<char>("ExchangeID"), ':'} + security.text("SecurityID"));
        }
    }
    return found;
}

bool MarketFront::wait_requests(View message, std::size_t count, std::chrono::milliseconds limit) const {
    return eventually([&] { return requests(message).size() >= count; }, limit);
}

}  // namespace front
