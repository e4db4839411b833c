#include "network/tcp/tcpvazuclientchannel.h"

#include <string.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstring>
#include <utility>

namespace KeloBase {
namespace {

using Header = VazuPackage::Header;

// One read, and one write of each flow, in a pass: enough to make the system call cheap, too little to hold others up.
constexpr std::size_t READ_SIZE = 32 * 1024;
constexpr std::size_t WRITE_SIZE = 48 * 1024;
constexpr std::size_t CONTROL_SEGMENT = 1024;

// Longer than the peer's system usually takes to acknowledge what its program has not read.
constexpr Micros ACKNOWLEDGE_TIME = 50 * MILLISECOND;

template <class Items>
auto* item_of(Items& items, std::uint16_t flow_id) {
    const auto item = std::ranges::find(items, flow_id, [](const auto& each) { return each.flow->get_flow_id(); });
    return item == items.end() ? nullptr : &*item;
}

const Header* package_at(std::span<const char> batch, std::size_t offset) {
    return reinterpret_cast<const Header*>(batch.data() + offset);
}

// What was sent may have been a login, and scrambling hides nothing.
void wipe(std::vector<char>& buffer) {
    buffer.resize(buffer.capacity());
    explicit_bzero(buffer.data(), buffer.size());
}

}  // namespace

TcpVazuClientChannel::TcpVazuClientChannel(ChannelReactor* reactor, VazuClientSession* session)
    : VazuChannel(reactor),
      session_(session),
      informer_(reactor, this),
      framer_(READ_SIZE),
      control_flow_(0, CONTROL_SEGMENT, CONTROL_SEGMENT, nullptr, 0, true) {
    pub_items_.push_back({&control_flow_, nullptr, std::make_unique<FlowReader>(&control_flow_, &informer_)});

    // `send_early` runs inside a commit, which must not fail.
    scrambled_.reserve(WRITE_SIZE);
    half_sent_.reserve(MAX_PACKAGE_SIZE);
}

TcpVazuClientChannel::~TcpVazuClientChannel() {
    drop_socket();
    wipe(scrambled_);
    wipe(half_sent_);
}

TcpVazuClientChannel::PubItem* TcpVazuClientChannel::get_pub_item(std::uint16_t flow_id) {
    return item_of(pub_items_, flow_id);
}

TcpVazuClientChannel::SubItem* TcpVazuClientChannel::get_sub_item(std::uint16_t flow_id) {
    return item_of(sub_items_, flow_id);
}

// ---- Connecting and closing

bool TcpVazuClientChannel::connect(const char* ip, int port) {
    assert(reactor_->is_inside() && !is_valid());
    accepted_ = paused_ = false;
    if (socket_.open() && socket_.begin_connect(ip, port)) {
        reactor_->append_channel(this);
        return true;
    }
    socket_.close();
    session_->on_wrong_connect();
    return false;
}

void TcpVazuClientChannel::create(int fd) {
    assert(reactor_->is_inside() && !is_valid());
    accepted_ = true;
    socket_.open(fd);
    socket_.set_blocking(false);
    last_recv_ = Clock::monotonic();
    reactor_->append_channel(this);
}

void TcpVazuClientChannel::joined_reactor() {
    if (accepted_) establish();
}

void TcpVazuClientChannel::connect_timeout() {
    if (is_valid() && !connected_) continue_connect(true);
}

int TcpVazuClientChannel::continue_connect(bool last_chance) {
    const TcpSocket::Connect outcome = socket_.finish_connect();
    if (outcome == TcpSocket::Connect::pending && !last_chance) return SEND_BLOCKED;
    if (outcome == TcpSocket::Connect::done) {
        establish();
    } else {
        drop_socket();
        session_->on_wrong_connect();
    }
    return SEND_BUSY;
}

void TcpVazuClientChannel::establish() {
    connected_ = sub_req_due_ = true;
    acknowledge_timer_ = reactor_->append_timer(0, ACKNOWLEDGE_TIME, true, this);
    last_send_ = last_recv_ = Clock::monotonic();
    session_->on_connected();
}

void TcpVazuClientChannel::drop_socket() {
    if (!is_valid()) return;
    reactor_->delete_channel(this);
    reactor_->free_timer(std::exchange(acknowledge_timer_, nullptr));
    if (std::exchange(resets_, false)) socket_.reset_at_end(socket_.get_unacknowledged() > 0);
    socket_.close();
}

int TcpVazuClientChannel::close(int reason) {
    assert(reactor_->is_inside());
    drop_socket();
    if (!std::exchange(connected_, false)) return reason;

    framer_.reset();
    half_sent_.clear();
    socket_full_ = sending_ended_ = false;
    last_data_ = LONG_AGO;
    send_failure_ = 0;
    control_flow_.clear(0);
    pub_items_.front().reader->reset();
    for (PubItem& item : std::span(pub_items_).subspan(1)) item.reader.reset();
    for (SubItem& item : sub_items_) item.subscription.on_disconnected();
    if (!accepted_) {
        if (PubItem* requests = get_pub_item(VAZU_DIALOG_SUBJECT)) requests->flow->create();
        if (SubItem* answers = get_sub_item(VAZU_DIALOG_SUBJECT)) answers->flow->create();
    }
    session_->on_disconnected(reason);
    return reason;
}

// ---- Flows

void TcpVazuClientChannel::publish(VazuFlow* flow, FlowReadCallback* callback) {
    assert(reactor_->is_inside());
    if (!get_pub_item(flow->get_flow_id())) pub_items_.push_back({flow, callback, nullptr});
}

void TcpVazuClientChannel::subscribe(VazuFlow* flow) {
    assert(reactor_->is_inside());
    SubItem* item = get_sub_item(flow->get_flow_id());
    if (!item) item = &sub_items_.emplace_back();
    item->flow = flow;
    item->subscription.renew();
    sub_req_due_ = true;
    informer_.wake_up(true);
}

void TcpVazuClientChannel::send_sub_req() {
    if (!connected_) return;
    sub_req_due_ = false;
    const Micros now = Clock::monotonic();
    for (SubItem& item : sub_items_) {
        if (item.subscription.take_request(now)) send_control(item.flow->get_flow_id(), item.flow->get_count());
    }
}

void TcpVazuClientChannel::send_heart_beat() {
    if (connected_ && Clock::monotonic() - last_send_ >= SECOND && !is_available()) send_control(0, 0);
}

void TcpVazuClientChannel::end_sending() {
    if (!std::exchange(sending_ended_, true)) ::shutdown(get_fd(), SHUT_WR);
}

void TcpVazuClientChannel::send_control(std::uint16_t flow_id, int count) {
    if (sending_ended_) return;
    *reinterpret_cast<Header*>(control_flow_.alloc(sizeof(Header))) = {0, flow_id, static_cast<std::uint32_t>(count)};
    control_flow_.commit(sizeof(Header));
}

// ---- Receiving

int TcpVazuClientChannel::recv() {
    if (!connected_) return continue_connect(false);
    if (paused_) return 0;
    bool more;
    const int reason = receive(more);
    return reason == 0 ? 0 : close(reason);
}

int TcpVazuClientChannel::receive(bool& more) {
    const std::span<char> room = framer_.room();
    const int size = socket_.recv(room.data(), room.size());
    more = size > 0;
    if (size == 0) return CLOSE_BY_PEER;
    if (size < 0) return errno == EAGAIN ? 0 : CLOSE_RECV_ERROR;

    framer_.filled(static_cast<std::size_t>(size));
    int reason = 0;
    for (Header* package; reason == 0 && (package = framer_.next());) {
        if (VazuPackage::decrypt(package)) set_encrypt(true);
        reason = package->length > 0 ? on_data(package) : on_control(*package);
    }
    publish_staged();
    if (reason != 0) return reason;
    last_recv_ = Clock::monotonic();
    return framer_.is_broken() ? CLOSE_BAD_LENGTH : 0;
}

void TcpVazuClientChannel::publish_staged() {
    if (staged_) std::exchange(staged_, nullptr)->publish();
}

int TcpVazuClientChannel::on_data(Header* package) {
    SubItem* item = get_sub_item(package->flow_id);
    if (!item) return CLOSE_UNKNOWN_FLOW;
    if (item->flow != staged_) publish_staged();
    char* room = item->flow->alloc(package->size());
    switch (item->subscription.judge(package->sequence, item->flow->next_number())) {
    case Subscription::Verdict::out_of_sequence: return CLOSE_BAD_SEQUENCE;
    case Subscription::Verdict::drop:
        publish_staged();
        send_sub_req();
        return 0;
    case Subscription::Verdict::store: break;
    }
    if (const int reason = VazuPackage::check_child_node(package)) return reason;
    std::memcpy(room, package, package->size());
    item->flow->stage(package->size());
    staged_ = item->flow;
    return 0;
}

int TcpVazuClientChannel::on_control(const Header& package) {
    if (package.flow_id == 0) return package.sequence == 0 ? 0 : CLOSE_BAD_HEARTBEAT;

    // A request for what is not published, not yet written or given up already is ignored.
    PubItem* item = get_pub_item(package.flow_id);
    if (!item) return 0;
    const bool first = !item->reader;
    if (first) item->reader = std::make_unique<FlowReader>(item->flow, &informer_, item->callback);
    if (item->reader->seek(static_cast<int>(package.sequence))) {
        informer_.wake_up(true);
    } else if (first) {
        item->reader.reset();
    }
    return 0;
}

// ---- Sending

bool TcpVazuClientChannel::is_available() {
    return send_failure_ != 0 || !half_sent_.empty() ||
           std::ranges::any_of(pub_items_, [](PubItem& item) { return item.reader && item.reader->is_available(); });
}

void TcpVazuClientChannel::get_fd(int& read_fd, int& write_fd) {
    read_fd = get_fd();
    write_fd = is_available() ? read_fd : 0;
}

int TcpVazuClientChannel::send() {
    if (!connected_) return continue_connect(false);
    if (resets_ && acknowledge_timer_->next == Reactor::NEVER) {
        reactor_->set_timer(acknowledge_timer_, Clock::monotonic() + ACKNOWLEDGE_TIME);
    }
    if (sub_req_due_) send_sub_req();
    if (!is_available()) return reactor_->is_spinning() ? SEND_NONE : SEND_IDLE;

    send_early();
    if (const int reason = send_failure_) {
        // The peer may have answered before it went away.
        for (bool more = true; more && receive(more) == 0;) {
        }
        close(reason);
        return SEND_BUSY;
    }
    if (socket_full_) return reactor_->is_spinning() ? SEND_NONE : SEND_BLOCKED;

    // Sending comes first: it gives segments back too, and much faster than the system makes new ones.
    if (is_available()) return SEND_BUSY;
    for (PubItem& item : pub_items_) item.flow->prepare();
    return SEND_BUSY;
}

void TcpVazuClientChannel::send_early() {
    if (!connected_ || send_failure_ != 0) return;
    send_failure_ = transmit();
    last_send_ = Clock::monotonic();
}

// What the peer's system has acknowledged, even a slow peer is to read, however the connection ends.
bool TcpVazuClientChannel::on_timer(int /*id*/) {
    resets_ = resets_ && (!half_sent_.empty() || socket_.get_unacknowledged() > 0);
    if (!resets_) {
        socket_.reset_at_end(false);
        reactor_->set_timer(acknowledge_timer_, Reactor::NEVER);
    }
    return true;
}

int TcpVazuClientChannel::transmit() {
    if (!half_sent_.empty()) {
        std::size_t written;
        if (const int reason = write(half_sent_, written)) return reason;
        half_sent_.erase(half_sent_.begin(), half_sent_.begin() + static_cast<std::ptrdiff_t>(written));
    }
    for (std::size_t served = 0; served < pub_items_.size() && half_sent_.empty(); ++served) {
        if (FlowReader* reader = pub_items_[turn_].reader.get()) {
            if (const int reason = transmit(*reader)) return reason;
            if (!reader->is_clean()) break;
        }
        turn_ = (turn_ + 1) % pub_items_.size();
    }
    return 0;
}

int TcpVazuClientChannel::transmit(FlowReader& reader) {
    const std::span<const char> batch = reader.get(WRITE_SIZE);
    if (batch.empty()) return 0;
    const std::span<const char> bytes = get_encrypt() ? encrypt_package(batch) : batch;
    std::size_t written;
    if (const int reason = write(bytes, written)) return reason;
    if (written > 0 && &reader != pub_items_.front().reader.get()) {
        if (answer_reader_) answer_reader_->wake_up(true);
        last_data_ = Clock::monotonic();
        if (!accepted_ && !std::exchange(resets_, true)) socket_.reset_at_end(true);
    }
    if (written == bytes.size()) return 0;

    std::size_t boundary = 0;
    while (boundary < written) boundary += package_at(batch, boundary)->size();
    half_sent_.assign(bytes.data() + written, bytes.data() + boundary);
    reader.restore(batch.size() - boundary);
    return 0;
}

int TcpVazuClientChannel::write(std::span<const char> bytes, std::size_t& written) {
    const int result = socket_.send(bytes.data(), bytes.size());
    written = static_cast<std::size_t>(std::max(result, 0));
    socket_full_ = result < 0;
    if (result == 0) return CLOSE_SENT_NOTHING;
    return result > 0 || errno == EAGAIN ? 0 : CLOSE_SEND_ERROR;
}

// The flow keeps its packages in the clear.
std::span<const char> TcpVazuClientChannel::encrypt_package(std::span<const char> batch) {
    if (scrambled_.size() < batch.size()) scrambled_.resize(batch.size());
    for (std::size_t at = 0; at < batch.size(); at += package_at(batch, at)->size()) {
        VazuPackage::encrypt(package_at(batch, at), reinterpret_cast<Header*>(scrambled_.data() + at));
    }
    return {scrambled_.data(), batch.size()};
}

}  // namespace KeloBase
