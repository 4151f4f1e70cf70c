// The packets by which two peers agree on a connection, in the legacy form and in that of a MessageProlog: ALIVE from
// the server, CONNECTASK from the client, CONNECTGRANT from the server.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "apimsg_connecthandshakemessage.h"
#include "apism_versionnumber.h"
#include "qavso_ipv4address.h"
#include "qenbb_blob.h"

namespace Tarnwell::apism {

// A CONNECTASK or CONNECTGRANT.
struct ConnectPacket {
    int messageType = 0;
    bool isLegacy = true;
    VersionNumber protocolVersion;  // this one and the schemes aren't there in legacy form
    VersionNumber applicationVersion;
    uint32_t compressionSchemes = 0;                         // bit i stands for scheme i
    std::optional<apimsg::ConnectHandshakeMessage> message;  // none: the body is damaged

    std::string bytes() const;

    // Reads the packet that the data begin with, which is there whole. 0, or -1 for a damaged header. A damaged body
    // is told of with the peer's address.
    [[nodiscard]] int load(const qenbb::Blob& data, const qavso::IPv4Address& peer);
};

struct KavmuxSessionUtil {
    // The server's first words, always in legacy form. A protocol version other than 0 offers to go on in the new one.
    static std::string createHello(const VersionNumber& protocolVersion, const qavso::IPv4Address& localAddress);
    static VersionNumber offeredVersion(const qenbb::Blob& hello);  // 0.0.0.0 when nothing is offered

    // Tells the client after the grant that the connection goes on without TLS.
    static std::string createAlive(bool isLegacy);

    // The server's answer, from this process. The legacy form says nothing of the product and of compression.
    static std::string createConnectGrant(bool isLegacy, const VersionNumber& protocolVersion,
                                          const VersionNumber& applicationVersion, int productType, int signal,
                                          const std::string& features, uint32_t compressionSchemes = 0);
};

}  // namespace Tarnwell::apism
