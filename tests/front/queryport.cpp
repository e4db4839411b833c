#include "front/queryport.h"

#include "support/eventually.h"

namespace front {
namespace {

constexpr char MORE = '0';
constexpr char END = '3';

}  // namespace

QueryPort::QueryPort(const Dialect& dialect, Port port, Pace pace)
    : dialect_(dialect),
      answer_(dialect.message("RspQuery")),
      answer_header_(dialect.layout(answer_.record)),
      server_(std::move(port), std::make_shared<Loop>(pace)) {
    server_.on_package([this](const Package& package) { handle(package); });
}

void QueryPort::set_rows(int query_id, std::vector<Bytes> rows) {
    server_.together([&] { rows_[query_id] = std::move(rows); });
}

void QueryPort::on_query(Script script) {
    server_.together([&] { on_query_ = std::move(script); });
}

void QueryPort::answer(const Query& query) {
    server_.together([&] {
        for (const Bytes& row : rows_[query.id]) send_row(query, row);
        send_end(query);
    });
}

void QueryPort::send_row(const Query& query, View row) {
    server_.publish(DIALOG, body(query, 0, MORE, leaf(query.id + 1, row)));
}

void QueryPort::send_end(const Query& query) { server_.publish(DIALOG, body(query, 0, END)); }

void QueryPort::send_error(const Query& query, int error_id) { server_.publish(DIALOG, body(query, error_id, END)); }

Bytes QueryPort::body(const Query& query, int error_id, char end_flag, View leaves) const {
    const Bytes row_id = bytes_of(static_cast<std::uint16_t>(query.id + 1));
    Record head(answer_header_);
    head.set({{"RequestID", query.request_id}, {"FieldID", row_id}, {"ErrorID", error_id}, {"EndFlag", end_flag}});
    return root(answer_.id, head.leaf().append(leaves));
}

std::vector<Record> QueryPort::logins() {
    std::vector<Record> copy;
    server_.together([&] { copy = logins_; });
    return copy;
}

std::vector<Query> QueryPort::queries() {
    std::vector<Query> copy;
    server_.together([&] { copy = queries_; });
    return copy;
}

bool QueryPort::wait_logins(std::size_t count, std::chrono::milliseconds limit) {
    return eventually([&] { return logins().size() >= count; }, limit);
}

bool QueryPort::wait_queries(std::size_t count, std::chrono::milliseconds limit) {
    return eventually([&] { return queries().size() >= count; }, limit);
}

void QueryPort::handle(const Package& package) {
    const Message* message = dialect_.find(package.id());
    if (!message) return;
    const Record record(dialect_.layout(message->record), package.leaf(0));
    if (message->name == "NtfQryUserLogin") {
        logins_.push_back(record);
        if (package.number == 1) logged_in_[package.connection] = true;
    } else if (message->name == "ReqQuery") {
        const Query query{record.get("RequestID"), record.get<std::uint16_t>("QueryID"), Bytes(package.leaf(1)),
                          package.connection, logged_in_[package.connection]};
        queries_.push_back(query);
        if (const Script script = on_query_) return script(query);
        answer(query);
    }
}

}  // namespace front
