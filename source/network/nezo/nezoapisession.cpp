#include "network/nezo/nezoapisession.h"

#include <cerrno>
#include <span>
#include <utility>

#include "base/text.h"
#include "protocol/recordtraits.h"
#include "protocol/vazuflow.h"

using namespace KeloBase;

namespace {

using Header = VazuPackage::Header;

constexpr std::size_t READ_SIZE = 20480;

std::string scrambled(const Header& package) {
    std::string bytes(package.size(), '\0');
    VazuPackage::encrypt(&package, reinterpret_cast<Header*>(bytes.data()));
    return bytes;
}

std::string make_request(NezoUserInfo identity, std::uint16_t transaction_id, const NetworkProfile& profile) {
    constexpr std::uint16_t BODY_SIZE = 2 * sizeof(VazuNode::Header) + sizeof identity;
    char buffer[sizeof(Header) + BODY_SIZE];
    auto* header = reinterpret_cast<Header*>(buffer);
    *header = {BODY_SIZE, VAZU_DIALOG_SUBJECT, 1};
    identity.NezoVer = profile.nezo_version;

    VazuPackage package;
    package.attach(header);
    copy_record(package.alloc(transaction_id)->append(profile.nezo_field_id, sizeof identity), identity);
    package.commit();
    return scrambled(*header);
}

}  // namespace

NezoApiSession::NezoApiSession(const char* host, int port, const NezoUserInfo* identity, Reactor* api_reactor,
                               Handler* api_handler, std::uint16_t transaction_id, const NetworkProfile& profile)
    : api_reactor_(api_reactor),
      api_handler_(api_handler),
      request_(make_request(*identity, transaction_id, profile)),
      reactor_(nullptr, 0, profile),
      framer_(READ_SIZE) {
    set_connect_string(host, port);
}

int NezoApiSession::start() {
    connect_timer_ = reactor_.append_timer(NEZO_CONNECT_TIMER, SECOND, true, this);
    return reactor_.create() == 0;
}

void NezoApiSession::stop() {
    reactor_.stop();
    reactor_.join();
    reactor_.free_timer(std::exchange(connect_timer_, nullptr));
    close();
}

void NezoApiSession::set_connect_string(const char* host, int port) {
    std::lock_guard lock(address_mutex_);
    address_ = {host, port};
}

void NezoApiSession::post(NezoEvent event, void* param) {
    api_reactor_->append_event(event, param, nullptr, api_handler_);
}

// ---- Connecting and closing

bool NezoApiSession::on_timer(int id) {
    if (id == CONNECT_LIMIT_TIMER) {
        continue_connect(true);
    } else if (!socket_.is_valid()) {
        connect();
    }
    return true;
}

void NezoApiSession::connect() {
    std::unique_lock lock(address_mutex_);
    const Endpoint address = address_;
    lock.unlock();

    if (socket_.open() && socket_.begin_connect(address.host.c_str(), address.port)) {
        limit_timer_ =
            reactor_.append_timer(CONNECT_LIMIT_TIMER, TcpSocket::CONNECT_LIMIT_MS * MILLISECOND, true, this);
        reactor_.append_channel(this);
    } else {
        socket_.close();
        post(NEZO_EVENT_CONNECT_FAILED);
    }
}

int NezoApiSession::continue_connect(bool last_chance) {
    const TcpSocket::Connect outcome = socket_.finish_connect();
    if (outcome == TcpSocket::Connect::pending && !last_chance) return SEND_BLOCKED;
    if (outcome == TcpSocket::Connect::done) {
        reactor_.free_timer(std::exchange(limit_timer_, nullptr));
        connect_timer_->active = false;
        connected_ = true;
        unsent_ = scrambled({0, VAZU_DIALOG_SUBJECT, 0});
    } else {
        close();
        post(NEZO_EVENT_CONNECT_FAILED);
    }
    return SEND_BUSY;
}

void NezoApiSession::close() {
    reactor_.free_timer(std::exchange(limit_timer_, nullptr));
    reactor_.delete_channel(this);
    socket_.close();
    connected_ = false;
    framer_.reset();
    unsent_.clear();
    requests_owed_ = 0;
}

void NezoApiSession::lose_connection() {
    close();
    connect_timer_->active = !answer_;
    post(NEZO_EVENT_DISCONNECTED);
}

// ---- Receiving

int NezoApiSession::recv() {
    if (!connected_) return continue_connect(false);
    if (!receive()) lose_connection();
    return 0;
}

bool NezoApiSession::receive() {
    if (answer_) framer_.reset();  // what follows it is read only to notice the end
    const std::span<char> room = framer_.room();
    const int size = socket_.recv(room.data(), room.size());
    if (size <= 0) return size < 0 && errno == EAGAIN;

    framer_.filled(static_cast<std::size_t>(size));
    while (!answer_) {
        Header* package = framer_.next();
        if (!package) return !framer_.is_broken();
        if (!on_package(package)) return false;
    }
    return true;
}

bool NezoApiSession::on_package(Header* package) {
    VazuPackage::decrypt(package);
    if (package->length == 0) {
        if (package->flow_id != VAZU_DIALOG_SUBJECT) return package->flow_id == 0 && package->sequence == 0;
        ++requests_owed_;
        reactor_.enable_channel(this);
        return transmit();
    }
    if (package->length < sizeof(VazuNode::Header) || package->sequence != 1) return false;

    answer_.emplace(bounded_text(package->root()->content(), package->length - sizeof(VazuNode::Header)));
    post(NEZO_EVENT_ANSWER, answer_->data());
    post(NEZO_EVENT_DONE);
    return true;
}

// ---- Sending

void NezoApiSession::get_fd(int& read_fd, int& write_fd) {
    read_fd = get_fd();
    write_fd = unsent_.empty() ? 0 : read_fd;
}

int NezoApiSession::send() {
    if (!connected_) return continue_connect(false);
    if (transmit()) return unsent_.empty() ? SEND_IDLE : SEND_BLOCKED;
    lose_connection();
    return SEND_BUSY;
}

bool NezoApiSession::transmit() {
    while (!unsent_.empty() || requests_owed_ > 0) {
        if (unsent_.empty()) {
            unsent_ = request_;
            --requests_owed_;
        }
        const int written = socket_.send(unsent_.data(), unsent_.size());
        if (written <= 0) return written < 0 && errno == EAGAIN;
        unsent_.erase(0, static_cast<std::size_t>(written));
    }
    return true;
}
