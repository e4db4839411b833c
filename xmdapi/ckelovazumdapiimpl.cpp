// The modes, their sessions, and where each request goes. Delivery is in delivery.cpp.

#include "ckelovazumdapiimpl.h"

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <mutex>
#include <string>

#include "utils/cpu.h"

namespace KELOLEV1API {
namespace {

using KeloBase::AddressList;
using KeloBase::ChannelReactor;
using KeloBase::FrontSession;

constexpr char MODE_MULTICAST = '2';
constexpr bool SPIN = false;

constexpr KeloBase::NetworkProfile NETWORK{
    .receive_timeout = true, .nezo_field_id = VAZU_FID_NezoUserInfo, .nezo_version = 1};

// Each is followed by what a `FrontSession` tells.
constexpr int EVENT_FRONT = 10010;
constexpr int EVENT_DERIVE = 10013;

struct NamedThread {
    const ChannelReactor* reactor;
    const char* name;
};

// Each thread that exists takes the next core of the list.
void bind_threads(const char* cores, std::initializer_list<NamedThread> threads) {
    const auto entries = KeloBase::split(KeloBase::bounded_list(cores), ',');
    auto entry = entries.begin();
    for (const auto& [reactor, name] : threads) {
        if (!reactor || entry == entries.end()) continue;
        const auto core = static_cast<unsigned>(std::strtol(std::string(*entry++).c_str(), nullptr, 10));
        if (thread_bind_cpu(reactor->get_handle(), {core})) {
            std::printf("INFO: The %s thread was successfully bound to core[%u].\n", name, core);
        } else {
            std::printf("WARNING: Unable to bind %s thread to core[%u].\n", name, core);
        }
    }
}

}  // namespace

CKELOVazuXMdApi* CKELOVazuXMdApi::CreateVazuXMdApi(const char& mode, const char& derive_mode) {
    return new CKELOVazuMdApiImpl(mode, derive_mode);
}

const char* CKELOVazuXMdApi::GetApiVersion() { return kelo_xmd_version; }

CKELOVazuMdApiImpl::CKELOVazuMdApiImpl(char mode, char derive_mode)
    : ClientApi(NETWORK, AddressList::Start::random),
      level1_by_group_(mode == MODE_MULTICAST),
      derived_by_group_(derive_mode == MODE_MULTICAST) {}

// ---- Registration

void CKELOVazuMdApiImpl::RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) {
    if (identity) register_identity(std::bit_cast<KeloBase::VazuNezoUserInfoField>(*identity));
}

void CKELOVazuMdApiImpl::RegisterDeriveServer(char* addresses) {
    std::lock_guard lock(mutex_);
    derive_servers_.add_list(addresses);
}

void CKELOVazuMdApiImpl::RegisterMulticast(char* address, char* interface_ip, char* source_ip) {
    register_group(level1_address_, address, interface_ip, source_ip);
}

void CKELOVazuMdApiImpl::RegisterDeriveMulticast(char* address, char* interface_ip, char* source_ip) {
    register_group(derive_address_, address, interface_ip, source_ip);
}

void CKELOVazuMdApiImpl::register_group(MulticastSession::Group& group, const char* address, const char* interface,
                                        const char* source) {
    std::lock_guard lock(mutex_);
    if (address) group.address = address;
    if (interface) group.interface = interface;
    if (source) group.source = source;
}

// ---- Threads and sessions

// Without its threads the object makes no session, and so refuses every request.
void CKELOVazuMdApiImpl::Init(const char* cores) {
    std::unique_lock lock(mutex_);
    const bool has_group = !level1_address_.address.empty();
    const bool has_derive_server = !level1_by_group_ && !derive_servers_.empty();
    const bool has_derive_group = derived_by_group_ && !derive_address_.address.empty();
    lock.unlock();
    if (!(level1_by_group_ ? has_group : has_address() || has_derive_server) || !start_callback_thread(SPIN)) return;

    if (!(level1_reactor_ = start_thread(SPIN))) return;
    if (has_derive_server && !(derive_server_reactor_ = start_thread(SPIN))) return;
    if (has_derive_group && !(derive_group_reactor_ = start_thread(SPIN))) return;
    if (level1_by_group_) {
        bind_threads(cores, {{&callback_reactor(), "callback"},
                             {derive_group_reactor_, "derive multicast I/O"},
                             {level1_reactor_, "lev1 multicast I/O"}});
    }

    callback_reactor().call([this] {
        inboxes_.emplace(callback_reactor());
        callback_reactor().append_handler(this);
        create_group_sessions();
    });
    if (!level1_by_group_) find_front();
}

void CKELOVazuMdApiImpl::create_group_sessions() {
    std::lock_guard lock(mutex_);
    if (derive_group_reactor_) {
        MulticastSession& group = derive_group_.emplace(derive_group_reactor_, derive_address_, std::nullopt);
        inboxes_->derive_group.open(group.get_flow());
        group.start();
    }
    if (level1_by_group_) {
        MulticastSession& group = group_.emplace(level1_reactor_, level1_address_, events(EVENT_FRONT));
        open_level1(group.get_flow());
        group.start();
    }
}

void CKELOVazuMdApiImpl::create_front_session(const KeloBase::Endpoint& front) {
    MdApiSession& session = front_.emplace(level1_reactor_, front, events(EVENT_FRONT));
    open_level1(session.get_dialog_sub_flow());
    if (derive_server_reactor_) {
        std::lock_guard lock(mutex_);
        DeriveSession& derive =
            derive_server_.emplace(derive_server_reactor_, derive_servers_.take(), events(EVENT_DERIVE), session);
        inboxes_->derive_answers.open(derive.get_answer_flow());
        inboxes_->derive_server.open(derive.get_dialog_sub_flow());
    }
    session.start();
}

// A connection's packages wait for its news, so they overtake neither that nor the loss of the one before.
void CKELOVazuMdApiImpl::open_level1(KeloBase::VazuFlow* flow) {
    inboxes_->level1.open(flow);
    inboxes_->level1.hold_after_run(-1);
}

// ---- Connections

int CKELOVazuMdApiImpl::on_event(int code, void* param) {
    const auto number = static_cast<int>(reinterpret_cast<std::intptr_t>(param));
    switch (code) {
    case EVENT_FRONT + FrontSession::CONNECTED: on_connected(number); break;
    case EVENT_FRONT + FrontSession::LOST: on_lost(number); break;
    case EVENT_FRONT + FrontSession::WRONG_CONNECT: rotate_front(*front_.get()); break;
    case EVENT_DERIVE + FrontSession::WRONG_CONNECT: rotate(*derive_server_.get(), derive_servers_); break;
    default: return Client::on_event(code, param);
    }
    return 0;
}

void CKELOVazuMdApiImpl::on_connected(int connection) {
    if (MulticastSession* group = group_.get()) group->acknowledge(connection);
    if (MdApiSession* front = front_.get()) front->acknowledge(connection);
    inboxes_->level1.hold_after_run(connection);
    on_front_connected();
}

// The session has ended the login already.
void CKELOVazuMdApiImpl::on_lost(int reason) {
    if (DeriveSession* derive = derive_server_.get()) derive->end();
    drain_level1(Portion::backlog);
    drain_derive_server(Portion::backlog);
    if (MdApiSession* front = front_.get()) front->acknowledge(-1);
    on_front_disconnected(reason);
}

// The answer's connection may be gone. Then nobody is logged in, and the news of that is on its way.
void CKELOVazuMdApiImpl::on_login() {
    if (MulticastSession* group = group_.get()) return group->log_in();
    front_.get()->log_in();
    if (derive_server_.get() && is_logged_in()) derive_server_.get()->start();
}

// ---- Requests

int CKELOVazuMdApiImpl::ReqGetConnectionInfo(int request_id) {
    return ask_session(front_.get(), [&](auto& front) { return front.request_connection_info(request_id); });
}

int CKELOVazuMdApiImpl::ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) {
    if (!login) return REQUEST_REFUSED;
    return ask_level1([&](auto& session) { return session.request_login(*login, request_id); });
}

int CKELOVazuMdApiImpl::ReqUserLogout(CKELOVazuUserLogoutField* logout, int request_id) {
    if (!logout) return REQUEST_REFUSED;
    const auto record = to_record<VazuUserLogoutField>(*logout, request_id);
    return ask_level1([&](auto& session) { return session.request_logout(record); });
}

int CKELOVazuMdApiImpl::request(const Kind& kind, Verb verb, char market_id) {
    return ask_level1([&](auto& session) { return session.request(kind, verb, market_id); });
}

int CKELOVazuMdApiImpl::request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id) {
    const auto ask = [&](auto& session) { return session.request(kind, verb, codes, count, exchange_id); };
    if (!is_derived(kind)) return ask_level1(ask);
    if (!is_logged_in()) return REQUEST_REFUSED;
    if (derived_by_group_) return ask_session(derive_group_.get(), ask, NO_DERIVE_GROUP);
    const auto ask_server = [&](DeriveSession& server) { return server.request(verb, codes, count, exchange_id); };
    return ask_session(derive_server_.get(), ask_server, NO_DERIVE_SERVER);
}

bool CKELOVazuMdApiImpl::is_logged_in() const {
    return group_.get() ? group_.get()->is_logged_in() : front_.get() && front_.get()->is_logged_in();
}

}  // namespace KELOLEV1API
