#include "zrkapi_platformconnection.h"

#include <arpa/inet.h>

#include <utility>

#include "apimsg_msgutil.h"
#include "apimsg_vocabulary.h"
#include "qenma_concurrentpoolallocator.h"
#include "qorma_stdallocator.h"
#include "qormt_spinninglockguard.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_export.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using qormt::LockGuard;
using qormt::Patience;
using qormt::SpinningLockGuard;
using qutl::Severity;

namespace {

// Ids travel in the byte order of this machine; the server gives them back as they are.
uint32_t toContextId(int requestId) { return ntohl(static_cast<uint32_t>(requestId)); }
int toRequestId(uint32_t contextId) { return static_cast<int>(htonl(contextId)); }

// For requests whose answer nobody awaits. Those of the others are handles of the catalog, which have the bit above.
constexpr int NUM_UNAWAITED_IDS = (1 << 23) - 1;

bool isPartial(const MessageProlog& header) {
    if (header.messageType() == MessageType::RESUBMIT) return false;
    return header.messageType() == MessageType::DOWNSTREAM_SESSION_MSG || header.flags() & MessageProlog::e_PARTIAL;
}

// These services hold no request at the server once they have begun to answer.
bool isCompleteWithFirstResponse(int serviceCode) {
    const int family = serviceCode & 0xff00;
    return family == 0x2000 || family == 0x2600 || (0x10000 <= serviceCode && serviceCode <= 0x1ffff);
}

// Of requests, which are made on a sender's thread and end on the network's: they would meet at the heap's lock.
qorma::Allocator* requestPool() {
    static auto* const pool = new qenma::ConcurrentPoolAllocator;
    return pool;
}

LogMessage describeRouteChange(const Blob& payload) {
    LogMessage text;
    text << "ROUTE.CHANGE\n";
    for (const auto& entry : apimsg::ServiceCodeStatusList(payload)) {
        text << " serviceName: " << apimsg::ServiceCode::toString(entry.serviceCode)
             << " serviceCode: " << entry.serviceCode;
        if (entry.isUp() || entry.isDown()) text << "Status: " << (entry.isUp() ? "UP\n" : "DOWN\n");
    }
    return text;
}

}  // namespace

PlatformConnection::PlatformConnection(int platformId, std::shared_ptr<PlatformTransport> transport,
                                       EventDispatcherImpl* dispatcher, int maxPendingRequests,
                                       PlatformProxy::MessageHandler messageHandler, int sessionId,
                                       std::optional<ServerAddress> configuredAddress)
    : d_platformId(platformId),
      d_transport(std::move(transport)),
      d_dispatcher(dispatcher),
      d_messageHandler(std::move(messageHandler)),
      d_configuredAddress(std::move(configuredAddress)),
      d_description(d_transport->description()),
      d_limit(d_transport.get(), maxPendingRequests) {
    LoggingUtil::initCategoryHolder(
        &d_category, "zrkapi.session.platformconnection.{" + std::to_string(sessionId) + "}.<" + d_description + '>');
    ZRK_LOG_TO(d_category, DEBUG)
        << (LogMessage() << "platform connection created").addAttribute("PlatformId", d_platformId);
}

PlatformConnection::~PlatformConnection() {
    LockGuard guard(d_mutex);
    if (d_state == IDLE || d_state == STOPPED) return;
    ZRK_LOG_TO(d_category, WARN) << "Potential resource leak: destructor called in with state = " << int(d_state);
}

std::unique_ptr<PlatformConnection::Requests> PlatformConnection::makeRequests() {
    return std::make_unique<Requests>(1 << 23, Requests::OLDEST_FIRST);
}

// ---- Start and stop

int PlatformConnection::start(PlatformProxy::EventCallback eventCallback, const qors::TimeInterval& connectTimeout) {
    LockGuard guard(d_mutex);
    if (d_state == STARTED || d_state == STARTING || d_state == STOPPING) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE,
                    "start of a PlatformConnection that is in STARTED, STARTING, or STOPPING states.");
    }
    if (!d_configuredAddress) d_description = d_transport->description();
    if (std::exchange(d_isAtAnnouncedAddress, false)) (void)d_transport->setAddress(d_configuredAddress->toString());
    d_eventCallback.swap(eventCallback);
    d_connectTimeout = connectTimeout;
    d_connectionId = ConnectionContext::nextConnectionId();
    d_state = STARTING;
    const int rc = startTransport();
    if (rc != 0) {
        d_state = FAILED;
        d_changed.broadcast();
    }
    return rc;
}

// What throws, for want of memory, is a start that has failed.
int PlatformConnection::startTransport() {
    return exported([this, context = connectionContext(), timeout = d_connectTimeout] {
        return d_transport->start(
            [=, this](EventType type, int reason) { onTransportEvent(type, reason, context); },
            [=, this](const MessageProlog& header, const Blob& payload) { onMessage(header, payload, context); },
            timeout);
    });
}

// The second half of an attempt.
bool PlatformConnection::tryAnnouncedAddress() {
    if (d_state != STARTING || !d_announcedAddress || std::exchange(d_isAtAnnouncedAddress, true)) return false;
    return d_transport->setAddress(d_announcedAddress->toString()) == 0 && startTransport() == 0;
}

int PlatformConnection::setAddress(const ServerAddress& address) {
    LockGuard guard(d_mutex);
    if (!d_configuredAddress) return d_transport->setAddress(address.toString());
    d_announcedAddress.reset();
    if (address != d_configuredAddress) d_announcedAddress = address;
    return 0;
}

void PlatformConnection::stop(bool isAsync) {
    LockGuard guard(d_mutex);
    if (d_state == STARTING || d_state == STARTED) {
        d_transport->stop();
        d_state = STOPPING;
    } else if (d_state == TERMINATING) {
        d_state = STOPPING;
    } else if (d_state != STOPPING) {
        d_state = STOPPED;
    }
    while (!isAsync && (d_numReports > 0 || (d_state != STOPPED && d_state != FAILED))) d_changed.wait(d_mutex);
}

PlatformTransport::Arrival PlatformConnection::departureOfRequests() const {
    LockGuard guard(d_mutex);
    return [this, last = d_limit.lastNumber()] {
        LockGuard guard(d_mutex);
        return !d_limit.isWaitingUpTo(last);
    };
}

bool PlatformConnection::isStarted() const {
    LockGuard guard(d_mutex);
    return d_state == STARTED;
}

void PlatformConnection::onTransportEvent(EventType type, int reason, const ConnectionContext& context) {
    LockGuard guard(d_mutex);
    if (context != connectionContext()) return;  // late, of a connection whose end has been told
    switch (type) {
        case PlatformTransport::CONNECTED:
            connected();
            break;
        case PlatformTransport::FAILED:
            if (tryAnnouncedAddress()) return;
            d_state = FAILED;
            break;
        case PlatformTransport::TERMINATED:
            if (d_state != STOPPING) d_state = TERMINATING;
            break;
        default:
            ZRK_LOG_TO(d_category, ERROR)
                << context << " -> Received unknown notification EventType = " << type << ". Ignoring notification";
            return;
    }
    ++d_numReports;
    const PlatformProxy::EventCallback eventCallback = d_eventCallback;
    guard.unlock();
    if (type == PlatformTransport::TERMINATED) abortRequests(context);
    eventCallback(type, reason, context);
    guard.lock();
    --d_numReports;
    // Unless the owner has started it again.
    if (type == PlatformTransport::TERMINATED && context == connectionContext()) d_state = STOPPED;
    d_changed.broadcast();
}

void PlatformConnection::connected() {
    if (d_state == STARTING) d_state = STARTED;
    for (const char* property : {"ROUTER_ID", "CLUSTER_INSTANCE_ID"}) {
        if (const auto id = d_transport->getProperty(property)) {
            d_pointOfPresenceId = *id;
            d_connectionType = PlatformProxy::NAMED_SERVER;
            return;
        }
    }
    d_pointOfPresenceId = "zrkapi.platformconnection" + std::to_string(d_platformId);
    d_connectionType = PlatformProxy::ANONYMOUS_SERVER;
}

void PlatformConnection::abortRequests(const ConnectionContext& context) {
    LockGuard guard(d_mutex);
    const std::unique_ptr<Requests> requests = std::exchange(d_requests, makeRequests());
    d_retiredIds.clear();
    d_numUnawaited = 0;
    d_limit.clear();
    guard.unlock();
    for (const auto& [requestId, request] : requests->entries()) {
        if (!request) continue;
        ZRK_LOG_TO(d_category, INFO)
            << (LogMessage() << context << " X-- request aborted").addAttribute("RequestId", requestId);
        request->callback(RequestResult::IO_ERROR, MessageProlog(), Blob(), requestId, context);
    }
}

std::string PlatformConnection::description() const {
    LockGuard guard(d_mutex);
    return d_description;
}

PointOfPresenceId PlatformConnection::pointOfPresenceId() const {
    LockGuard guard(d_mutex);
    return d_pointOfPresenceId;
}

PlatformProxy::ConnectionType PlatformConnection::connectionType() const {
    LockGuard guard(d_mutex);
    return d_connectionType;
}

// ---- Requests

int PlatformConnection::sendMessage(const MessageProlog& header, const Blob& payload, Loss loss,
                                    const ConnectionContext& context) {
    SpinningLockGuard guard(d_mutex,
                            Patience::BRIEF);  // so that no other connection takes the place of this one meanwhile
    return isCurrent(context) ? d_transport->sendMessage(header, payload, loss) : ENDED;
}

int PlatformConnection::sendRequest(MessageProlog* header, const Blob& payload,
                                    PlatformProxy::ResponseCallback callback, int* requestId,
                                    const ConnectionContext& context) {
    const RequestRef request =  // not destroyed under the lock
        std::allocate_shared<Request>(qorma::StdAllocator<Request>(requestPool()), Request{std::move(callback)});
    SpinningLockGuard guard(d_mutex, Patience::BRIEF);
    if (!isCurrent(context)) return ENDED;
    if (d_state != STARTED) {
        return fail(ZRKAPI_ERROR_IO_ERROR, "Cannot sendRequest when Connection is not started");
    }
    const bool isAwaited = request->callback != nullptr;
    const int id = isAwaited ? d_requests->add(request) : 1 + int(d_numUnawaited++ % NUM_UNAWAITED_IDS);
    if (id == 0) return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to generate a request ID.");
    if (requestId) *requestId = id;
    header->setContextId(toContextId(id));
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << connectionContext() << " <-- request")
                                         .addAttribute("RequestId", id)
                                         .addAttribute("PrologMessageType",
                                                       MessageType::toString(header->messageType()));
    const int rc =
        isAwaited ? d_limit.sendRequest(id, *header, payload) : d_transport->sendMessage(*header, payload, Loss::FINAL);
    if (rc == 0) return 0;
    d_requests->remove(id);
    return fail(ZRKAPI_ERROR_IO_ERROR, "Error sending request with id '%d' to server id=%d", id, d_platformId);
}

int PlatformConnection::cancelRequest(int requestId, const ConnectionContext& context) {
    RequestRef request;
    LockGuard guard(d_mutex);
    if (!isCurrent(context)) return ENDED;
    if (d_requests->find(requestId, &request) != 0 || !request) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "RequestId '%d' not found in request registry", requestId);
    }
    retire(requestId);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << connectionContext() << " X-- request cancelled"
                                                   << (request->holdsPlace ? "" : ". Not outstanding"))
                                         .addAttribute("RequestId", requestId);
    if (!request->holdsPlace) return d_limit.sendCancel(requestId);
    const int rc = d_limit.cancelRequest(requestId);
    sendWaiting();
    return rc;
}

// The answer to a cancelled request may be on its way, and an id comes again after 256 uses of its index: a burst of
// cancels would give that answer to a new request. So the index rests, until the answer or many more cancels have come.
void PlatformConnection::retire(int requestId) {
    constexpr size_t MAX_RETIRED_IDS = 4096;
    d_requests->replace(requestId, nullptr);
    d_retiredIds.push_back(requestId);
    if (d_retiredIds.size() <= MAX_RETIRED_IDS) return;
    if (RequestRef request; d_requests->find(d_retiredIds.front(), &request) == 0 && !request) {
        d_requests->remove(d_retiredIds.front());
    }
    d_retiredIds.pop_front();
}

bool PlatformConnection::dropWaitingRequest(int requestId, const ConnectionContext& context) {
    RequestRef request;  // outlives the guard
    LockGuard guard(d_mutex);
    if (!isCurrent(context) || !d_limit.dropWaiting(requestId)) return false;
    d_requests->remove(requestId, &request);
    return true;
}

PlatformConnection::RequestRef PlatformConnection::findRequest(int requestId, bool isFinal, bool isComplete) {
    RequestRef request;
    SpinningLockGuard guard(d_mutex, Patience::BRIEF);
    const int rc = isFinal ? d_requests->remove(requestId, &request) : d_requests->find(requestId, &request);
    if (rc == 0 && request && isComplete && std::exchange(request->holdsPlace, false)) {
        d_limit.requestCompleted();
        sendWaiting();
    }
    return request;
}

// The senders of refused requests were told that these are on their way, and may hold locks of their own now: they
// learn of it on another thread.
void PlatformConnection::sendWaiting() {
    for (const int requestId : d_limit.sendWaiting()) {
        RequestRef request;
        if (d_requests->find(requestId, &request) != 0) continue;
        request->holdsPlace = false;
        const int rc = d_dispatcher->enqueueOnDispatchQueue([request, requestId, context = connectionContext()] {
            request->callback(RequestResult::IO_ERROR, MessageProlog(), Blob(), requestId, context);
        });
        if (rc == 0) d_requests->remove(requestId);  // else it ends with the connection
    }
}

// ---- Messages

void PlatformConnection::onMessage(const MessageProlog& header, const Blob& payload, const ConnectionContext& context) {
    switch (header.messageType()) {
        case MessageType::SERVERRESPONSE:
        case MessageType::DOWNSTREAM_SESSION_MSG:
        case MessageType::RESOLVE_RESPONSE:
        case MessageType::SUBSCRIPTION_RESPONSE:
        case MessageType::UNSUBSCRIPTION_RESPONSE:
        case MessageType::RESPONSE:
        case MessageType::RESUBSCRIPTION_RESPONSE:
        case MessageType::SAP_REGISTRATION_RESPONSE:
        case MessageType::SAP_DEREGISTRATION_RESPONSE:
        case MessageType::RESUBMIT:
        case MessageType::AUTHORIZATION_RESPONSE:
        case MessageType::ECHO_RESPONSE:
        case MessageType::LOOKUP_TOPIC_RESPONSE:
        case MessageType::CREATE_TOPIC_RESPONSE:
        case MessageType::REGISTER_SERVICE_RESPONSE:
        case MessageType::REGISTER_SUBSCRIPTION_SERVICE_RESPONSE:
        case MessageType::REGISTER_RESOLVE_SERVICE_RESPONSE:
        case MessageType::REGISTER_REQUEST_SERVICE_RESPONSE:
        case MessageType::SYNC_RESPONSE:
        case MessageType::RESOLUTION_RESPONSE:
        case MessageType::ROUTE_RESPONSE:
        case MessageType::RESOLVEANDROUTE_RESPONSE:
        case MessageType::OPEN_RESPONSE:
        case MessageType::RECAP_RESPONSE:
            return handleResponse(header, payload, context);
        case MessageType::ERRORCOMM:
            return handleErrorComm(header, payload, context);
        case MessageType::DISCONNECT:
        case MessageType::START_TLS:
            return handleDisconnect(header, context);
        default:
            d_messageHandler(header, payload, context);
    }
}

// A server that asks for TLS on a connection without it gets none.
void PlatformConnection::handleDisconnect(const MessageProlog& header, const ConnectionContext& context) {
    if (header.messageType() == MessageType::START_TLS) {
        ZRK_LOG_TO(d_category, WARN) << "Received START_TLS Message on an established connection : " << context;
    } else {
        ZRK_LOG_TO(d_category, INFO) << "Received DISCONNECT Message on : " << context;
    }
    LockGuard guard(d_mutex);
    if (d_state != STOPPING && d_state != STOPPED) d_transport->stop();
}

bool PlatformConnection::hasRequestId(const MessageProlog& header, const ConnectionContext& context) const {
    if (header.contextIdNumWords() == 1) return true;
    ZRK_LOG_TO(d_category, ERROR) << "Received response with invalid contextIdNumWords: " << header.contextIdNumWords()
                                  << " on ConnectionCtx: " << context << ". Full prolog: " << header;
    return false;
}

void PlatformConnection::handleResponse(const MessageProlog& header, const Blob& payload,
                                        const ConnectionContext& context) {
    if (!hasRequestId(header, context)) return;
    const int requestId = toRequestId(header.contextId());
    const bool isFinal = !isPartial(header);
    const RequestRef request =
        findRequest(requestId, isFinal, isFinal || isCompleteWithFirstResponse(header.serviceCode()));
    if (!request) {
        ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Received response for unknown request on " << context
                                                       << ". Full prolog: " << header)
                                             .addAttribute("RequestId", requestId);
        return;
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << context << " --> response for request")
                                         .addAttribute("RequestId", requestId)
                                         .addAttribute("PrologMessageType",
                                                       MessageType::toString(header.messageType()));
    request->callback(isFinal ? RequestResult::FINAL_RESPONSE : RequestResult::PARTIAL_RESPONSE, header, payload,
                      requestId, context);
}

bool PlatformConnection::isUnawaited(int requestId) const {
    LockGuard guard(d_mutex);
    return 1 <= requestId && requestId <= NUM_UNAWAITED_IDS && unsigned(requestId) <= d_numUnawaited;
}

void PlatformConnection::handleErrorComm(const MessageProlog& header, const Blob& payload,
                                         const ConnectionContext& context) {
    if (!hasRequestId(header, context)) return;
    const int requestId = toRequestId(header.contextId());
    const RequestRef request = findRequest(requestId, true, true);
    if (!request && !isUnawaited(requestId)) return d_messageHandler(header, payload, context);
    logErrorComm(header, payload, context);
    if (request) request->callback(RequestResult::ERROR_COMM, header, payload, requestId, context);
}

void PlatformConnection::logErrorComm(const MessageProlog& header, const Blob& payload,
                                      const ConnectionContext& context) const {
    constexpr const char* INTRODUCTION = "ErrorComm received for request ";
    int miscValue = 0;
    int severity = Severity::TRACE;
    if (apimsg::MsgUtil::isBackendTimeout(header)) {
        severity = Severity::WARN;
        ZRK_LOG_TO(d_category, WARN) << INTRODUCTION << "BACKEND.TIMEOUT ";
    } else if (apimsg::MsgUtil::isRouteChange(header)) {
        severity = Severity::WARN;
        ZRK_LOG_TO(d_category, WARN) << INTRODUCTION << describeRouteChange(payload);
    } else if (apimsg::MsgUtil::getMiscValue(&miscValue, header) && miscValue != 0) {
        severity = Severity::INFO;
        ZRK_LOG_TO(d_category, INFO) << INTRODUCTION << "(MessageOptionMiscValue: " << miscValue << ") ";
    }
    ZRK_LOG_AT(d_category, severity) << (LogMessage() << ". Full prolog: " << header)
                                            .addAttribute("RequestId", toRequestId(header.contextId()))
                                            .addAttribute("PlatformId", d_platformId)
                                            .addAttribute("ConnectionContext", context);
}

}  // namespace Tarnwell
