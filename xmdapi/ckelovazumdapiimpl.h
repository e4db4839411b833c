#pragma once

#include <cstdint>
#include <optional>

#include "client/clientapi.h"
#include "client/inbox.h"
#include "client/outofmemory.h"
#include "client/slot.h"
#include "derivesession.h"
#include "kinds.h"
#include "mdapisession.h"
#include "multicastsession.h"
#include "packages.h"
#include "snapshots.h"
#include "xmdapi.h"

namespace KELOLEV1API {

/// The interface object. Level-1 data comes from a front or from a group, derived data from a derive server or from a
/// group. Each session has a thread that fills its flow; the callback thread makes the sessions and reads the flows.
class CKELOVazuMdApiImpl final : public KeloBase::ClientApi<CKELOVazuXMdApi, CKELOVazuXMdSpi, KeloBase::Client> {
public:
    CKELOVazuMdApiImpl(char mode, char derive_mode);

    void Init(const char* cores) override;

    void RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) override;
    void RegisterMulticast(char* address, char* interface_ip, char* source_ip) override;
    void RegisterDeriveServer(char* addresses) override;
    void RegisterDeriveMulticast(char* address, char* interface_ip, char* source_ip) override;

    int ReqGetConnectionInfo(int request_id) override;
    int ReqUserLogin(CKELOVazuReqUserLoginField* login, int request_id) override;
    int ReqUserLogout(CKELOVazuUserLogoutField* logout, int request_id) override;

#define BY_Security(Method, Name, verb)                              \
    int Method(char** codes, int count, char exchange_id) override { \
        return request(kind::Name, verb, codes, count, exchange_id); \
    }
#define BY_Market(Method, Name, verb) \
    int Method(char market_id) override { return request(kind::Name, verb, market_id); }
#define KIND(Name, base, By, ...) \
    BY_##By(Subscribe##Name, Name, SUBSCRIBE) BY_##By(UnSubscribe##Name, Name, UNSUBSCRIBE)
#define INQUIRY(Name, transaction_id, Structure)                                                  \
    int ReqInquiry##Name##Mirror(CKELOVazu##Structure##Field* inquiry, int request_id) override { \
        return inquire(transaction_id, inquiry, request_id);                                      \
    }
    KELO_MD_KINDS(KIND)
    KELO_MD_INQUIRIES(INQUIRY)
#undef BY_Security
#undef BY_Market
#undef KIND
#undef INQUIRY

private:
    using Portion = KeloBase::Inbox::Portion;

    /// Who has written a package. Only a server sends snapshots in slices.
    enum class Origin { server, local };

    /// In the order of their turns.
    struct Inboxes {
        explicit Inboxes(KeloBase::ChannelReactor& reactor)
            : level1(reactor), derive_group(reactor), derive_answers(reactor), derive_server(reactor) {}

        KeloBase::Inbox level1;
        KeloBase::Inbox derive_group;
        KeloBase::Inbox derive_answers;
        KeloBase::Inbox derive_server;
    };

    // ---- On the customer's threads

    void register_group(MulticastSession::Group& group, const char* address, const char* interface, const char* source);

    /// Every request passes here: `ask(*session)`, or `otherwise` when there is no such session.
    template <class Session, class Ask>
    static int ask_session(Session* session, Ask ask, int otherwise = REQUEST_REFUSED) {
        return session ? KeloBase::unless_out_of_memory([&] { return ask(*session); }) : otherwise;
    }

    /// The same of the level-1 group or of the front, whichever there is.
    template <class Ask>
    int ask_level1(Ask ask) {
        return group_.get() ? ask_session(group_.get(), ask) : ask_session(front_.get(), ask);
    }

    bool is_logged_in() const;
    int request(const Kind& kind, Verb verb, char** codes, int count, char exchange_id);
    int request(const Kind& kind, Verb verb, char market_id);

    int inquire(std::uint16_t transaction_id, const auto* inquiry, int request_id) {
        if (!inquiry) return REQUEST_REFUSED;
        const auto record = to_record<VazuInquiryMarketDataField>(*inquiry, request_id);
        return ask_session(front_.get(), [&](auto& front) { return front.inquire(transaction_id, record); });
    }

    // ---- On the callback thread

    KeloBase::FrontSession::Events events(int first_code) { return {&callback_reactor(), this, first_code}; }
    void create_group_sessions();
    void register_named_fronts(const char* list) override {
        if (!KeloBase::split(list, ',').empty()) register_front(list);
    }
    void create_front_session(const KeloBase::Endpoint& front) override;
    void open_level1(KeloBase::VazuFlow* flow);
    int on_event(int code, void* param) override;
    void on_connected(int connection);
    void on_lost(int reason);
    void on_login();

    // In delivery.cpp.
    bool on_handle() override;
    bool drain_local(KeloBase::Inbox& inbox, Portion portion);
    bool drain_level1(Portion portion);
    bool drain_derive_server(Portion portion);
    void dispatch(KeloBase::VazuNode::Header* root, Origin origin);

    template <auto Callback>
    void deliver_return(KeloBase::VazuNode::Header* root, Origin origin);

    const bool level1_by_group_;
    const bool derived_by_group_;

    // Under `mutex_`.
    MulticastSession::Group level1_address_;
    MulticastSession::Group derive_address_;
    KeloBase::AddressList derive_servers_;

    // Set by `Init`, before any session is made; null where the mode or the addresses call for none.
    KeloBase::ChannelReactor* level1_reactor_ = nullptr;
    KeloBase::ChannelReactor* derive_server_reactor_ = nullptr;
    KeloBase::ChannelReactor* derive_group_reactor_ = nullptr;

    KeloBase::Slot<MdApiSession> front_;
    KeloBase::Slot<MulticastSession> group_;
    KeloBase::Slot<DeriveSession> derive_server_;
    KeloBase::Slot<MulticastSession> derive_group_;

    // The callback thread's.
    std::optional<Inboxes> inboxes_;
    Snapshots<CKELOVazuMarketDataField> snapshots_;  // also of the SP kind
    Snapshots<CKELOVazuRapidMarketDataField> rapid_snapshots_;
};

}  // namespace KELOLEV1API
