#include "zrkapi_requestmanager.h"

#include <algorithm>

#include "apimsg_msgutil.h"
#include "apimsg_serviceidentificationoptionutil.h"
#include "apimsg_vocabulary.h"
#include "qenma_concurrentpoolallocator.h"
#include "qorma_stdallocator.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_featureusage.h"
#include "zrkapi_fieldcodec.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_openrequest.h"
#include "zrkapi_responseeventimpl.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_textconversionutil.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::OptionType;

namespace {

// What one packet carries of a request: all of it, but only so many values of its pivot list.
struct Slice {
    int encodeBer(qutber::BerEncoder* encoder) const {
        FieldEncoder fields(encoder);
        if (pivot) fields.setSlice(*pivot, first, count);
        return fields.encode(root);
    }

    std::array<char, 16> requestInfo() const {
        std::array<char, 16> data{0, 1};
        qors::storeBigEndian<uint32_t>(&data[8], static_cast<uint32_t>(first));
        qors::storeBigEndian<uint32_t>(&data[12], static_cast<uint32_t>(pivot->numValues()));
        return data;
    }

    const FieldImpl& root;
    const FieldImpl* pivot;  // null where the request travels whole
    size_t first, count;
};

// Requests are made on the application's thread and end on the network's, and events the other way: without pools, the
// two would meet at the heap's lock.
struct Pools {
    qenma::ConcurrentPoolAllocator requests, events;
};

Pools& pools() {
    static auto& pools = *new Pools;
    return pools;
}

// The option that names a service in the catalog.
struct Identification {
    int catalogId = 0;
    size_t length = 0;  // 0: it can't be encoded
    char data[32] = {};
};

// A thread mostly asks one service at a time. What it remembers needs no destructor: a program may still send requests
// when its main thread's objects are gone.
Identification identificationOf(int catalogId) {
    constinit thread_local Identification last;
    if (last.length > 0 && last.catalogId == catalogId) return last;
    std::vector<char> data;
    const int rc =
        apimsg::ServiceIdentificationOptionUtil::encodeServiceIdentificationOption(&data, {catalogId, std::nullopt});
    last = {catalogId, rc == 0 && data.size() <= sizeof last.data ? data.size() : 0};
    std::copy_n(data.begin(), last.length, last.data);
    return last;
}

const FieldImpl* findPivot(const RequestImpl& request) {
    const Name name = request.operation().pivotElementName;
    const bool isSequence = request.elements().datatype() == ZRKAPI_DATATYPE_SEQUENCE;
    return name && isSequence ? request.elements().findElement(name) : nullptr;
}

}  // namespace

// Lives as long as the provider keeps the request's callback.
struct RequestManager::Request : OpenRequest {
    Request(const RequestImpl& request, const OwnedCorrelationId& id, Ref<EventQueueImpl> queue)
        : OpenRequest(id, std::move(queue)), service(request.service()), operation(request.operation()) {}

    const Ref<ServiceImpl> service;
    const ServiceImplOperation& operation;
};

RequestManager::RequestManager(const SessionContext& context)
    : d_context(context), d_canceller(OpenRequest::makeCanceller(context)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.requestmanager", context.sessionId);
}

int RequestManager::failInternally(const char* text) const {
    ZRK_LOG_TO(d_category, ERROR) << text;
    return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "%s", text);
}

int RequestManager::encode(RequestParts* parts, const RequestImpl& request, std::string_view label,
                           std::optional<uint64_t> preferredRoute) const {
    const ServiceImplOperation& operation = request.operation();
    const ServiceImpl& service = *request.service();
    if (operation.isAuthorizationRequest) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                    "Attempt to send non authorization request for a authorization operation '%s' on service '%s'.",
                    operation.name.c_str(), service.name.string().c_str());
    }
    std::string featureUsage = extractFeatureUsage(label);
    if (!featureUsage.empty()) WireStringUtil::padToWordBoundary(&featureUsage);
    Identification identification;
    if (service.serviceCatalogId) {
        identification = identificationOf(*service.serviceCatalogId);
        if (identification.length == 0) return failInternally("Internal error: failed to encode service ident");
    }

    Slice slice{request.root(), findPivot(request), 0, static_cast<size_t>(operation.maxPivotElementsPerRequest)};
    do {
        auto& [header, payload] = parts->add();
        header = MessageProlog(apimsg::MessageType::REQUEST, operation.serviceId);
        payload = qenbb::Blob(d_context.blobBufferFactory.get());
        if (SessionUtil::berEncode(&payload, slice) != 0)
            return failInternally("Internal error: failed to encode request");
        header.setEncoding(apimsg::Encoding::e_BER);
        header.setPayloadNumBytes(payload.length());

        // The request can do without those options for which the header has no room.
        if (slice.pivot) {
            const std::array data = slice.requestInfo();
            (void)header.addOption(OptionType::PROTOCOL_OPTION_REQUEST_INFO, {data.data(), data.size()});
        }
        if (preferredRoute) {
            char data[8];
            qors::storeBigEndian<uint64_t>(data, *preferredRoute);
            (void)header.addOption(OptionType::PROTOCOL_OPTION_PREFERRED_ROUTE, {data, sizeof data});
        }
        if (operation.timeout != 0)
            (void)header.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, uint32_t(operation.timeout));
        if (!featureUsage.empty()) (void)header.addOption(OptionType::TAIL_OPTION_FEATURE_USAGE, featureUsage);
        if (identification.length > 0 && !header.addOption(OptionType::PROTOCOL_OPTION_SVC_IDENTIFICATION,
                                                           {identification.data, identification.length})) {
            return failInternally("Internal error: failed to append service ident");
        }
        slice.first += slice.count;
    } while (slice.pivot && slice.first < slice.pivot->numValues());
    return 0;
}

int RequestManager::send(std::span<const RequestPart> parts, const RequestImpl& request, const OwnedCorrelationId& id,
                         Ref<UserHandleImpl> identity, Ref<EventQueueImpl> queue) {
    const auto open =
        std::allocate_shared<Request>(qorma::StdAllocator<Request>(&pools().requests), request, id, std::move(queue));
    auto onResult = [weakSelf = weak_from_this(), open](RequestResult::Type result, const MessageProlog& header,
                                                        const qenbb::Blob& payload) {
        if (const auto self = weakSelf.lock()) self->handleRequestResult(*open, result, header, payload);
    };
    const auto onPurged = [&purged = *open] {
        ZRK_LOG_CATEGORY("zrkapi.RequestManager");
        ZRK_LOG(TRACE) << "Cancel called";
        SessionUtil::logCancellation(*purged.service, purged.id);
    };
    SessionUtil::logCorrelationId(request, id);  // before its response can be
    const bool isUnanswered = request.isContribution && !request.operation().responseElement;
    const RequestSettings settings{
        .identity = std::move(identity), .isContribution = request.isContribution, .isUnanswered = isUnanswered};
    if (open->send(d_context, parts, settings, std::move(onResult), onPurged) != 0) {
        d_context.correlationRegistry->release(id);
        return failInternally("Internal error: failed to send request");
    }
    if (isUnanswered) d_context.correlationRegistry->release(id);
    return 0;
}

void RequestManager::handleRequestResult(const Request& request, RequestResult::Type result,
                                         const MessageProlog& header, const qenbb::Blob& payload) const {
    const bool isLast = result != RequestResult::PARTIAL_RESPONSE;
    if (isLast) d_context.correlationRegistry->release(request.id);

    Ref<EventImpl> event;
    if (result == RequestResult::FINAL_RESPONSE || result == RequestResult::PARTIAL_RESPONSE) {
        const int eventType = isLast ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE;
        event = makeFrom<ResponseEventImpl>(&pools().events, header.encoding(), payload, request.id, eventType,
                                            request.service, request.operation);
    } else {
        event = createFailure(request, result, header);
    }
    SessionUtil::logCorrelationIds(*request.service, *event);
    request.publish(d_context, std::move(event), isLast);
}

Ref<EventImpl> RequestManager::createFailure(const Request& request, RequestResult::Type result,
                                             const MessageProlog& header) const {
    ZRK_LOG_TO(d_category, DEBUG) << "Error response type " << result;
    const auto failure = [&](const char* category, const char* description) {
        const ErrorReason reason("Session", category, -1, description);
        return make<SimpleEvent>(
            ZRKAPI_EVENTTYPE_REQUEST_STATUS,
            d_context.adminServiceHolder->createReasonMessage(AdminMessageType::REQUEST_FAILURE, reason, request.id));
    };
    switch (result) {
        case RequestResult::IO_ERROR:
            return failure("IO_ERROR", "Request failed on lost connection");
        case RequestResult::AUTH_FAILURE:
            return failure("NOT_AUTHORIZED", "Request cancelled due to authorization failure");
        case RequestResult::SEND_FAILURE:
            return failure("SEND_FAILURE", "Internal error: failed to send request");
        case RequestResult::ERROR_COMM:
            if (!apimsg::MsgUtil::isBackendTimeout(header)) break;
            ZRK_LOG_TO(d_category, WARN) << (LogMessage() << "Request to service " << request.service->name.string()
                                                          << " timed out at back end")
                                                .addAttribute(LabelUtil::correlationIdLabel(request.id));
            return failure("TIMEOUT", "Request timed out at backend");
        default:
            break;
    }
    return failure("UNCLASSIFIED", "Unknown request error");
}

}  // namespace Tarnwell
