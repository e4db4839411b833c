#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>

#include "base/mutex.h"
#include "network/tcp/tcpvazuclientsession.h"
#include "protocol/recordtraits.h"
#include "protocol/vazuflowwriter.h"

namespace KeloBase {

/// Appends the wire image of `record` to a package and returns where it stands.
template <class Record>
char* append_record(VazuNode* root, std::uint16_t field_id, const Record& record) {
    static_assert(sizeof(Record) <= MAX_PACKAGE_BODY_SIZE / 4);
    void* image = root->append(field_id, sizeof(Record));
    if (!image) std::abort();  // no request has more than two records
    copy_record(image, record);
    return static_cast<char*>(image);
}

/// A TCP connection of a library: requests go out through one flow, under the mutex, and answers come in through
/// another.
///
/// `start` and `stop` run on the session's reactor and wait for it. That thread takes the mutex when the connection
/// comes and goes, so nobody may wait for it while holding the mutex. Stop a session before deleting it.
class ClientSession : public VazuClientSession {
public:
    /// Connects, and again after every loss. Does nothing when started.
    void start();

    /// Ends the connection, with reason 0, or the attempts at one.
    void stop();

    bool is_connected() const { return connected_; }

    /// Starts a new run with every connection.
    VazuFlow* get_dialog_sub_flow() { return &dialog_flow_; }

    TcpVazuClientChannel* get_channel() final { return tcp_.get_channel(); }

protected:
    ClientSession(ChannelReactor* reactor, Endpoint address, bool encrypt);

    // On the reactor's thread and under the mutex, in one step with the change of `is_connected`.
    virtual void on_started() {}
    virtual void on_up() = 0;
    virtual void on_down(int /*reason*/) {}

    Mutex mutex_;
    VazuFlow request_flow_{VAZU_DIALOG_SUBJECT};
    VazuFlowWriter writer_{&request_flow_};
    VazuFlow dialog_flow_{VAZU_DIALOG_SUBJECT};

    // The reactor's.
    TcpVazuClientSession tcp_;
    Endpoint address_;
    bool started_ = false;

private:
    void on_connected() final;
    void on_disconnected(int reason) final;

    std::atomic<bool> connected_{false};
};

}  // namespace KeloBase
