#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "front/dialect.h"

namespace bench {

/// A customer's program, whichever library it uses. It logs in by itself, and releases the library at its end.
class Customer {
public:
    virtual ~Customer() = default;

    virtual void insert() = 0;
    virtual void ask_orders() = 0;

    std::atomic<bool> logged_in{false};
    alignas(64) std::atomic<double> answered_at{0};  ///< Of the latest order, by `now`.
    alignas(64) std::atomic<int> heard{0};           ///< Order returns and order rows.
    alignas(64) std::atomic<int> trades{0};
};

struct Library {
    const front::Dialect& dialect;
    front::Bytes order;  ///< The one that `insert` sends.
    int order_query;
    std::unique_ptr<Customer> (*start)(std::string front, char mode);
};

const Library& traderapi();
const Library& sptraderapi();

}  // namespace bench
