#include "zrkapi_connectionrequestlimit.h"

#include <arpa/inet.h>

#include <algorithm>

#include "apimsg_vocabulary.h"
#include "qutl_log.h"

namespace Tarnwell {

ZRK_LOG_CATEGORY("ConnectionRequestLimitImpl");

int ConnectionRequestLimit::sendRequest(int requestId, const apimsg::MessageProlog& header,
                                        const qenbb::Blob& payload) {
    if (d_waiting.empty() && hasRoom()) return write(header, payload);
    ZRK_LOG(TRACE) << "Adding request to pending list. Request id = " << requestId
                   << " Request type = " << header.messageType();
    d_waiting.push_back({requestId, header, payload});
    return 0;
}

int ConnectionRequestLimit::write(const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
    ZRK_LOG(TRACE) << "Sending raw request. Request type = " << header.messageType();
    const int rc = d_transport->sendMessage(header, payload);
    if (rc == 0) ++d_numOutstanding;
    return rc;
}

void ConnectionRequestLimit::requestCompleted() { --d_numOutstanding; }

bool ConnectionRequestLimit::dropWaiting(int requestId) {
    const auto waiting = std::find_if(d_waiting.begin(), d_waiting.end(),
                                      [=](const Waiting& request) { return request.requestId == requestId; });
    if (waiting == d_waiting.end()) return false;
    d_waiting.erase(waiting);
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
    return d_transport->sendMessage(header, qenbb::Blob());
}

std::vector<int> ConnectionRequestLimit::sendWaiting() {
    std::vector<int> refused;
    if (!d_waiting.empty()) ZRK_LOG(TRACE) << "Start draining queue";
    while (!d_waiting.empty() && hasRoom()) {
        const Waiting& next = d_waiting.front();
        if (write(next.header, next.payload) != 0) refused.push_back(next.requestId);
        d_waiting.pop_front();
    }
    return refused;
}

void ConnectionRequestLimit::clear() {
    d_numOutstanding = 0;
    d_waiting.clear();
}

}  // namespace Tarnwell
