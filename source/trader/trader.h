#pragma once

#include <atomic>
#include <cstdint>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "network/nezo/nezoapisession.h"
#include "network/reactor/channelreactor.h"
#include "trader/addresslist.h"
#include "trader/qryapisession.h"
#include "trader/tradeleg.h"
#include "trader/traderprofile.h"

namespace KeloBase {

/// The core of a trader library's interface object: threads, addresses, sessions, login, and the delivery of all that
/// comes in. The library derives from it and adds its requests; its routes come with the profile.
///
/// Three threads. The trade thread runs the trade sessions, the query thread the query session. The callback thread
/// reads every incoming flow, runs the callbacks and owns the login state. It may wait for the other two; they never
/// wait for it, and no lock is held during a callback.
class Trader : private Handler {
public:
    /// The factory's arguments; the texts may be null.
    struct Settings {
        const char* flow_path;
        bool encrypt;
        char mode;
        const char* udp_local_address;
        bool ext_route;
    };

    static constexpr char MODE_UDP = '1';
    static constexpr char MODE_SPIN = '2';

    // ---- For routes, on the callback thread

    template <class Spi>
    Spi* get_spi() const {
        return static_cast<Spi*>(spi_.load(std::memory_order_acquire));
    }

    bool is_main(const TradeLeg& leg) const { return &leg == &sessions().main; }

    /// For answers that tell of success, before their callback.
    void on_login(TradeLeg& leg, const LoginInfo& login);
    void on_logout(TradeLeg& leg);

    void on_limits(TradeLeg& leg, const FluxLimits& limits);
    void on_udp_offer(TradeLeg& leg, const Endpoint& group);

protected:
    /// Longer address lists are cut.
    static constexpr std::size_t LONGEST_LIST = 1023;

    Trader(const TraderProfile& profile, const Settings& settings);

    /// Call `shut_down` first.
    ~Trader() override;

    // ---- For the interface methods, on any thread

    void add_front(std::string_view address);
    void add_ext_front(std::string_view address);
    void register_name_server(const char* list);
    void register_identity(const VazuNezoUserInfoField& identity);
    void register_spi(void* spi) { spi_.store(spi, std::memory_order_release); }
    void subscribe_private(Resume resume);
    void subscribe_public(Resume resume);

    /// Starts the threads and connects; does nothing without an address, or a second time.
    void init();

    /// Waits until another thread has deleted this object, and touches it no more once it waits.
    void join();

    /// Ends all threads. It waits for a callback that is running, and for nothing else.
    void shut_down();

    /// Null until there is a front to connect to; the ext session also without ext routing or without an ext front.
    UserApiSession* main_session() const;
    UserApiSession* ext_session() const;

    /// Null also while the user is not logged in.
    QryApiSession* query_session() const;

    /// The `NezoNodeID` that was registered when the sessions were made, as a number.
    int get_node_ref() const { return sessions().node_ref; }
    char get_mode() const { return mode_; }

    // ---- What only the library knows, on the callback thread

    /// The library's `RegisterFront`, for a name server's answer.
    virtual void register_front(const char* list) = 0;
    virtual void on_front_connected() = 0;
    virtual void on_front_disconnected(int reason) = 0;

private:
    using Portion = Inbox::Portion;

    struct Threads {
        Threads(const NetworkProfile& profile, bool spin);

        ChannelReactor callback;
        ChannelReactor trade;
        ChannelReactor query;
    };

    struct Sessions {
        Sessions(Trader& trader, const Endpoint& front);

        ResumeFlow public_flow;
        TradeLeg main;
        std::optional<TradeLeg> ext;
        QryApiSession query;
        Inbox query_answers;
        int node_ref;
    };

    Sessions& sessions() const { return *sessions_.load(std::memory_order_acquire); }

    int on_event(int code, void* param) override;
    void create_front_session();
    void create_nezo_session();
    void on_connected(TradeLeg& leg, int connection);
    void rotate_front(TradeLeg& leg, AddressList& fronts);
    void end_connection(TradeLeg& leg);
    void end_login(TradeLeg& leg);
    void wait_for_query_session();
    void accept_udp_offer(TradeLeg& leg);

    bool on_handle() override;
    bool process_leg(TradeLeg& leg, Portion portion);
    bool process_trade_flow(TradeLeg& leg, Inbox& inbox, Portion portion);
    bool process_qry_flow(Portion portion);
    void dispatch(std::span<const Route> routes, TradeLeg& leg, VazuNode::Header* root);
    void dispatch_query(VazuNode::Header* root);

    const TraderProfile& profile_;
    const std::string flow_directory_;
    const bool encrypt_;
    const char mode_;
    const std::string udp_local_address_;
    const bool ext_route_;
    std::atomic<void*> spi_{nullptr};

    // Under `mutex_`. Only the callback thread holds it while it waits, and only for threads that never take it.
    Mutex mutex_;
    AddressList fronts_;
    AddressList ext_fronts_;
    AddressList name_servers_;
    VazuNezoUserInfoField identity_{};
    std::optional<Resume> private_resume_;
    std::optional<Resume> public_resume_;
    std::unique_ptr<Threads> threads_;  // set once, before the threads start
    std::promise<void> ended_;
    std::shared_future<void> end_;  // valid once there are threads

    std::atomic<Sessions*> sessions_{nullptr};  // owned; set once, when all of it exists
    std::unique_ptr<NezoApiSession> nezo_;      // the callback thread's
};

}  // namespace KeloBase
