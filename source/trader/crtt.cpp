#include "trader/crtt.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/text.h"

namespace KeloBase {

// Only address space, until points come.
void CRtt::reserve_points() {
    points_.answers_.reserve(MOST_POINTS);
    points_.unknown_.reserve(MOST_POINTS);
    points_.accepted_.reserve(MOST_POINTS);
}

CRtt::Points::Point CRtt::make_point(std::string_view order_sys_id, Micros now) {
    Points::Point point;
    point.time = static_cast<std::uint32_t>(now);
    set_text(point.order_sys_id, order_sys_id);
    return point;
}

void CRtt::add(std::vector<Points::Point>& points, std::string_view order_sys_id, Micros now) {
    if (points.size() < MOST_POINTS) points.push_back(make_point(order_sys_id, now));
}

void CRtt::set_rsp_point(char exchange_id, std::string_view order_sys_id, Micros now) {
    if (answered_ == requested_) return;
    const std::uint32_t number = answered_++;
    if (first_open_ == stored_ || requests_[first_open_].number != number) return;
    points_.answers_.push_back({make_point(order_sys_id, now), exchange_id, requests_[first_open_++].time});
}

void CRtt::shift() {
    answered_ = requested_;
    first_open_ = stored_;
}

CRtt::Points CRtt::reset() {
    std::shift_left(requests_.data(), requests_.data() + stored_, static_cast<std::ptrdiff_t>(first_open_));
    stored_ -= std::exchange(first_open_, 0);
    Points points = std::exchange(points_, {});
    reserve_points();
    return points;
}

std::vector<VazuApiIndexField> CRtt::Points::report() const {
    std::vector<VazuApiIndexField> rows(answers_.size());
    const auto since_request = [this](std::size_t row, const Point& point) {
        return static_cast<std::int32_t>(point.time - answers_[row].request_time);
    };

    std::unordered_map<std::string_view, std::size_t> row_of;
    for (std::size_t row = 0; row < rows.size(); ++row) {
        const Answer& answer = answers_[row];
        rows[row].ExchangeID = answer.exchange_id;
        set_text(rows[row].OrderSysID, answer.order_sys_id);
        rows[row].Index1 = since_request(row, answer);
        if (answer.order_sys_id[0] != '\0') row_of[answer.order_sys_id] = row;
    }

    // Backwards, so that an order's first point is the one that stays.
    const auto attach = [&](const std::vector<Point>& points, auto VazuApiIndexField::*index) {
        for (auto point = points.rbegin(); point != points.rend(); ++point) {
            const auto found = row_of.find(point->order_sys_id);
            if (found != row_of.end()) rows[found->second].*index = since_request(found->second, *point);
        }
    };
    attach(unknown_, &VazuApiIndexField::Index2);
    attach(accepted_, &VazuApiIndexField::Index3);
    return rows;
}

}  // namespace KeloBase
