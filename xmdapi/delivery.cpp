// How the callback thread reads the flows, and the five ways from a package to a callback: answer, subscription answer,
// row, pass-through and merged. Leaves are taken by position, and a package that lacks one is dropped.

#include <optional>
#include <type_traits>

#include "ckelovazumdapiimpl.h"
#include "client/callbacks.h"
#include "client/copybyname.h"
#include "protocol/received.h"

namespace KELOLEV1API {
namespace {

using KeloBase::Client;
using KeloBase::copy_by_name;
using KeloBase::Received;
using KeloBase::routes::call;
using KeloBase::routes::RecordOf;
using Leaves = KeloBase::VazuNode::Iterator;
using Node = KeloBase::VazuNode::Header;
using Spi = CKELOVazuXMdSpi;

constexpr char END_OF_INQUIRY = '3';

/// The `ErrorID` of an answer that has both leaves.
std::optional<int> error_of(Node* root) {
    Leaves leaves(root);
    leaves.next();
    Node* info = leaves.next();
    return info ? std::optional(Received<CKELOVazuRspInfoField>(info)->ErrorID) : std::nullopt;
}

/// A `Record` other than the callback's structure has the request id as well; a subscription's answer has none.
template <auto Callback, class Record = RecordOf<Callback>>
void answer(const Client& client, Node* root) {
    Leaves leaves(root);
    Node* first = leaves.next();
    Node* second = leaves.next();
    if (!second) return;
    const Received<Record> record(first);
    RecordOf<Callback> structure;
    CKELOVazuRspInfoField info;
    copy_by_name(structure, *record);
    copy_by_name(info, *Received<CKELOVazuRspInfoField>(second));
    if constexpr (std::is_same_v<Record, RecordOf<Callback>>) {
        call<Callback>(client, &structure, &info);
    } else {
        call<Callback>(client, &structure, &info, record->UserRequestID);
    }
}

template <auto Callback>
void row(const Client& client, Node* root) {
    Leaves leaves(root);
    Node* first = leaves.next();
    if (!first) return;
    const Received<VazuQryRspInfoField> head(first);
    CKELOVazuRspInfoField info;
    copy_by_name(info, *head);
    if (head->EndFlag == END_OF_INQUIRY) {
        call<Callback>(client, nullptr, &info, head->UserRequestID, true);
    } else if (Node* second = leaves.next()) {
        RecordOf<Callback> structure;
        KeloBase::copy_record(&structure, *Received<RecordOf<Callback>>(second));
        call<Callback>(client, &structure, &info, head->UserRequestID, false);
    }
}

template <auto Callback, class Record = RecordOf<Callback>>
void pass_through(const Client& client, Node* root) {
    Node* leaf = Leaves(root).next();
    if (leaf && leaf->id == KeloBase::RecordTraits<Record>::id) call<Callback>(client, Received<Record>(leaf).get());
}

// The customer gets a copy: what is written into it must not reach the next snapshot.
template <auto Callback, class Record>
void merged(const Client& client, Node* root, Snapshots<Record>& snapshots) {
    const Record* snapshot = snapshots.merge(root);
    if (!snapshot) return;
    Record copy;
    KeloBase::copy_record(&copy, *snapshot);
    call<Callback>(client, &copy);
}

}  // namespace

bool CKELOVazuMdApiImpl::on_handle() {
    bool worked = drain_level1(Portion::turn);
    worked |= drain_local(inboxes_->derive_group, Portion::turn);
    worked |= drain_derive_server(Portion::turn);
    return worked;
}

// A flow that the library writes itself.
bool CKELOVazuMdApiImpl::drain_local(KeloBase::Inbox& inbox, Portion portion) {
    return inbox.drain(portion, [this](Node* root) {
        dispatch(root, Origin::local);
        return true;
    });
}

bool CKELOVazuMdApiImpl::drain_level1(Portion portion) {
    if (level1_by_group_) return drain_local(inboxes_->level1, portion);
    return inboxes_->level1.drain(portion, [this](Node* root) {
        if (!kind::RapidMarketData.has(root->id)) dispatch(root, Origin::server);
        return true;
    });
}

// Of a derive server the customer hears returns and refusals, each behind the local answers that were given before it.
bool CKELOVazuMdApiImpl::drain_derive_server(Portion portion) {
    bool worked = drain_local(inboxes_->derive_answers, portion);
    worked |= inboxes_->derive_server.drain(portion, [this](Node* root) {
        constexpr const Kind& RAPID = kind::RapidMarketData;
        drain_local(inboxes_->derive_answers, Portion::backlog);
        const bool heard = root->id == RAPID.return_id() || (RAPID.has(root->id) && error_of(root).value_or(0) != 0);
        if (heard && callback_reactor().is_running()) dispatch(root, Origin::server);
        return true;
    });
    return worked;
}

template <auto Callback>
void CKELOVazuMdApiImpl::deliver_return(Node* root, Origin origin) {
    if constexpr (std::is_same_v<RecordOf<Callback>, CKELOVazuMarketDataField>) {
        if (origin == Origin::server) return merged<Callback>(*this, root, snapshots_);
    } else if constexpr (std::is_same_v<RecordOf<Callback>, CKELOVazuRapidMarketDataField>) {
        if (origin == Origin::server) return merged<Callback>(*this, root, rapid_snapshots_);
    }
    pass_through<Callback>(*this, root);
}

void CKELOVazuMdApiImpl::dispatch(Node* root, Origin origin) {
    switch (root->id) {
    case answer_to(VAZU_TID_ReqGetConnectionInfo):
        return answer<&Spi::OnRspGetConnectionInfo, VazuConnectionInfoField>(*this, root);
    case answer_to(VAZU_TID_ReqUserLogin):
        if (error_of(root) == 0) on_login();
        return answer<&Spi::OnRspUserLogin, VazuRspUserLoginField>(*this, root);
    case answer_to(VAZU_TID_ReqUserLogout): return answer<&Spi::OnRspUserLogout, VazuUserLogoutField>(*this, root);

#define KIND(Name, ...)                                                                         \
    case kind::Name.answer_id(SUBSCRIBE): return answer<&Spi::OnRspSub##Name>(*this, root);     \
    case kind::Name.answer_id(UNSUBSCRIBE): return answer<&Spi::OnRspUnSub##Name>(*this, root); \
    case kind::Name.return_id():                                                                \
        return deliver_return<&Spi::OnRtn##Name>(root, origin);
#define INQUIRY(Name, transaction_id, Structure) \
    case answer_to(transaction_id): return row<&Spi::OnRspInquiry##Name##Mirror>(*this, root);
        KELO_MD_KINDS(KIND)
        KELO_MD_INQUIRIES(INQUIRY)
#undef KIND
#undef INQUIRY
    }
}

}  // namespace KELOLEV1API
