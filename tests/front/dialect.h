#pragma once

#include <initializer_list>
#include <variant>

#include "front/wire.h"

namespace front {

struct Member {
    View name;
    std::size_t offset, size;
};

/// A record, with only the members that the front or its tests need. A request id is always called "RequestID".
/// "OrderRow" is the row of the order query.
struct Layout {
    View name;
    int id;
    std::size_t size;
    std::vector<Member> members;

    const Member* find(View member) const;
};

struct Message {
    enum Kind {
        REQUEST,          ///< Answered by the message with the next id.
        INSERT,           ///< A request that makes an order.
        CANCEL,           ///< A request that ends one.
        REPORT,           ///< From the client, without an answer.
        ANSWER,           ///< Dialog flow; its record, then "RspInfo".
        NOTICE,           ///< Dialog flow.
        RETURN,           ///< Private flow.
        ERROR_RETURN,     ///< Private flow; its record, then "RspInfo".
        PUBLIC_RETURN,    ///< Public flow.
        SHARED_RETURN,    ///< Public flow; a client hears it on the private one too.
        COMBINED_RETURN,  ///< Private flow; heard as "RtnOrder" and, if it has a "LastTradeID", as "RtnTrade".
    };

    View name;
    int id;
    Kind kind;
    View record;
};

/// What a trading front has to know of one library. Names that it does not have throw std::out_of_range.
struct Dialect {
    std::vector<Message> messages;
    std::vector<Layout> layouts;

    /// The "OrderStatus" that this front gives its orders. A real one has codes of its own.
    char accepted, traded, cancelled;

    const Message& message(View name) const;
    const Layout& layout(View name) const;
    const Message* find(int transaction_id) const;

    /// "RtnOrderTrade" where there is such a message, else "RtnOrder".
    const Message& order_return() const;
};

const Dialect& stock();
const Dialect& options();

/// The "RspInfo" of an answer or an error return.
struct Error {
    int id = 0;
    std::string text = "";
};

/// Members by name, as in {{"OrderRef", 7}, {"SecurityID", "600000"}}.
using Value = std::variant<int, long long, char, double, View>;
using Values = std::initializer_list<std::pair<View, Value>>;

/// The bytes of a record, with access by name. An unknown name or a value of the wrong size throws.
class Record {
public:
    /// Zero wherever `bytes` does not reach.
    explicit Record(const Layout& layout, View bytes = "");

    Record& set(View member, Value value);
    Record& set(Values values);

    /// Copies every member that both have.
    Record& fill_from(const Record& other);

    template <class T = int>
    T get(View member) const {
        return front::get<T>(bytes_, at(member, sizeof(T)).offset);
    }
    std::string text(View member) const;

    const Layout& layout() const { return *layout_; }
    const Bytes& bytes() const { return bytes_; }
    Bytes leaf() const { return front::leaf(layout_->id, bytes_); }

private:
    const Member& at(View member, std::size_t size = 0) const;

    const Layout* layout_;
    Bytes bytes_;
};

}  // namespace front
