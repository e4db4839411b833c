#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/spinlock.h"
#include "records/shared/layouts.h"

namespace KeloBase {

/// The latency points of a session's orders, until the front collects them. The n-th answer is taken to belong to the
/// n-th request, and returns find their order by `OrderSysID`.
///
/// The owner's lock guards `set_req_point`, `shift` and `reset`. All but `set_req_point` belong to one thread, which
/// stores its points without that lock: an answer is just when the customer sends the next order.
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

    CRtt() { reserve_points(); }

    void set_req_point(Micros now) {
        const std::uint32_t number = requested_.load(std::memory_order_relaxed);
        if (const std::size_t stored = stored_.load(std::memory_order_relaxed); stored < MOST_POINTS) {
            requests_[stored] = {number, static_cast<std::uint32_t>(now)};
            stored_.store(stored + 1, std::memory_order_release);
        }
        requested_.store(number + 1, std::memory_order_release);
    }
    void set_rsp_point(char exchange_id, std::string_view order_sys_id, Micros now);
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

    // Written inside the customer's order call, so its pages are fetched beforehand.
    std::vector<Request> requests_ = std::vector<Request>(MOST_POINTS);
    std::atomic<std::size_t> stored_{0};

    // Counted also while points are dropped, so that pairing stays right afterwards.
    std::atomic<std::uint32_t> requested_{0};
    alignas(CACHE_LINE) std::uint32_t answered_ = 0;

    std::size_t first_open_ = 0;  // in `requests_`
    Points points_;
};

}  // namespace KeloBase
