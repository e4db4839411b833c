#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "client/client.h"
#include "client/slot.h"
#include "trader/qryapisession.h"
#include "trader/tradeleg.h"
#include "trader/traderprofile.h"

namespace KeloBase {

/// The core of a trader library's interface object: its sessions, the login, and the delivery of all that comes in.
/// The library's routes come with the profile.
///
/// Three threads. The trade thread runs the trade sessions, the query thread the query session. The callback thread
/// reads every incoming flow and owns the login state.
class Trader : public Client {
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

    bool is_main(const TradeLeg& leg) const { return &leg == &sessions().main; }

    /// For answers that tell of success, before their callback.
    void on_login(TradeLeg& leg, const LoginInfo& login);
    void on_logout(TradeLeg& leg);

    void on_limits(TradeLeg& leg, const FluxLimits& limits);
    void on_udp_offer(TradeLeg& leg, const Endpoint& group);

protected:
    Trader(const TraderProfile& profile, const Settings& settings);

    // ---- For the interface methods, on any thread

    void add_ext_front(std::string_view address);
    void subscribe_private(Resume resume);
    void subscribe_public(Resume resume);

    /// Starts the threads and connects; does nothing without an address, or a second time.
    void init();

    /// Null until there is a front to connect to; the ext session also without ext routing or without an ext front.
    UserApiSession* main_session() const;
    UserApiSession* ext_session() const;

    /// Null also while the user is not logged in.
    QryApiSession* query_session() const;

    bool accepts_udp() const { return mode_ == MODE_UDP; }

private:
    using Portion = Inbox::Portion;

    struct Sessions {
        Sessions(Trader& trader, const Endpoint& front);

        ResumeFlow public_flow;
        TradeLeg main;
        std::optional<TradeLeg> ext;
        QryApiSession query;
        Inbox query_answers;
    };

    Sessions& sessions() const { return *sessions_.get(); }

    int on_event(int code, void* param) override;
    void create_front_session(const Endpoint& front) override;
    void finish_sending() override;
    void on_connected(TradeLeg& leg, int connection);
    void end_connection(TradeLeg& leg);
    void end_login(TradeLeg& leg);
    void wait_for_query_session();
    void accept_udp_offer(TradeLeg& leg);

    bool on_handle() override;
    bool process_leg(TradeLeg& leg, Portion portion);
    bool process_trade_flow(TradeLeg& leg, Inbox& inbox, Portion portion);
    bool process_qry_flow(Portion portion);
    bool dispatch_dialog(TradeLeg& leg, VazuNode::Header* root);
    bool dispatch(std::span<const Route> routes, TradeLeg& leg, VazuNode::Header* root);
    void dispatch_query(VazuNode::Header* root);

    const TraderProfile& profile_;
    const std::string given_flow_directory_;

    // Settled at the object's creation, as the program may change its working directory later. If it cannot be written
    // to at `init`, settled there; or as it was given, if only that way leads to it.
    std::string flow_directory_;
    const bool encrypt_;
    const char mode_;
    const std::string udp_local_address_;
    const bool ext_route_;

    // Set by `init`, before any session is made.
    ChannelReactor* trade_reactor_ = nullptr;
    ChannelReactor* query_reactor_ = nullptr;

    // Under `mutex_`.
    AddressList ext_fronts_;
    std::optional<Resume> private_resume_;
    std::optional<Resume> public_resume_;

    Slot<Sessions> sessions_;
};

}  // namespace KeloBase
