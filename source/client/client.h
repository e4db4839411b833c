#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "client/addresslist.h"
#include "client/frontsession.h"
#include "network/nezo/nezoapisession.h"
#include "network/reactor/channelreactor.h"

namespace KeloBase {

/// The life of a library's interface object: its threads, its callback object, and the search for a front among the
/// registered ones and through name servers.
///
/// It is a handler of the callback thread, which runs all callbacks. That thread may wait for the others; they never
/// wait for it, and no lock is held during a callback.
class Client : protected Handler {
public:
    /// Null while the customer wants no callbacks.
    template <class Spi>
    Spi* get_spi() const {
        return static_cast<Spi*>(spi_.load(std::memory_order_acquire));
    }

protected:
    /// `profile` must outlive the object. `start` is for the fronts and the name servers.
    Client(const NetworkProfile& profile, AddressList::Start start);

    /// Call `shut_down` first. The reactors outlive all that a derived class owns.
    ~Client() override;

    // ---- For the interface methods, on any thread

    virtual void register_front(const char* list);
    void add_front(std::string_view address);
    void register_name_server(const char* list);
    void register_identity(const VazuNezoUserInfoField& identity);
    void register_spi(void* spi) { spi_.store(spi, std::memory_order_release); }

    /// Waits until another thread has deleted this object, and touches it no more once it waits.
    void join();

    /// Ends all threads, the last started first. It waits for a callback that is running, and for `finish_sending`.
    void shut_down();

    /// In `shut_down`, when the callback thread has ended and the others still run.
    virtual void finish_sending() {}

    // ---- The steps of `Init`, in this order

    /// True when a front or a name server is registered.
    bool has_address();

    /// False a second time, or when there is no thread to be had. A thread that spins never sleeps.
    bool start_callback_thread(bool spin);

    /// One more thread, until `shut_down`; null when there is none to be had.
    ChannelReactor* start_thread(bool spin);

    /// Has the front session made, now or when a name server answers.
    void find_front();

    // ---- On the callback thread

    ChannelReactor& callback_reactor() const { return *callback_; }

    /// Takes the name-server client's events.
    int on_event(int code, void* param) override;

    /// After a failed connect: moves `session` to the next of `addresses` and returns it. That news can be old, so the
    /// session decides whether it still wants another address.
    std::optional<Endpoint> rotate(FrontSession& session, AddressList& addresses);
    std::optional<Endpoint> rotate_front(FrontSession& session) { return rotate(session, fronts_); }

    /// Takes a name server's answer.
    virtual void register_named_fronts(const char* list) { register_front(list); }

    /// Once, when the first front is known.
    virtual void create_front_session(const Endpoint& front) = 0;

    /// The callbacks of these names.
    virtual void on_front_connected() = 0;
    virtual void on_front_disconnected(int reason) = 0;

    /// Guards all that is registered, here and in derived classes. Only the callback thread holds it while it waits,
    /// and only for threads that never take it.
    Mutex mutex_;

private:
    std::unique_ptr<ChannelReactor> make_reactor(bool spin) const;
    void use_first_front();
    void create_nezo_session();

    const NetworkProfile& network_;
    std::atomic<void*> spi_{nullptr};

    // Under `mutex_`.
    AddressList fronts_;
    AddressList name_servers_;
    VazuNezoUserInfoField identity_{};
    std::unique_ptr<ChannelReactor> callback_;  // set once, before its thread starts
    std::vector<std::unique_ptr<ChannelReactor>> others_;
    std::promise<void> ended_;
    std::shared_future<void> end_;  // valid once there are threads

    // The callback thread's.
    bool has_front_session_ = false;
    std::unique_ptr<NezoApiSession> nezo_;
};

}  // namespace KeloBase
