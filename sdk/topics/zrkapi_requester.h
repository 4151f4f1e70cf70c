// Where a provider's packets go: to whoever has sent a request, or to a connection that has asked for nothing.
#pragma once

#include <vector>

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobstreambuf.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell {

struct Requester {
    explicit Requester(const ConnectionContext& connection) : connection(connection) {}
    Requester(const apimsg::MessageProlog& request, const ConnectionContext& connection);

    // What tells the requests of a connection apart as a rule, and names them in the log.
    uint32_t firstWord() const { return contextId.empty() ? 0 : contextId.front(); }

    // The proxy's result. Never waits and calls nobody, so the caller may hold its mutex, and keep packets in order by
    // it; one who may wait for room flushes the connection afterwards. Nobody appends to the payload any more.
    int sendPacket(PlatformProxy* proxy, int messageType, int encoding, const qenbb::Blob& payload,
                   bool isPartial = false) const;

    // All replies travel in BER. 0, or -1 after a line in the log.
    template <class Reply>
    [[nodiscard]] static int encode(qenbb::Blob* payload, const Reply& reply) {
        qenbb::OutBlobStreamBuf stream(payload);
        return apimsg::PayloadUtil::encodePayload(&stream, apimsg::Encoding::e_BER, reply);
    }

    ConnectionContext connection;
    std::vector<uint32_t> contextId;  // the requester's own name for the request, which each reply carries back
};

}  // namespace Tarnwell
