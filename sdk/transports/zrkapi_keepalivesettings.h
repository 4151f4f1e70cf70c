// How a connection notices that its server is dead.
#pragma once

namespace Tarnwell {

struct KeepAliveSettings {
    bool enabled = true;

    // For peers that don't answer requests. 0 is never.
    int sendIntervalSecs = 0;
    int recvIntervalSecs = 0;  // for those that don't say how often they send

    // For those that do.
    int inactivityIntervalMS = 20'000;
    int aliveResponseTimeoutMS = 5'000;
    int inactivityRetries = 1;
};

}  // namespace Tarnwell
