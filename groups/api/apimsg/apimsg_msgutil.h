// How the network reports trouble: packets of type ERRORCOMM, which say in one number what happened, and of which those
// about changed routes list the services that went up or down.
#pragma once

#include <cstdint>
#include <vector>

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsg {

struct MsgUtil {
    // The number that an ERRORCOMM of the communication service carries; false, and no change, for other packets.
    [[nodiscard]] static bool getMiscValue(int* value, const MessageProlog& prolog);

    // Whether a server behind the one that we are connected to didn't answer in time.
    static bool isBackendTimeout(const MessageProlog& prolog);

    // Whether the packet tells which services went up or down.
    static bool isRouteChange(const MessageProlog& prolog);

    // Whether the packet says that the service went down.
    static bool isServiceDown(const MessageProlog& prolog, const qenbb::Blob& payload, int serviceCode);

    // Makes the header one of a route change; its payload is a list as below.
    static void setRouteChange(MessageProlog* prolog);

    // "UP", "DOWN", or "UNKNOWN" for a status that is neither.
    static const char* serviceCodeStatusName(int status) {
        return status == 0 ? "DOWN" : status == 1 ? "UP" : "UNKNOWN";
    }
};

// The payload of a route change. Only entries that lie in it whole count, however many it announces.
class ServiceCodeStatusList {
public:
    struct Entry {
        int serviceCode;
        int status;

        bool isUp() const { return status == 1; }
        bool isDown() const { return status == 0; }
    };

    explicit ServiceCodeStatusList(const qenbb::Blob& payload);

    auto begin() const { return d_entries.begin(); }
    auto end() const { return d_entries.end(); }

private:
    std::vector<Entry> d_entries;
};

}  // namespace Tarnwell::apimsg
