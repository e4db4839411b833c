#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "network/reactor/channelreactor.h"
#include "network/socket/tcpsocket.h"
#include "protocol/packageframer.h"
#include "records/shared/layouts.h"

/// What a `NezoApiSession` posts to its API.
enum NezoEvent : int {
    NEZO_EVENT_DISCONNECTED = 10199,
    NEZO_EVENT_CONNECT_FAILED = 10299,
    NEZO_EVENT_ANSWER = 10300,  ///< once; the parameter is the front's address, a `const char*` that the session owns
    NEZO_EVENT_DONE = 10301,    ///< right behind the answer: the session may be deleted
};

/// Asks a name server for the address of a front, on a thread of its own. It connects once a second until it has an
/// answer, and waits for that as long as the server keeps the connection. It never waits for the API.
///
/// For one thread of the API at a time.
class NezoApiSession final : public KeloBase::Handler, private KeloBase::Channel {
public:
    using NezoUserInfo = KeloBase::VazuNezoUserInfoField;

    /// Copies `host` and `identity`. Events go to `api_handler` on `api_reactor`.
    NezoApiSession(const char* host, int port, const NezoUserInfo* identity, KeloBase::Reactor* api_reactor,
                   KeloBase::Handler* api_handler, std::uint16_t transaction_id,
                   const KeloBase::NetworkProfile& profile);
    ~NezoApiSession() override { stop(); }

    /// The first connect comes a second later. 1, or 0 when there is no thread to be had.
    int start();

    /// Closes and ends the thread, at once in any state. Nothing is posted afterwards, but what was posted stays.
    void stop();

    /// For the next connect.
    void set_connect_string(const char* host, int port);

private:
    enum TimerId { NEZO_CONNECT_TIMER = 1, CONNECT_LIMIT_TIMER };

    bool on_timer(int id) override;
    void connect();
    int continue_connect(bool last_chance);
    void close();
    void lose_connection();
    void post(NezoEvent event, void* param = nullptr);

    int recv() override;
    int send() override;
    int get_fd() override { return socket_.get_fd(); }
    void get_fd(int& read_fd, int& write_fd) override;

    // False when the connection must end.
    bool receive();
    bool on_package(KeloBase::VazuPackage::Header* package);
    bool transmit();

    KeloBase::Reactor* const api_reactor_;
    KeloBase::Handler* const api_handler_;
    const std::string request_;  // as it travels

    std::mutex address_mutex_;
    KeloBase::Endpoint address_;

    KeloBase::ChannelReactor reactor_;
    KeloBase::Timer* connect_timer_ = nullptr;
    KeloBase::Timer* limit_timer_ = nullptr;
    KeloBase::TcpSocket socket_;
    bool connected_ = false;
    KeloBase::PackageFramer framer_;
    std::string unsent_;             // of one package
    std::size_t requests_owed_ = 0;  // behind it
    std::optional<std::string> answer_;
};

using NezoUserInfo = NezoApiSession::NezoUserInfo;
