#pragma once

#include "front/dialect.h"
#include "front/server.h"

namespace front {

struct Query {
    int request_id;
    int id;  ///< The filter record's; rows carry the next one.
    Bytes filter;
    int connection;
    bool after_login;  ///< Whether its connection began with the login notice, as it must.
};

/// The second port of a trading front, with a thread of its own. Left alone it ends every query without a row.
///
///     front.query().set_rows(0x1035, {bytes_of(first), bytes_of(second)});
///     front.query().on_query([&](const Query& query) { front.query().send_error(query, 260); });
///
/// Threads and scripts: as with Server. Its scripts must not call the trading front, whose scripts may call it.
class QueryPort {
public:
    using Script = std::function<void(const Query&)>;

    QueryPort(const Dialect& dialect, Port port, Pace pace);

    /// For what was received, and for every fault. Its on_package belongs to this class.
    Server& tcp() { return server_; }

    void set_rows(int query_id, std::vector<Bytes> rows);

    /// Takes the place of answer() for every query; an empty script gives it back.
    void on_query(Script script);

    /// The rows and the end.
    void answer(const Query& query);

    void send_row(const Query& query, View row);
    void send_end(const Query& query);
    void send_error(const Query& query, int error_id);

    /// For answers that the three above cannot make: `leaves` follow the header record.
    Bytes body(const Query& query, int error_id, char end_flag, View leaves = "") const;

    std::vector<Record> logins();  ///< "FrontID", "SessionID", "UserID" of every login notice.
    std::vector<Query> queries();

    [[nodiscard]] bool wait_logins(std::size_t count = 1, std::chrono::milliseconds limit = PATIENCE);
    [[nodiscard]] bool wait_queries(std::size_t count, std::chrono::milliseconds limit = PATIENCE);

private:
    void handle(const Package& package);

    const Dialect& dialect_;
    const Message& answer_;
    const Layout& answer_header_;
    Script on_query_;
    std::map<int, std::vector<Bytes>> rows_;
    std::map<int, bool> logged_in_;  // by connection
    std::vector<Record> logins_;
    std::vector<Query> queries_;
    Server server_;
};

}  // namespace front
