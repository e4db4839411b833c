#include "trader/userapisession.h"

#include <utility>

#include "protocol/received.h"

namespace KeloBase {

UserApiSession::UserApiSession(ChannelReactor* reactor, Endpoint front, bool encrypt, const TraderProfile& profile,
                               Events events)
    : FrontSession(reactor, std::move(front), encrypt, events), profile_(profile) {
    dialog_flow_.wipe_when_freed();  // the answer to a new password repeats it
    get_channel()->wake_after_send(events.reactor);
}

UserApiSession::~UserApiSession() {
    stop();
    delete_udp_channel();
}

// ---- Requests

int UserApiSession::admit(const RequestRule& rule) {
    if (rule.way != RequestRule::BEFORE_LOGIN && !is_logged_in()) return REQUEST_NOT_READY;
    const Micros now = Clock::monotonic();
    if (!windows_[rule.first_window].check_comm_flux(now) || !windows_[rule.second_window].check_comm_flux(now)) {
        return REQUEST_OVER_LIMIT;
    }
    if (rule.way == RequestRule::ORDER_INSERT) rtt_.set_req_point(now);
    return REQUEST_STORED;
}

void UserApiSession::keep_login(std::uint16_t transaction_id, const RequestRule& rule, Introduction write,
                                int request_id, bool repeat) {
    std::lock_guard lock(mutex_);
    if (is_connected()) store(transaction_id, rule, introduction(write, request_id));
    kept_transaction_id_ = transaction_id;
    kept_login_ = repeat ? std::move(write) : nullptr;
    login_suspended_ = false;
}

void UserApiSession::suspend_login() {
    std::lock_guard lock(mutex_);
    login_suspended_ = true;
}

void UserApiSession::resume_login() {
    std::lock_guard lock(mutex_);
    if (std::exchange(login_suspended_, false) && is_connected()) send_kept_login();
}

void UserApiSession::send_kept_login() {
    if (kept_login_) store(kept_transaction_id_, {RequestRule::BEFORE_LOGIN}, introduction(kept_login_, 0));
}

// What the front's system has taken is not safe yet: a close answers the front's next write with a reset, and it may
// then stop reading. So the front is left to close, which it does when it has read all.
bool UserApiSession::wind_down(Micros old) {
    bool waits = false;
    reactor_->call([&] {
        TcpVazuClientChannel* tcp = get_channel();
        const bool unsent = tcp->is_available() || (udp_ && udp_->has_outstanding());
        const bool unread = tcp->get_last_data_time() >= old || tcp->get_socket()->get_unacknowledged() > 0;
        waits = is_connected() && (unsent || unread);
        if (!waits) {
            stop();
        } else if (!unsent) {
            tcp->end_sending();
        }
    });
    return waits;
}

void UserApiSession::greet() {
    for (auto& [flow, count] : starting_counts_) count = flow->get_count();
    if (!login_suspended_) send_kept_login();
}

void UserApiSession::on_down(int reason) {
    FrontSession::on_down(reason);
    road_ = {};
    if (udp_) udp_->end_requests();
}

bool UserApiSession::expects_answer() {
    std::lock_guard lock(mutex_);
    return in_step() && road_.expects_answer();
}

void UserApiSession::count_answer() {
    std::lock_guard lock(mutex_);
    if (in_step()) road_.on_answer();
}

// ---- Flows and the UDP channel

// In one step on the thread that may still be feeding the flow from an earlier login.
void UserApiSession::subscribe_flow(VazuFlow* flow, int start) {
    reactor_->call([&] {
        const auto known = starting_counts_.find(flow);
        const bool fed = known != starting_counts_.end() && known->second != flow->get_count();
        starting_counts_[flow] = fed ? std::nullopt : std::optional(start);
        flow->clear(start);
        route_flow(flow);
    });
}

bool UserApiSession::may_have_fed(VazuFlow* flow) {
    bool fed = false;
    reactor_->call([&] { fed = !is_in_step() || starting_counts_.at(flow) != flow->get_count(); });
    return fed;
}

// Never on both channels: TCP cannot be told to stop sending a flow, so what it has once asked for stays there. By UDP
// only when the requests go there too: if datagrams pass one way only, nothing but a waiting request shows it. As the
// requests change over on this thread, it needs no lock to look.
void UserApiSession::route_flow(VazuFlow* flow) {
    if (road_.is_udp() && !get_channel()->is_subscribed(flow->get_flow_id())) {
        udp_->subscribe(flow);
        udp_flows_.push_back(flow);
    } else {
        tcp_.subscribe(flow);
    }
}

void UserApiSession::reroute_udp_flows() {
    for (VazuFlow* flow : std::exchange(udp_flows_, {})) route_flow(flow);
}

void UserApiSession::return_to_tcp() {
    std::lock_guard lock(mutex_);
    road_.return_to_tcp();
}

void UserApiSession::end_udp_requests() {
    reactor_->call([this] {
        return_to_tcp();
        for (VazuFlow* flow : std::exchange(udp_flows_, {})) udp_->unsubscribe(flow);
        if (udp_) udp_->end_requests();
    });
}

// With the logout the front takes its group back, and may give it to the user's next program. That would be sent our
// last requests if their end waited until the callback thread hears of the logout.
void UserApiSession::on_package(VazuPackage::Header* package) {
    VazuNode::Header* root = package->root();
    if (package->flow_id != VAZU_DIALOG_SUBJECT || root->id != profile_.logout_answer) return;
    VazuNode::Iterator leaves(root);
    leaves.next();
    VazuNode::Header* info = leaves.next();
    if (!info || Received<VazuRspInfoField>(info)->ErrorID != 0) return;
    return_to_tcp();
    udp_->end_requests();
}

void UserApiSession::close_udp_channel() {
    reactor_->call([this] {
        return_to_tcp();
        if (udp_) udp_->close();
    });
}

VazuFlow* UserApiSession::create_udp_channel(const Endpoint& group, const std::string& local_address) {
    VazuFlow* answers = nullptr;
    reactor_->call([&] {
        close_udp_channel();
        const auto on_asked = [this] {
            std::lock_guard lock(mutex_);
            road_.on_asked(is_logged_in());
        };
        const auto on_lost = [this] {
            return_to_tcp();
            reroute_udp_flows();
        };
        udp_ = std::make_unique<UdpRequestChannel>(reactor_, on_asked, on_lost);
        udp_->register_call_back(this);
        udp_->open(group, local_address, get_channel()->get_socket()->get_local().host);
        reroute_udp_flows();
        answers = udp_->get_dialog_sub_flow();
    });
    return answers;
}

void UserApiSession::delete_udp_channel() {
    reactor_->call([this] {
        close_udp_channel();
        udp_.reset();
    });
}

// ---- Limits and latencies

void UserApiSession::set_comm_flux(const FluxLimits& limits) {
    std::lock_guard lock(mutex_);
    for (std::size_t i = 0; i < WINDOWS; ++i) {
        if (limits.trade[i] > 0 || profile_.zero_limit_lifts_window) windows_[i] = CCommFlux(limits.trade[i]);
    }
}

void UserApiSession::shift_rtt() {
    std::lock_guard lock(mutex_);
    rtt_.shift();
}

void UserApiSession::set_rsp_point(char exchange_id, std::string_view order_sys_id) {
    rtt_.set_rsp_point(exchange_id, order_sys_id, Clock::monotonic());
}

void UserApiSession::set_status_point(char order_status, std::string_view order_sys_id) {
    if (order_status == profile_.status_unmeasured) return;
    const Micros now = Clock::monotonic();
    if (order_status == profile_.status_unknown) {
        rtt_.set_unknow_point(order_sys_id, now);
    } else {
        rtt_.set_accept_point(order_sys_id, now);
    }
}

// The mutex is taken package by package, so that orders get in between.
void UserApiSession::collect_index() {
    std::unique_lock lock(mutex_);
    if (!in_step()) return;
    const CRtt::Points points = rtt_.reset();
    lock.unlock();

    for (const VazuApiIndexField& row : points.report()) {
        std::lock_guard row_lock(mutex_);
        if (!in_step()) return;
        append_record(writer_.alloc_node(profile_.latency_report.transaction_id), profile_.latency_report.field_id,
                      row);
        writer_.commit_node();
    }
}

}  // namespace KeloBase
