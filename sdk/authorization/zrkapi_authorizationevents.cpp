#include "zrkapi_authorizationevents.h"

#include "apimsg_vocabulary.h"
#include "zrkapi_responseeventimpl.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

using Failure = AuthorizationFailure;

Ref<EventImpl> createResponse(int eventType, const AuthorizationSource& source, const qenbb::Blob& answer,
                              const OwnedCorrelationId& id) {
    return make<ResponseEventImpl>(apimsg::Encoding::e_BER, answer, id, eventType, source.service, source.operation);
}

Ref<EventImpl> createEvent(int eventType, const AuthorizationSource& source, std::shared_ptr<FieldImpl> elements,
                           const OwnedCorrelationId& id) {
    const Ref<MessageImpl> message = make<MessageImpl>(std::move(elements), id);
    message->service = source.service;
    zrkapi_HighResolutionClock_now(&message->timeReceived.emplace());
    return make<SimpleEvent>(eventType, message);
}

// These two are null where the service doesn't define the message.

SchemaFieldDefImpl* failureDefinition(const AuthorizationSource& source) {
    const SchemaFieldDefImpl* const response = source.operation.responseElement.get();
    const int position = response ? response->type->findPosition(Name("AuthorizationFailure")) : -1;
    return position < 0 ? nullptr : response->type->elements()[position].get();
}

SchemaFieldDefImpl* revocationDefinition(const AuthorizationSource& source) {
    const ServiceImplEventDefinition* const event = source.service->findEventDefinition(Name("AuthorizationRevoked"));
    return event ? event->element.get() : nullptr;
}

std::shared_ptr<FieldImpl> makeWithReason(SchemaFieldDefImpl& definition, const Failure& failure) {
    auto elements = std::make_shared<FieldImpl>(definition, true);
    if (FieldImpl* const reason = AdminDictionaryUtil::findOrMakeComplex(elements.get(), Name("reason"))) {
        for (const auto& [name, value] : {std::pair<const char*, Value>("code", failure.code),
                                          {"source", failure.source},
                                          {"category", failure.category},
                                          {"subcategory", failure.subcategory},
                                          {"message", failure.message}}) {
            (void)reason->setElement(Name(name), value);
        }
    }
    return elements;
}

}  // namespace

// Events of type AUTHORIZATION_STATUS go to the session's queue, whichever one the request has named.
void AuthorizationEvents::publish(const UserRequest& request, const ServiceImpl& service, Ref<EventImpl> event) const {
    if (request.isCancelled) return;
    SessionUtil::logCorrelationIds(service, *event);
    if (event->eventType() == ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS) {
        d_context.statusPublisher(std::move(event));
    } else {
        request.publish(d_context, std::move(event), false);
    }
}

void AuthorizationEvents::logAnswer(const AuthorizationSource& source, const AuthorizationAnswer& answer) {
    const qenbb::Blob& payload = answer.kind == AuthorizationAnswer::GRANTED ? answer.payload : answer.failure.answer;
    if (!source.service->secureLogger || payload.length() == 0) return;
    SessionUtil::logCorrelationIds(*source.service,
                                   *createResponse(ZRKAPI_EVENTTYPE_RESPONSE, source, payload, source.id));
}

void AuthorizationEvents::tellSuccess(const UserRequest& request, const AuthorizationSource& source,
                                      const qenbb::Blob& answer) const {
    const bool isFinal = source.isV2() || d_responseCompatibility;
    const int eventType = isFinal ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE;
    publish(request, *source.service, createResponse(eventType, source, answer, request.id));
}

void AuthorizationEvents::tellFailure(const Authorizations::Withdrawal& withdrawal) const {
    if (withdrawal.failure.kind == Failure::REVOKED) return;
    for (const auto& request : withdrawal.requests) {
        publish(*request, *withdrawal.failed.source->service, createFailure(withdrawal, request->id));
    }
}

Ref<EventImpl> AuthorizationEvents::createFailure(const Authorizations::Withdrawal& withdrawal,
                                                  const OwnedCorrelationId& id) const {
    const AuthorizationSource& source = *withdrawal.failed.source;
    Failure failure = withdrawal.failure;
    if (failure.kind == Failure::NO_TOKENS) return createRequestFailure(failure.code, failure.message, id);

    SchemaFieldDefImpl* definition = nullptr;
    int eventType = ZRKAPI_EVENTTYPE_RESPONSE;
    if (withdrawal.wasAuthorized && source.isV2()) {
        definition = revocationDefinition(source);
        eventType = ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS;
        failure.message = "Authorization request " + CorrelationIdUtil::print(withdrawal.failed.id) +
                          " failed for connection " + withdrawal.failed.connection.name();
    } else if (failure.kind == Failure::REFUSED) {
        return createResponse(eventType, source, failure.answer, id);
    } else if (failure.kind == Failure::PERMISSION_ERROR) {
        definition = withdrawal.wasAuthorized ? revocationDefinition(source) : failureDefinition(source);
    } else if (withdrawal.wasAuthorized) {
        definition = failureDefinition(source);
        failure.code = 1;
    }
    if (!definition) return createRequestFailure(failure.code, failure.message, id);
    return createEvent(eventType, source, makeWithReason(*definition, failure), id);
}

Ref<EventImpl> AuthorizationEvents::createRequestFailure(int code, const std::string& description,
                                                         const OwnedCorrelationId& id) const {
    const ErrorReason reason("AuthorizationManager", "UNCLASSIFIED", code, description);
    return make<SimpleEvent>(ZRKAPI_EVENTTYPE_REQUEST_STATUS, d_context.adminServiceHolder->createReasonMessage(
                                                                  AdminMessageType::REQUEST_FAILURE, reason, id));
}

void AuthorizationEvents::tellUpdate(const Authorizations::Audience& audience,
                                     const AuthorizationUpdate& update) const {
    const ServiceImpl& service = *audience.source->service;
    const std::shared_ptr<FieldImpl> elements = decodeEvent(service, update);
    if (elements) {
        for (const auto& request : audience.requests) {
            publish(*request, service,
                    createEvent(ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS, *audience.source, elements, request->id));
        }
    }
    // Whoever awaits the outcome in a queue of his own doesn't see that event.
    if (const auto& request = audience.unanswered; request && (!elements || request->hasOwnQueue())) {
        publish(*request, service, createRequestFailure(-1, "Authorization revoked", request->id));
    }
}

std::shared_ptr<FieldImpl> AuthorizationEvents::decodeEvent(const ServiceImpl& service,
                                                            const AuthorizationUpdate& update) const {
    if (!update.event) return nullptr;
    const ServiceImplEventDefinition* const definition = service.findEventDefinition(int64_t{update.content.eventId});
    if (!definition) {
        ZRK_LOG_TO(d_category, ERROR) << "Bad eventId " << update.content.eventId;
        return nullptr;
    }
    auto elements = std::make_shared<FieldImpl>(*definition->element, true);
    if (SessionUtil::berDecode(elements.get(), *update.event) == 0) return elements;
    constexpr const char* text = "Failed to decode authorization update message.";
    ZRK_LOG_TO(d_category, ERROR) << text;
    tellDamagedUpdate(text);
    return nullptr;
}

void AuthorizationEvents::tellDamagedUpdate(const char* description) const {
    d_context.statusPublisher(createRequestFailure(-1, description, {}));
}

}  // namespace Tarnwell
