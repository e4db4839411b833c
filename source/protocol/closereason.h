#pragma once

namespace KeloBase {

/// Why a connection ended. The customer sees these numbers; 0 is a close that the library asked for.
enum CloseReason : int {
    CLOSE_ASKED = 0,
    CLOSE_RECV_ERROR = -4,
    CLOSE_SEND_ERROR = -5,
    CLOSE_UNKNOWN_FLOW = -6,
    CLOSE_BAD_SEQUENCE = -7,
    CLOSE_BAD_HEARTBEAT = -8,
    CLOSE_BAD_LENGTH = -9,
    CLOSE_REFERENCE = -11,
    CLOSE_SILENCE = -12,
    CLOSE_BY_PEER = -15,
    CLOSE_SENT_NOTHING = -16,

    /// UDP has no peer that could close, and uses that number for a failed read.
    CLOSE_UDP_RECV_ERROR = -15,
};

}  // namespace KeloBase
