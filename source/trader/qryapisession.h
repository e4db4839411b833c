#pragma once

#include <cstdint>
#include <mutex>

#include "base/kelosem.h"
#include "client/clientsession.h"
#include "client/outofmemory.h"
#include "trader/businessunit.h"
#include "trader/ccommflux.h"
#include "trader/traderprofile.h"

namespace KeloBase {

constexpr std::uint16_t QRY_TID_REQ = 0xffee;
constexpr std::uint16_t QRY_TID_RSP = 0xffef;

/// The connection for queries, at the front's port plus one. It is up only while a user is logged in, and its first
/// package always tells who.
class QryApiSession final : public ClientSession {
public:
    QryApiSession(ChannelReactor* reactor, const Endpoint& front, bool encrypt, const TraderProfile& profile);
    ~QryApiSession() override { stop(); }

    /// While started, the earlier identity stays.
    void start_query(const VazuQryUserLoginField& identity);

    /// For the next start.
    void switch_addr(const Endpoint& front);

    /// Waits at most `ms` milliseconds, and may return early; true when queries are accepted.
    bool wait_ready(int ms);

    void set_comm_flux(int limit);

    /// Any thread.
    template <class Filter>
    int request(const Filter& filter, int request_id) {
        constexpr std::uint16_t QUERY_ID = RecordTraits<Filter>::id;
        std::lock_guard lock(mutex_);
        if (!is_connected()) return REQUEST_NOT_READY;
        return unless_out_of_memory([&] {
            VazuNode* root = begin_request(QUERY_ID, request_id);
            if (!window_.check_comm_flux(Clock::monotonic())) return REQUEST_OVER_LIMIT;
            set_business_unit<Filter>(append_record(root, QUERY_ID, filter), profile_);
            writer_.commit_node();
            return REQUEST_STORED;
        });
    }

private:
    VazuNode* begin_request(std::uint16_t query_id, int request_id);
    void on_up() override;
    void on_wrong_connect() override {}

    const TraderProfile& profile_;
    CCommFlux window_;
    VazuQryUserLoginField identity_{};  // the reactor's
    KeloSem came_up_;
};

}  // namespace KeloBase
