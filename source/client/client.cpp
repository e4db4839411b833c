#include "client/client.h"

#include <cstdint>
#include <mutex>

#include "utils/errorquery.h"

namespace KeloBase {
namespace {

constexpr std::uint16_t VAZU_TID_ReqComprehensiveAddress = 0x0111;
constexpr Micros SPIN_WINDOW = 150;

void end_thread(ChannelReactor& reactor) {
    reactor.stop();
    reactor.join();
}

}  // namespace

Client::Client(const NetworkProfile& profile, AddressList::Start start)
    : network_(profile), fronts_(start), name_servers_(start) {
    ErrorQuery::get_instance();
    BaseSocket::startup();
}

Client::~Client() {
    BaseSocket::cleanup();
    std::lock_guard lock(mutex_);
    others_.clear();
    callback_.reset();
    ended_.set_value();
}

// ---- Registration

void Client::register_front(const char* list) {
    std::lock_guard lock(mutex_);
    fronts_.add_list(list);
}

void Client::add_front(std::string_view address) {
    std::lock_guard lock(mutex_);
    fronts_.add(address);
}

void Client::register_name_server(const char* list) {
    std::lock_guard lock(mutex_);
    name_servers_.add_list(list);
}

void Client::register_identity(const VazuNezoUserInfoField& identity) {
    std::lock_guard lock(mutex_);
    copy_record(&identity_, identity);
}

bool Client::has_address() {
    std::lock_guard lock(mutex_);
    return !fronts_.empty() || !name_servers_.empty();
}

// ---- Threads

std::unique_ptr<ChannelReactor> Client::make_reactor(bool spin) const {
    return std::make_unique<ChannelReactor>(nullptr, spin ? ChannelReactor::FOREVER : SPIN_WINDOW, network_);
}

bool Client::start_callback_thread(bool spin) {
    std::lock_guard lock(mutex_);
    if (callback_) return false;
    callback_ = make_reactor(spin);
    end_ = ended_.get_future();
    return callback_->create() == 0;
}

ChannelReactor* Client::start_thread(bool spin) {
    std::lock_guard lock(mutex_);
    ChannelReactor* reactor = others_.emplace_back(make_reactor(spin)).get();
    reactor->wake_along(*callback_);
    return reactor->create() == 0 ? reactor : nullptr;
}

void Client::join() {
    std::unique_lock lock(mutex_);
    const std::shared_future<void> end = end_;
    lock.unlock();
    if (end.valid()) end.wait();
}

// The callback thread first, since it may be waiting for the others. What is left is then deleted without any thread.
void Client::shut_down() {
    if (std::lock_guard lock(mutex_); !callback_) return;  // a waiting `join` has left the object with this lock
    end_thread(*callback_);
    finish_sending();
    for (auto reactor = others_.rbegin(); reactor != others_.rend(); ++reactor) end_thread(**reactor);
    nezo_.reset();
}

// ---- Fronts

void Client::find_front() {
    callback_->call([this] {
        use_first_front();
        create_nezo_session();
    });
}

void Client::use_first_front() {
    std::unique_lock lock(mutex_);
    if (has_front_session_ || fronts_.empty()) return;
    has_front_session_ = true;
    const Endpoint front = fronts_.take();
    lock.unlock();
    create_front_session(front);
}

void Client::create_nezo_session() {
    std::lock_guard lock(mutex_);
    if (name_servers_.empty()) return;
    const Endpoint server = name_servers_.take();
    nezo_ = std::make_unique<NezoApiSession>(server.host.c_str(), server.port, &identity_, callback_.get(),
                                             static_cast<Handler*>(this), VAZU_TID_ReqComprehensiveAddress, network_);
    nezo_->start();
}

int Client::on_event(int code, void* param) {
    switch (code) {
    case NEZO_EVENT_CONNECT_FAILED:
        if (std::lock_guard lock(mutex_); nezo_ && name_servers_.size() > 1) {
            const Endpoint server = name_servers_.take();
            nezo_->set_connect_string(server.host.c_str(), server.port);
        }
        break;
    case NEZO_EVENT_ANSWER:
        register_named_fronts(static_cast<const char*>(param));
        use_first_front();
        break;
    case NEZO_EVENT_DONE: nezo_.reset(); break;
    }
    return 0;
}

std::optional<Endpoint> Client::rotate(FrontSession& session, AddressList& addresses) {
    std::lock_guard lock(mutex_);
    if (addresses.size() < 2 || !session.switch_addr(addresses.next())) return std::nullopt;
    return addresses.take();
}

}  // namespace KeloBase
