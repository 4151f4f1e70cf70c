// Functions of the session that need no session.
#pragma once

namespace Tarnwell {

struct SessionUtil {
    // Seconds after which a silent peer counts as dead, from ZRKAPI_DEAD_PEER_TIMEOUT; 0 when not set. Read once.
    static int getDeadPeerTimeout();
};

}  // namespace Tarnwell
