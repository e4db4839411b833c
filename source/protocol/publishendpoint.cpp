#include "protocol/publishendpoint.h"

#include <algorithm>
#include <utility>

#include "protocol/controldatagram.h"

namespace KeloBase {

bool PublishEndPoint::on_subscribe_req(std::uint32_t subscriber, std::uint32_t count, Micros now) {
    const auto known = subscribers_.find(subscriber);
    const int confirmed = known == subscribers_.end() ? confirmed_ : known->second.confirmed;
    if (!is_written(count) || (once_ && is_before(static_cast<int>(count), confirmed))) return false;
    PublishInfo& info = subscribers_[subscriber];
    info.heard = now;
    info.confirmed = static_cast<int>(count);
    confirmed_ = std::max(confirmed_, info.confirmed);
    PublishPort* port = get_publish_port(info, static_cast<int>(count));
    if (port) {
        port->append_subscriber();
        if (PublishPort* left = std::exchange(info.port, port)) left->reduce_subscriber();
    }
    clean_timeout_subscriber(now);
    return port != nullptr;
}

// The port that will serve the request, moved where it must be; null when the flow has given those packages up.
PublishPort* PublishEndPoint::get_publish_port(const PublishInfo& info, int count) {
    const auto moved = [](PublishPort& port, int position) { return port.move_to(position) ? &port : nullptr; };
    const int target = std::max(count, info.acknowledged.value_or(count), is_before);
    const auto distance = [target](const PublishPort& port) {
        return std::min(messages_between(port.position(), target), messages_between(target, port.position()));
    };

    for (PublishPort& port : ports_) {
        if (distance(port) <= UDP_WINDOW) return moved(port, target);
    }
    if (ports_.size() < MOST_PORTS) {
        return moved(info.port ? *info.port : ports_.emplace_back(flow_, inform_, callback_), count);
    }

    // A port that is behind comes by in any case.
    PublishPort& nearest = *std::ranges::min_element(ports_, {}, [&](const PublishPort& port) {
        return std::pair(is_before(target, port.position()), distance(port));
    });
    return moved(nearest, std::min(nearest.position(), target, is_before));
}

void PublishEndPoint::on_ack(std::uint32_t subscriber, std::uint32_t count, Micros now) {
    if (confirmed_ < 0 || !is_written(count)) return;
    confirmed_ = std::max(confirmed_, static_cast<int>(count));
    const auto known = subscribers_.find(subscriber);
    if (known == subscribers_.end()) return;
    known->second.confirmed = std::max(known->second.confirmed, static_cast<int>(count));
    known->second.acknowledged = static_cast<int>(count);
    known->second.heard = now;
}

void PublishEndPoint::set_abandon_seq_num(std::uint32_t sequence) {
    for (PublishPort& port : ports_) port.skip(sequence);
}

void PublishEndPoint::drop_subscribers() {
    subscribers_.clear();
    ports_.clear();
}

bool PublishEndPoint::is_available() {
    return std::ranges::any_of(ports_, [](PublishPort& port) { return !port.next_package().empty(); });
}

void PublishEndPoint::clean_timeout_subscriber(Micros now) {
    std::erase_if(subscribers_, [now](const auto& subscriber) {
        const PublishInfo& info = subscriber.second;
        const bool silent = now - info.heard > SUBSCRIBER_TIMEOUT;
        if (silent && info.port) info.port->reduce_subscriber();
        return silent;
    });
    ports_.remove_if([](const PublishPort& port) { return port.is_unused(); });
}

}  // namespace KeloBase
