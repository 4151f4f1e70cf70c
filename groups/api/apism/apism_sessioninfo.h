// What the two ends of a connection know of each other once they have negotiated.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "apimsg_messageoptiontypes.h"
#include "apimsg_vocabulary.h"
#include "apism_versionnumber.h"
#include "qavso_ipv4address.h"

namespace Tarnwell::apism {

struct SessionInfo {
    enum TlsState {
        e_NO_TLS,
        e_TLS_ENDED,  // only the authorization was encrypted
        e_TLS
    };

    VersionNumber applicationVersion;  // the peer's
    VersionNumber protocolVersion;     // 0.0.0.0 with the legacy framing
    int aliveInterval = 0;
    qavso::IPv4Address localAddress;
    qavso::IPv4Address peerAddress;
    std::optional<apimsg::IdentificationOption> identification;
    int asid = 0;
    int serialNumber = 0;
    int productType = 0;
    int sid = 0;
    int sidType = 0;
    int custNumber = 0;
    int firmNumber = 0;
    int salesRegion = 0;
    bool isKva = false;
    uint64_t authorizationId = 0;
    std::vector<std::pair<std::string, std::string>> features;  // the peer's, in the order in which it sent them
    std::string featuresText;                                   // as received
    std::vector<char> instanceHandle;
    int pid = 0;  // the peer's process
    std::string userAgentInfo;
    int connectionType = 0;
    bool instanceHandleNotification = false;
    int authorizationState = 0;
    std::string negotiatedCipher;  // empty without TLS

    // What the peer says of itself; empty where it doesn't.
    std::optional<qavso::IPv4Address> reportedPeerAddress;
    std::optional<std::string> reportedHostname;
    std::optional<std::string> reportedTaskname;

    // Bit i stands for the compression scheme i.
    uint32_t compressionSchemesAsked = 0;
    uint32_t compressionSchemesGranted = 0;
    int compressionUsed = apimsg::Compression::e_NONE;
    TlsState tlsState = e_NO_TLS;

    // The value of the first feature of that name, or null.
    const std::string* findFeature(std::string_view name) const;

    bool isAliveRequestSupported() const { return isFeatureOn("ALIVE_REQUEST_SUPPORTED"); }
    bool isSubMgmtSupported() const { return isFeatureOn("SUBMGMT_SUPPORTED"); }

private:
    bool isFeatureOn(std::string_view name) const {
        const std::string* const value = findFeature(name);
        return value && *value == "1";
    }
};

std::ostream& operator<<(std::ostream& stream, const SessionInfo& info);  // on one line

struct SessionInfoUtil {
    // Reads feature lines, NAME:VALUE and CR LF, up to the first that is none; returns their number.
    static int addFeatures(SessionInfo* info, std::string_view text);

    // Host name, address, reported host, port and task, as far as they tell something new.
    static void printPeer(std::ostream& stream, const SessionInfo& info, std::string_view hostname);
};

}  // namespace Tarnwell::apism
