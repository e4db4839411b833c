#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/spinlock.h"
#include "records/shared/layouts.h"

namespace KeloBase {

/// The latency points of a session's orders, until the front collects them. The n-th answer is taken to belong to the
/// n-th request, and returns find their order by `OrderSysID`.
///
/// The owner's lock guards `set_req_point`, `take_request`, `shift` and `reset`. All but `set_req_point` belong to one
/// thread, which stores its points without the lock: it may have to wait for a fresh page, and no order shall with it.
class CRtt {
public:
    /// Of each kind; more are dropped until the next `reset`.
    static constexpr std::size_t MOST_POINTS = 99'999;

    /// What `reset` hands over.
    class Points {
    public:
        /// One record for each answered order, in order: microseconds from its request to its answer, to its first
        /// return in the unknown state and to its first accepted one; 0 for a point never reached.
        std::vector<VazuApiIndexField> report() const;

    private:
        friend class CRtt;

        // The report carries 32 bits of a difference, so 32 bits of a time are enough.
        struct Point {
            std::uint32_t time;
            char order_sys_id[sizeof(VazuApiIndexField::OrderSysID)];
        };
        struct Answer : Point {
            char exchange_id;
            std::uint32_t request_time;
        };

        std::vector<Answer> answers_;
        std::vector<Point> unknown_;
        std::vector<Point> accepted_;
    };

    CRtt();

    void set_req_point(Micros now) {
        if (requests_.size() < MOST_POINTS) requests_.push_back({requested_, static_cast<std::uint32_t>(now)});
        ++requested_;
    }

    /// For an answer: the time of its request, unless that point was dropped or there was no request.
    std::optional<std::uint32_t> take_request();
    void set_rsp_point(std::uint32_t request_time, char exchange_id, std::string_view order_sys_id, Micros now);

    void set_unknow_point(std::string_view order_sys_id, Micros now) { add(points_.unknown_, order_sys_id, now); }
    void set_accept_point(std::string_view order_sys_id, Micros now) { add(points_.accepted_, order_sys_id, now); }

    /// The requests so far will get no answer any more.
    void shift();

    /// Starts afresh, except for the requests whose answers are still to come.
    Points reset();

private:
    struct Request {
        std::uint32_t number;
        std::uint32_t time;
    };

    static Points::Point make_point(std::string_view order_sys_id, Micros now);
    static void add(std::vector<Points::Point>& points, std::string_view order_sys_id, Micros now);
    void reserve_points();

    // Counted also while points are dropped, so that pairing stays right afterwards.
    std::uint32_t requested_ = 0;
    std::uint32_t answered_ = 0;

    std::vector<Request> requests_;
    std::size_t first_open_ = 0;  // in `requests_`
    alignas(CACHE_LINE) Points points_;
};

}  // namespace KeloBase
