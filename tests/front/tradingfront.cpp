#include "front/tradingfront.h"

#include <algorithm>

#include "support/eventually.h"

namespace front {
namespace {

using Guard = Loop::Guard;

int flow_of(const Message& message) {
    switch (message.kind) {
    case Message::RETURN:
    case Message::COMBINED_RETURN:
    case Message::ERROR_RETURN: return PRIVATE;
    case Message::SHARED_RETURN:
    case Message::PUBLIC_RETURN: return PUBLIC;
    default: return DIALOG;
    }
}

}  // namespace

TradingFront::TradingFront(const Dialect& dialect, Pace pace, Pace query_pace)
    : dialect_(dialect),
      loop_(std::make_shared<Loop>(pace)),
      login_id_(dialect.message("ReqUserLogin").id),
      login_(record("RspUserLogin")) {
    login_.set({{"TradingDay", "20250102"}, {"FrontID", 1}, {"SessionID", 100}, {"UserID", "trader"}});
    for (const Message& request : dialect.messages) {
        if (request.kind != Message::REQUEST && request.kind != Message::INSERT && request.kind != Message::CANCEL) {
            continue;
        }
        const Message* answer = dialect.find(request.id + 1);
        handlings_.emplace(request.id, Handling{&request, &dialect.layout(request.record), answer,
                                                &dialect.layout(answer->record), info_leaf({})});
    }

    auto [trade_port, query_port] = Port::neighbours();
    query_ = std::make_unique<QueryPort>(dialect, std::move(query_port), query_pace);
    const Guard guard(*loop_);
    server_ = std::make_unique<Server>(std::move(trade_port), loop_);
    server_->on_package([this](const Package& package) { handle(package, nullptr); });
}

TradingFront::~TradingFront() {
    const Guard guard(*loop_);
    channels_.clear();
    server_.reset();
}

void TradingFront::set_login(Values values) {
    const Guard guard(*loop_);
    login_.set(values);
}

void TradingFront::orders(Orders what) {
    const Guard guard(*loop_);
    orders_ = what;
}

void TradingFront::set_error(View request, Error error) {
    const Guard guard(*loop_);
    Handling& handling = handlings_.at(dialect_.message(request).id);
    handling.info_leaf = info_leaf(error);
    handling.refused = error.id != 0;
}

void TradingFront::on(View request, Script script) {
    const Guard guard(*loop_);
    handlings_.at(dialect_.message(request).id).script = std::move(script);
}

void TradingFront::handle(const Package& package, UdpPeer* channel) {
    if (channel) last_used_channel_ = channel;
    const auto handling = handlings_.find(package.id());
    if (handling == handlings_.end()) return;
    if (const Script script = handling->second.script) return script(package);
    answer(package);
}

void TradingFront::answer(const Package& request) {
    const Guard guard(*loop_);
    const Handling& handling = handlings_.at(request.id());
    const Message::Kind kind = handling.refused ? Message::REQUEST : handling.request->kind;

    Record record(*handling.request_layout, request.leaf());
    if (request.id() == login_id_) {
        record = login_answer(record);
    } else if (handling.answer_layout != handling.request_layout) {
        record = Record(*handling.answer_layout).set("RequestID", record.get("RequestID"));
    } else if (kind == Message::INSERT) {
        record.set("OrderSysID", std::to_string(++order_count_));
        login_.set("MaxOrderRef", std::max(login_.get("MaxOrderRef"), record.get("OrderRef")));
    }
    reply(request, root(handling.answer->id, record.leaf() + handling.info_leaf));

    if (kind == Message::INSERT && orders_ != Orders::ANSWER) accept_order(record);
    if (kind == Message::CANCEL) cancel_order(record);
}

void TradingFront::reply(const Package& request, View body) {
    const Guard guard(*loop_);
    if (request.connection == 0 && last_used_channel_) return last_used_channel_->publish(DIALOG, body);
    server_->with_connection(request.connection, [this, &body] { server_->publish(DIALOG, body); });
}

Record TradingFront::login_answer(const Record& request) const {
    Record answer = login_;
    answer.fill_from(request);
    answer.set("PrivateFlowCount", static_cast<int>(server_->count(PRIVATE)));
    answer.set("PublicFlowCount", static_cast<int>(server_->count(PUBLIC)));
    return answer;
}

void TradingFront::accept_order(const Record& input) {
    const Message& message = dialect_.order_return();
    const bool combined = message.kind == Message::COMBINED_RETURN;
    const double price = input.get<double>("LimitPrice");
    Record order = record(message.name).fill_from(login_).fill_from(input).set("OrderStatus", dialect_.accepted);
    if (combined) order.set("Price", price);
    push(message.name, order.bytes());
    if (orders_ == Orders::ACCEPT) return open_orders_.push_back(order);

    const int volume = order.get("VolumeTotalOriginal");
    const std::string trade_id = std::to_string(++trade_count_);
    if (combined) {
        order.set({{"LastTradeID", trade_id}, {"LastTradePrice", price}, {"LastTradeVolume", volume}});
    } else {
        Record trade = record("RtnTrade").fill_from(order);
        push("RtnTrade", trade.set({{"TradeID", trade_id}, {"Price", price}, {"Volume", volume}}).bytes());
    }
    push(message.name, order.set({{"OrderStatus", dialect_.traded}, {"VolumeTraded", volume}}).bytes());
}

// An order is named by its OrderSysID, or else by front, session and OrderRef.
void TradingFront::cancel_order(const Record& action) {
    const std::string system_id = action.text("OrderSysID");
    const auto order = std::ranges::find_if(open_orders_, [&](const Record& each) {
        const auto same = [&](View member) { return each.get(member) == action.get(member); };
        if (!system_id.empty()) return each.text("OrderSysID") == system_id;
        return same("FrontID") && same("SessionID") && same("OrderRef");
    });
    if (order == open_orders_.end()) return;
    order->set({{"OrderStatus", dialect_.cancelled}, {"VolumeCanceled", order->get("VolumeTotalOriginal")}});
    push(dialect_.order_return().name, order->bytes());
    open_orders_.erase(order);
}

void TradingFront::push(View message, Values values, const Error& error) {
    push(message, record(message).set(values).bytes(), error);
}

void TradingFront::push(View message, View record, const Error& error) {
    server_->publish(flow_of(dialect_.message(message)), body(message, record, error));
}

void TradingFront::route(char exchange, View security, bool to_ext) {
    Record entry(dialect_.layout(to_ext ? "AddRiskSecurity" : "DelRiskSecurity"));
    entry.set({{"ExchangeID", exchange}, {"SecurityID", security}});
    server_->publish(DIALOG, root(dialect_.message("NtfSyncData").id, entry.leaf()));
}

UdpPeer& TradingFront::offer_udp(Way way) {
    const Guard guard(*loop_);
    UdpPeer* before = way == Way::UDP ? channels_.at(channels_.size() - 1).get() : nullptr;
    UdpPeer& channel = *channels_.emplace_back(std::make_unique<UdpPeer>(loop_));
    for (const int flow : {PRIVATE, PUBLIC}) channel.share(flow, server_->shared_flow(flow));
    channel.on_package([this, &channel](const Package& package) { handle(package, &channel); });

    const Record offer = record("NtfUDPChannel").set({{"IPAddress", channel.group()}, {"Port", channel.port()}});
    if (before) {
        before->publish(DIALOG, body("NtfUDPChannel", offer.bytes()));
    } else {
        push("NtfUDPChannel", offer.bytes());
    }
    return channel;
}

Record TradingFront::record(const Package& package) const {
    const Message* message = dialect_.find(package.id());
    if (!message) throw std::out_of_range("the front's table has no message " + std::to_string(package.id()));
    return Record(dialect_.layout(message->record), package.leaf());
}

Record TradingFront::record(View message) const { return Record(dialect_.layout(dialect_.message(message).record)); }

Bytes TradingFront::body(View message, View record, const Error& error) const {
    const Message& row = dialect_.message(message);
    Bytes leaves = leaf(dialect_.layout(row.record).id, record);
    if (row.kind == Message::ANSWER || row.kind == Message::ERROR_RETURN) leaves += info_leaf(error);
    return root(row.id, leaves);
}

Bytes TradingFront::info_leaf(const Error& error) const {
    return Record(dialect_.layout("RspInfo")).set({{"ErrorID", error.id}, {"ErrorMsg", error.text}}).leaf();
}

std::vector<Package> TradingFront::requests(View message) const {
    const Guard guard(*loop_);
    std::vector<Package> found = server_->data();
    for (const auto& channel : channels_) std::ranges::move(channel->data(), std::back_inserter(found));
    if (message.empty()) return found;
    const int id = dialect_.message(message).id;
    std::erase_if(found, [&](const Package& each) { return each.id() != id; });
    return found;
}

bool TradingFront::wait_requests(View message, std::size_t count, std::chrono::milliseconds limit) const {
    return eventually([&] { return requests(message).size() >= count; }, limit);
}

}  // namespace front
