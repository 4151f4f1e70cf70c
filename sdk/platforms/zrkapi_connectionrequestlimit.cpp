#include "zrkapi_connectionrequestlimit.h"

#include <arpa/inet.h>

#include "apimsg_vocabulary.h"
#include "qutl_log.h"

namespace Tarnwell {

ZRK_LOG_CATEGORY("ConnectionRequestLimitImpl");

int ConnectionRequestLimit::sendRequest(int requestId, const apimsg::MessageProlog& header,
                                        const qenbb::Blob& payload) {
    if (d_waiting.empty() && hasRoom()) return write(header, payload);
    ZRK_LOG(TRACE) << "Adding request to pending list. Request id = " << requestId
                   << " Request type = " << header.messageType();
    std::list<Waiting> last;
    last.push_back({++d_lastNumber, requestId, header, payload});
    d_places[requestId] = last.begin();
    d_waiting.splice(d_waiting.end(), last);
    return 0;
}

int ConnectionRequestLimit::write(const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
    ZRK_LOG(TRACE) << "Sending raw request. Request type = " << header.messageType();
    const int rc = d_transport->sendMessage(header, payload, Loss::HARMLESS);
    if (rc == 0) ++d_numOutstanding;
    return rc;
}

void ConnectionRequestLimit::requestCompleted() { --d_numOutstanding; }

bool ConnectionRequestLimit::dropWaiting(int requestId) {
    const auto place = d_places.extract(requestId);
    if (!place) return false;
    d_waiting.erase(place.mapped());
    return true;
}

int ConnectionRequestLimit::cancelRequest(int requestId) {
    if (dropWaiting(requestId)) return 0;
    requestCompleted();
    return sendCancel(requestId);
}

int ConnectionRequestLimit::sendCancel(int requestId) {
    apimsg::MessageProlog header(apimsg::MessageType::CANCEL, 0);
    header.setContextId(ntohl(static_cast<uint32_t>(requestId)));
    header.setPayloadNumBytes(0);
    return d_transport->sendMessage(header, qenbb::Blob(), Loss::HARMLESS);
}

std::vector<int> ConnectionRequestLimit::sendWaiting() {
    std::vector<int> refused;
    if (!d_waiting.empty()) ZRK_LOG(TRACE) << "Start draining queue";
    while (!d_waiting.empty() && hasRoom() && !d_isLost) {
        const Waiting& next = d_waiting.front();
        const int rc = write(next.header, next.payload);
        d_isLost = rc == ZRKAPI_ERROR_INVALID_SESSION;
        if (d_isLost) break;
        if (rc != 0) refused.push_back(next.requestId);
        dropWaiting(next.requestId);
    }
    return refused;
}

void ConnectionRequestLimit::clear() {
    d_isLost = false;
    d_numOutstanding = 0;
    d_waiting.clear();
    d_places.clear();
}

}  // namespace Tarnwell
