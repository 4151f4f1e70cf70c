#include "zrkapi_requester.h"

namespace Tarnwell {

Requester::Requester(const apimsg::MessageProlog& request, const ConnectionContext& connection)
    : connection(connection), contextId(request.contextIdNumWords()) {
    for (int i = 0; i < request.contextIdNumWords(); ++i) contextId[i] = request.contextId(i);
}

int Requester::sendPacket(PlatformProxy* proxy, int messageType, int encoding, const qenbb::Blob& payload,
                          bool isPartial) const {
    apimsg::MessageProlog header(messageType, 0);
    header.setEncoding(encoding);
    header.setContextId(contextId.data(), static_cast<int>(contextId.size()));
    if (isPartial) header.setFlags(apimsg::MessageProlog::e_PARTIAL);
    header.setPayloadNumBytes(payload.length());
    return proxy->sendMessageAsync(header, payload, Loss::FINAL, connection);
}

}  // namespace Tarnwell
