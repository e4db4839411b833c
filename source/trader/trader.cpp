// A trader's sessions, connections and logins. Delivery is in traderdelivery.cpp.

#include "trader/trader.h"

#include <unistd.h>

#include <filesystem>
#include <mutex>
#include <utility>

#include "base/text.h"

namespace KeloBase {
namespace {

// Each is followed by what a `FrontSession` tells.
constexpr int EVENT_FRONT = 10000;
constexpr int EVENT_EXT = 10005;

constexpr Micros QUERY_SESSION_WAIT = 2 * SECOND;
constexpr Micros LAST_REQUESTS_WAIT = 800 * MILLISECOND;
constexpr std::size_t LONGEST_FLOW_PATH = 254;
constexpr std::size_t LONGEST_LOCAL_ADDRESS = 64;

std::string flow_directory(const char* flow_path) {
    const std::string path(bounded_text(flow_path, LONGEST_FLOW_PATH + 1));
    return path.empty() || path.size() > LONGEST_FLOW_PATH ? "./" : path + '/';
}

std::string settled(const std::string& directory) {
    std::error_code unknown;
    return std::filesystem::current_path(unknown) / directory;
}

bool can_write(const std::string& directory) { return euidaccess(directory.c_str(), W_OK) == 0; }

}  // namespace

Trader::Sessions::Sessions(Trader& trader, const Endpoint& front)
    : public_flow(trader.callback_reactor(), VAZU_PUBLIC_SUBJECT, trader.flow_directory_ + "public.flow"),
      main(*trader.trade_reactor_, front, trader.encrypt_, trader.profile_,
           {&trader.callback_reactor(), &trader, EVENT_FRONT}, trader.flow_directory_ + "private.flow"),
      query(trader.query_reactor_, front, trader.encrypt_, trader.profile_),
      query_answers(trader.callback_reactor()) {
    query_answers.open(query.get_dialog_sub_flow());
    std::lock_guard lock(trader.mutex_);
    if (!trader.ext_route_ || trader.ext_fronts_.empty()) return;
    ext.emplace(*trader.trade_reactor_, trader.ext_fronts_.take(), trader.encrypt_, trader.profile_,
                FrontSession::Events{&trader.callback_reactor(), &trader, EVENT_EXT},
                trader.flow_directory_ + "private_ext.flow");
}

Trader::Trader(const TraderProfile& profile, const Settings& settings)
    : Client(profile.network, AddressList::Start::first),
      profile_(profile),
      given_flow_directory_(flow_directory(settings.flow_path)),
      flow_directory_(settled(given_flow_directory_)),
      encrypt_(settings.encrypt),
      mode_(settings.mode),
      udp_local_address_(bounded_text(settings.udp_local_address, LONGEST_LOCAL_ADDRESS)),
      ext_route_(settings.ext_route) {}

// ---- Registration

void Trader::add_ext_front(std::string_view address) {
    std::lock_guard lock(mutex_);
    ext_fronts_.add(address);
}

void Trader::subscribe_private(Resume resume) {
    std::lock_guard lock(mutex_);
    private_resume_ = resume;
}

void Trader::subscribe_public(Resume resume) {
    std::lock_guard lock(mutex_);
    public_resume_ = resume;
}

// ---- Threads and sessions

// Without its threads the object makes no session, and so refuses every request.
void Trader::init() {
    if (!has_address() || !start_callback_thread(mode_ == MODE_SPIN)) return;
    for (const std::string& other : {settled(given_flow_directory_), given_flow_directory_}) {
        if (!can_write(flow_directory_) && can_write(other)) flow_directory_ = other;
    }
    trade_reactor_ = start_thread(mode_ == MODE_SPIN);
    query_reactor_ = start_thread(false);
    if (trade_reactor_ && query_reactor_) find_front();
}

void Trader::create_front_session(const Endpoint& front) {
    sessions_.emplace(*this, front);
    callback_reactor().append_handler(this);
    sessions().main.session.start();
}

void Trader::finish_sending() {
    const Micros start = Clock::monotonic();
    while (Clock::monotonic() < start + LAST_REQUESTS_WAIT) {
        bool waits = false;
        for (UserApiSession* session : {main_session(), ext_session()}) {
            waits |= session && session->wind_down(start - SECOND);
        }
        if (!waits) return;
        Thread::sleep(1);
    }
}

UserApiSession* Trader::main_session() const {
    Sessions* all = sessions_.get();
    return all ? &all->main.session : nullptr;
}

UserApiSession* Trader::ext_session() const {
    Sessions* all = sessions_.get();
    return all && all->ext ? &all->ext->session : nullptr;
}

QryApiSession* Trader::query_session() const {
    Sessions* all = sessions_.get();
    return all && all->main.session.is_logged_in() ? &all->query : nullptr;
}

// ---- Connections

int Trader::on_event(int code, void* param) {
    const auto number = static_cast<int>(reinterpret_cast<std::intptr_t>(param));
    switch (code) {
    case EVENT_FRONT + FrontSession::CONNECTED:
        on_connected(sessions().main, number);
        if (sessions().ext) sessions().ext->session.start();
        on_front_connected();
        break;
    case EVENT_FRONT + FrontSession::LOST:
        end_connection(sessions().main);
        on_front_disconnected(number);
        break;
    case EVENT_FRONT + FrontSession::WRONG_CONNECT:
        if (const auto front = rotate_front(sessions().main.session)) sessions().query.switch_addr(*front);
        break;
    case EVENT_EXT + FrontSession::CONNECTED: on_connected(*sessions().ext, number); break;
    case EVENT_EXT + FrontSession::LOST: end_connection(*sessions().ext); break;
    case EVENT_EXT + FrontSession::WRONG_CONNECT: rotate(sessions().ext->session, ext_fronts_); break;
    default: return Client::on_event(code, param);
    }
    return 0;
}

// Answers wait for the news of their connection, so they cannot overtake the loss of the one before. The session may
// have closed that one itself, which is no news.
void Trader::on_connected(TradeLeg& leg, int connection) {
    end_login(leg);
    leg.session.acknowledge(connection);
    leg.dialog.hold_after_run(connection);
}

void Trader::end_connection(TradeLeg& leg) {
    leg.session.close_udp_channel();
    end_login(leg);
    leg.udp_offer.reset();
    leg.udp_dialog.close();
    leg.session.delete_udp_channel();
    leg.session.acknowledge(-1);
}

// ---- Logins

void Trader::on_login(TradeLeg& leg, const LoginInfo& login) {
    // The answer to the logout before this login may have come by UDP.
    process_trade_flow(leg, leg.udp_dialog, Portion::backlog);
    if (leg.logged_in || !leg.session.is_in_step()) return;
    leg.logged_in = true;
    leg.session.set_comm_flux(login.limits);
    leg.session.shift_rtt();

    std::unique_lock lock(mutex_);
    const std::optional<Resume> private_resume = private_resume_;
    const std::optional<Resume> public_resume = public_resume_;
    lock.unlock();
    if (public_resume && is_main(leg)) {
        sessions().public_flow.open(leg.session, *public_resume, {login.trading_day, profile_.name},
                                    login.public_count);
    }
    if (private_resume) {
        const std::string owner = std::string(profile_.name) + ' ' + login.identity.UserID;
        leg.private_flow.open(leg.session, leg.goes_on ? Resume::file : *private_resume, {login.trading_day, owner},
                              login.private_count);
        leg.goes_on = !is_main(leg);
    }

    if (is_main(leg)) {
        if (ext_session()) ext_session()->resume_login();
        sessions().query.set_comm_flux(login.limits.query);
        sessions().query.start_query(login.identity);
        wait_for_query_session();
    }
    leg.session.log_in();
}

// So that the customer can ask from the login's callback. The steps only notice a stop or a loss; readiness ends the
// wait at once.
void Trader::wait_for_query_session() {
    constexpr int STEP_MS = 10;
    const Micros deadline = Clock::monotonic() + QUERY_SESSION_WAIT;
    while (callback_reactor().is_running() && sessions().main.session.is_in_step() && Clock::monotonic() < deadline) {
        if (sessions().query.wait_ready(STEP_MS)) return;
    }
}

void Trader::on_logout(TradeLeg& leg) {
    UserApiSession* ext = is_main(leg) ? ext_session() : nullptr;
    if (ext) ext->suspend_login();
    end_login(leg);
    if (ext && leg.session.is_in_step()) ext->start();
}

// Refuses new requests, then delivers all that was received under the login, and only then lets go of its flows. The
// end of the main login is also the end of the query and the ext connection.
void Trader::end_login(TradeLeg& leg) {
    leg.session.log_out();
    leg.session.end_udp_requests();
    if (is_main(leg)) {
        Sessions& all = sessions();
        all.query.stop();
        if (all.ext) all.ext->session.stop();
        process_leg(leg, Portion::backlog);
        process_qry_flow(Portion::backlog);
        if (all.ext) {
            end_connection(*all.ext);
            all.ext->goes_on = false;
        }
        all.public_flow.close();
    } else {
        process_leg(leg, Portion::backlog);
    }
    leg.private_flow.close();
    leg.logged_in = false;
}

// ---- Notices

void Trader::on_limits(TradeLeg& leg, const FluxLimits& limits) {
    leg.session.set_comm_flux(limits);
    sessions().query.set_comm_flux(limits.query);
}

void Trader::on_udp_offer(TradeLeg& leg, const Endpoint& group) {
    if (!accepts_udp() || !leg.session.is_in_step()) return;
    leg.udp_offer = group;
    accept_udp_offer(leg);
}

// An offer that came over the UDP channel itself waits until that is no longer being read.
void Trader::accept_udp_offer(TradeLeg& leg) {
    if (!leg.udp_offer || leg.udp_dialog.is_draining()) return;
    leg.session.close_udp_channel();
    process_trade_flow(leg, leg.udp_dialog, Portion::backlog);
    leg.udp_dialog.close();
    leg.udp_dialog.open(leg.session.create_udp_channel(*std::exchange(leg.udp_offer, {}), udp_local_address_));
}

}  // namespace KeloBase
