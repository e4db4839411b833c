#pragma once

#include <cstdint>

namespace KeloBase {

/// All that the framework does differently for different libraries. Each library has one constant of this type and
/// hands it to its reactors; channels and sessions read it there.
struct NetworkProfile {
    /// A TCP connection on which nothing arrives for ten seconds is closed. Off where fronts may send no heartbeats.
    bool receive_timeout = true;

    /// The identity record in the request to a name server: its field id, and the `NezoVer` written into it.
    std::uint16_t nezo_field_id = 0;
    std::int16_t nezo_version = 0;
};

}  // namespace KeloBase
