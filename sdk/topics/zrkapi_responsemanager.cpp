#include "zrkapi_responsemanager.h"

#include <arpa/inet.h>

#include <algorithm>

#include "qenat_print.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

const Name s_permissionResponse("PermissionResponse");

constexpr const char* CANCELLED = "Request is cancelled";

}  // namespace

ResponseManager::ResponseManager(const ProviderContext& context) : d_context(context) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.responsemanager", context.sessionId);
}

// ---- Requests come

void ResponseManager::processServiceRequest(std::shared_ptr<IElement> request, const Ref<ServiceImpl>& service,
                                            const ServiceImplOperation& operation, Requester requester) {
    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    const auto message = make<MessageImpl>(std::move(request), id);
    message->service = service;
    zrkapi_HighResolutionClock_now(&message->timeReceived.emplace());

    qormt::LockGuard guard(d_mutex);
    if (d_context.serviceRegistrar->findRegisteredServiceById(operation.serviceId) != service) {
        ZRK_LOG_TO(d_category, DEBUG) << "Ignore service request on deregistered service";
        return;
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                      << requester.connection << " --> Service request (service="
                                      << service->name.string() << " operation=" << operation.name
                                      << " contextId=" << requester.firstWord() << ") " << *message->elements)
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    open({id, std::move(requester), service, &operation}, message);
}

void ResponseManager::processPermissionRequest(PermissionRequest request, int serviceCode, Requester requester) {
    const ConnectionContext connection = requester.connection;
    const std::string pendingName = d_context.serviceRegistrar->serviceNameForResolutionId(serviceCode, connection);
    if (pendingName.empty()) return handlePermissionRequest(request, serviceCode, requester);
    d_context.deferredRequestManager->deferRequest(
        [weak = weak_from_this(), request = std::move(request), serviceCode, requester = std::move(requester)] {
            if (const auto self = weak.lock()) self->handlePermissionRequest(request, serviceCode, requester);
        },
        pendingName, connection);
}

void ResponseManager::handlePermissionRequest(const PermissionRequest& request, int serviceCode,
                                              const Requester& requester) {
    PermissionUtil::Topics topics;
    for (const std::string& topic : request.topics) {
        if (TopicStringUtil::hasTopic(topic)) {
            topics.insert(topic);
        } else {
            ZRK_LOG_TO(d_category, WARN) << "Ignoring invalid resolve(permission) request because of bad topic "
                                         << topic;
        }
    }
    if (topics.empty()) return;
    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    const auto message = d_context.adminServiceHolder->createAdminMessage(AdminMessageType::PERMISSION_REQUEST, id);
    PermissionUtil::fillRequest(&AdminDictionaryUtil::elements(*message), request);

    qormt::LockGuard guard(d_mutex);
    Ref<ServiceImpl> service = d_context.serviceRegistrar->findRegisteredServiceById(serviceCode);
    if (!service) {
        ZRK_LOG_TO(d_category, WARN) << "Ignore resolve(permission) request on unknown service " << serviceCode;
        return;
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Associate correlationId with permission request contextId "
                                                   << requester.firstWord())
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    open({id, requester, std::move(service), nullptr, std::move(topics)}, message);
}

// ---- The open requests

// The word counts as it lies in the packet.
ResponseManager::Key ResponseManager::keyOf(const Requester& requester) {
    return {requester.connection, static_cast<int32_t>(htonl(requester.firstWord()))};
}

void ResponseManager::open(OpenRequest request, Ref<MessageImpl> message) {
    const Key key = keyOf(request.requester);
    const auto entry = d_requests.emplace(key, std::move(request));
    d_requestsById.emplace(entry->second.id, entry);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_REQUEST, std::move(message)));
}

ResponseManager::Requests::iterator ResponseManager::find(const OwnedCorrelationId& id) {
    const auto found = d_requestsById.find(id);
    return found == d_requestsById.end() ? d_requests.end() : found->second;
}

ResponseManager::Requests::iterator ResponseManager::close(Requests::iterator request) {
    d_requestsById.erase(request->second.id);
    return d_requests.erase(request);
}

ResponseManager::Requests::iterator ResponseManager::cancel(Requests::iterator request, const char* description) {
    auto message = d_context.adminServiceHolder->createReasonMessage(
        AdminMessageType::REQUEST_FAILURE, ErrorReason("", "CANCELED", 0, description), request->second.id);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_REQUEST_STATUS, std::move(message)));
    return close(request);
}

void ResponseManager::cancelRequest(const Requester& requester) {
    qormt::LockGuard guard(d_mutex);
    const auto [first, end] = d_requests.equal_range(keyOf(requester));
    if (first == end) {
        ZRK_LOG_TO(d_category, DEBUG) << requester.connection
                                      << "Request cancelled does not exist contextId=" << requester.firstWord();
        return;
    }
    ZRK_LOG_TO(d_category, DEBUG) << requester.connection
                                  << " --> Incoming request cancelled contextId=" << requester.firstWord();
    const auto equal = std::find_if(
        first, end, [&](const auto& entry) { return entry.second.requester.contextId == requester.contextId; });
    cancel(equal != end ? equal : first, CANCELLED);
}

void ResponseManager::connectionDown(const ConnectionContext& connection) {
    qormt::LockGuard guard(d_mutex);
    auto request = d_requests.lower_bound({connection, INT32_MIN});
    while (request != d_requests.end() && request->first.first == connection) {
        ZRK_LOG_TO(d_category, DEBUG) << "Incoming request cancelled contextId="
                                      << request->second.requester.firstWord() << " due to lost connection";
        request = cancel(request, "Request is cancelled due to lost connection");
    }
}

void ResponseManager::serviceDeregistered(const Ref<ServiceImpl>& service) {
    qormt::LockGuard guard(d_mutex);
    for (auto request = d_requests.begin(); request != d_requests.end();) {
        request = request->second.service == service ? cancel(request, CANCELLED) : std::next(request);
    }
}

// ---- Responses go

int ResponseManager::sendResponse(const EventImpl* event, bool isPartial) {
    const auto* const response = dynamic_cast<const OutResponseEventImpl*>(event);
    if (!response) return refuse("Attempted to use sendResponse() for invalid event type");
    const Ref<MessageImpl>& message = response->message();
    if (!message || !message->elements) return refuse("Attempted to send empty response");

    ConnectionContext connection = NO_CONNECTION;
    const int rc = message->type() == s_permissionResponse ? sendPermissionResponse(*message, isPartial, &connection)
                                                           : sendServiceResponse(*response, isPartial, &connection);
    // This waits for the network thread, which needs the mutex for the next request.
    if (rc == 0) d_context.platformProxy->flush(connection);
    return rc;
}

int ResponseManager::sendServiceResponse(const OutResponseEventImpl& event, bool isPartial,
                                         ConnectionContext* connection) {
    const OwnedCorrelationId& id = event.message()->correlationId(0);
    const FieldImpl& elements = AdminDictionaryUtil::elements(*event.message());
    qenbb::Blob payload(d_context.blobBufferFactory.get());
    const int encodeResult = SessionUtil::berEncode(&payload, elements);

    qormt::LockGuard guard(d_mutex);
    const auto request = find(id);
    if (request == d_requests.end() || !request->second.operation) {
        return refuse("No matching service requests for response", &id);
    }
    if (request->second.operation != event.operation())
        return refuse("Invalid response event for service request", &id);
    const Requester& requester = request->second.requester;
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                      << requester.connection << " <-- Service response (isPartial=" << isPartial
                                      << " contextId=" << requester.firstWord() << ") " << elements);
    if (encodeResult != 0) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "ResolveResponse encode failed").addAttribute(LabelUtil::resultCodeLabel(encodeResult));
        return ZRKAPI_ERROR_CODEC_FAILURE;
    }
    if (const int rc = send(request->second, apimsg::MessageType::RESPONSE, payload, isPartial)) return rc;
    *connection = requester.connection;
    if (!isPartial) close(request);
    return 0;
}

int ResponseManager::sendPermissionResponse(MessageImpl& message, bool isPartial, ConnectionContext* connection) {
    const OwnedCorrelationId& id = message.correlationId(0);
    qormt::LockGuard guard(d_mutex);
    const auto request = find(id);
    if (request == d_requests.end() || request->second.operation) {
        return refuse("No matching permission requests for response", &id);
    }
    PermissionUtil::Topics& unanswered = request->second.unanswered;
    apimsg::ResolveResponse response;
    int rc = PermissionUtil::readResponse(&response, AdminDictionaryUtil::elements(message), unanswered);
    const bool isFinal = !isPartial || response.resolveResult.size() == unanswered.size();
    if (rc == 0) rc = sendResolveResponse(response, request->second, !isFinal);
    if (rc != 0) {
        for (const apimsg::ResolveResult& result : response.resolveResult) {
            ZRK_LOG_TO(d_category, TRACE) << "Rolling back for topic = " << result.topicString;
        }
        return rc;
    }

    *connection = request->second.requester.connection;
    for (const apimsg::ResolveResult& result : response.resolveResult) {
        unanswered.erase(unanswered.find(result.topicString));
    }
    if (isFinal) {
        ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                          << "Removing completed request from pendingPermissionRequests map.")
                                             .addAttribute(LabelUtil::correlationIdLabel(id));
        close(request);
    }
    return 0;
}

int ResponseManager::sendResolveResponse(const apimsg::ResolveResponse& response, const OpenRequest& request,
                                         bool isPartial) const {
    ZRK_LOG_TO(d_category, DEBUG) << request.requester.connection
                                  << " <-- ResolveResponse = " << qenat::printed(response)
                                  << ", isPartial = " << isPartial;
    qenbb::Blob payload(d_context.blobBufferFactory.get());
    if (const int rc = Requester::encode(&payload, response)) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "ResolveResponse encode failed").addAttribute(LabelUtil::resultCodeLabel(rc));
        return fail(ZRKAPI_ERROR_CODEC_FAILURE, "ResolveResponse encode failed, rc = '%d'", rc);
    }
    return send(request, apimsg::MessageType::RESOLVE_RESPONSE, payload, isPartial);
}

int ResponseManager::send(const OpenRequest& request, int messageType, const qenbb::Blob& payload,
                          bool isPartial) const {
    // The network drops what comes behind the deregistration, which can begin at any moment.
    const std::atomic<bool>& isTooLate = request.service->isBeingDeregistered;
    const int rc = isTooLate ? 0
                             : request.requester.sendPacket(d_context.platformProxy.get(), messageType,
                                                            apimsg::Encoding::e_BER, payload, isPartial);
    // To the application this is a send that waits.
    if (rc == ZRKAPI_ERROR_INVALID_SESSION) return fail(rc, "sendMessageSync failed: Bad ConnectionContext");
    return rc == 0 && isTooLate ? refuse(CANCELLED, &request.id) : rc;
}

int ResponseManager::refuse(const char* text, const OwnedCorrelationId* id) const {
    ZRK_LOG_TO(d_category, WARN) << text << (id ? ' ' + CorrelationIdUtil::print(*id) : "");
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text);
}

}  // namespace Tarnwell
