#include "zrkapi_providersessionimpl.h"

#include <cstdio>

#include "qormt_latch.h"
#include "zrkapi_deferredrequestmanager.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_publisheventimpl.h"
#include "zrkapi_topicmessages.h"

namespace Tarnwell {
namespace {

const Name s_topicSubscribed("TopicSubscribed"), s_topicUnsubscribed("TopicUnsubscribed"), s_topicRecap("TopicRecap"),
    s_resolutionSuccess("ResolutionSuccess");

ProviderContext makeContext(const SessionImpl& session) {
    ProviderContext context{session.context(), session.serviceManager(), session.serviceRegistrar(), nullptr, nullptr};
    context.deferredRequestManager =
        std::make_shared<DeferredRequestManager>(context.serviceRegistrar, context.sessionId);
    context.topicRegistry = std::make_shared<TopicImplRegistry>(
        std::bind_front(&ServiceManager::findService, context.serviceManager), context.sessionId);
    return context;
}

std::string typeOf(const MessageImpl& message) { return message.type() ? message.type().string() : ""; }

bool tellsOfSubscribers(Name type) { return type == s_topicSubscribed || type == s_topicUnsubscribed; }

int warnAndFail(const qutl::ObjectCategory& category, int code, const std::string& text) {
    ZRK_LOG_TO(category, WARN) << text;
    return fail(code, "%s", text.c_str());
}

}  // namespace

ProviderSessionImpl::Category::Category(int sessionId) {
    LoggingUtil::initialize();
    LoggingUtil::initInstanceCategory(this, "zrkapi.providersession", sessionId);
}

ProviderSessionImpl::ProviderSessionImpl(SessionImpl::Settings settings, EventHandler handler)
    : d_category(settings.sessionId),
      d_createsResolvedTopics(settings.options.compat33x),
      d_innerSession(make<SessionImpl>(makeInnerSettings(std::move(settings), std::move(handler)))),
      d_context(makeContext(*d_innerSession)),
      d_subscriberManager(std::make_shared<SubscriberManager>(d_context)),
      d_topicManager(std::make_shared<TopicManager>(d_context, d_subscriberManager)),
      d_responseManager(std::make_shared<ResponseManager>(d_context)),
      d_inboundMessages(*d_context.serviceRegistrar, d_subscriberManager.get(), d_responseManager.get(), d_category),
      d_contributor(
          [this](auto* parts, const auto& request) { return inner().operations().encodeRequest(parts, request, ""); },
          [this](const auto&... request) { return inner().operations().sendRequest(request..., ""); }, d_category) {}

SessionImpl::Settings ProviderSessionImpl::makeInnerSettings(SessionImpl::Settings settings, EventHandler handler) {
    settings.kind = PlatformProxyConfig::PROVIDER;
    settings.features = makeLoginBlock(settings.options.keepAliveEnabled);
    settings.keepAliveSendIntervalSecs = 30;
    if (handler) {
        settings.eventHandler = [this, handler](Ref<EventImpl> event, SessionImpl*) {
            handler(std::move(event), this);
        };
    }
    settings.messageHandler = [this](const auto&... packet) {
        if (!d_inboundMessages.process(packet...)) inner().processMessage(packet...);
    };
    settings.hooks.connectionDownHook = std::bind_front(&ProviderSessionImpl::processConnectionDown, this);
    settings.hooks.registrationHook = [this](const auto&... outcome) {
        d_context.deferredRequestManager->serviceRegistered(outcome...);
    };
    settings.hooks.identityRemovedHook = [this](const UserHandleImpl& identity) {
        d_context.serviceRegistrar->deregisterAllServices(&identity, onDeregistered());
    };
    settings.departureHook = std::bind_front(&ProviderSessionImpl::departureOfContributions, this);
    settings.terminationHook = [this] { d_contributor.close(); };
    return settings;
}

// Asks in the order in which a contribution passes them, so that none slips between two questions. From a lost
// connection it comes back to the request provider.
PlatformTransport::Arrival ProviderSessionImpl::departureOfContributions() const {
    return [this, last = d_contributor.numAccepted(),
            haveConnections = d_context.requestProvider->departureOfContributions(),
            havePlaces = PlatformTransport::Arrival()]() mutable {
        if (d_contributor.numPassedOn() < last || !haveConnections()) {
            havePlaces = nullptr;
            return false;
        }
        if (!havePlaces) havePlaces = d_context.platformProxy->departureOfRequests();
        return havePlaces();
    };
}

std::string ProviderSessionImpl::makeLoginBlock(bool isKeepAliveEnabled) const {
    char address[32];
    std::snprintf(address, sizeof address, "%p", static_cast<const void*>(this));
    return std::string("FUNCTION: PUBLISH\r\nAPIVANT_SUPPORTED:1\r\n") +
           (isKeepAliveEnabled ? "" : "DisableKeepAlive: 1\r\n") +
           "ID: " + ServiceRegistrationOptionsImplUtil::generateUniqueId() + address + "\r\n";
}

int ProviderSessionImpl::start(bool isAsync) {
    if (const int rc = d_contributor.start()) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to create the contribution thread, errno=" << rc)
                                             .addAttribute(LabelUtil::resultCodeLabel(rc));
        return fail(rc, "Failed to create the contribution thread");
    }
    const int rc = inner().start(isAsync);
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_category, ERROR)
        << (LogMessage() << "Failed to start provider session").addAttribute(LabelUtil::resultCodeLabel(rc));
    return rc;
}

void ProviderSessionImpl::stop(bool isAsync) {
    d_contributor.stop(isAsync);
    inner().stop(isAsync);
}

void ProviderSessionImpl::processConnectionDown(const ConnectionContext& connection) {
    d_context.deferredRequestManager->connectionDown(connection);
    d_subscriberManager->handleConnectionDown(connection);
    d_responseManager->connectionDown(connection);
}

// ---- Services

int ProviderSessionImpl::registerService(const std::string& name, const Ref<UserHandleImpl>& identity,
                                         const ServiceRegistrationOptionsImpl& options) {
    if (int rc = inner().checkStarted()) return rc;
    qormt::Latch done(1);
    DetailedResult outcome;
    d_context.serviceRegistrar->registerService(name, identity, CorrelationIdUtil::generate(), options,
                                                [&](const DetailedResult& result, const Ref<ServiceImpl>&) {
                                                    outcome = result;
                                                    done.arrive();
                                                });
    done.wait();
    return SessionOperations::codeOf(outcome);
}

int ProviderSessionImpl::registerServiceAsync(const std::string& name, const Ref<UserHandleImpl>& identity,
                                              const OwnedCorrelationId& id,
                                              const ServiceRegistrationOptionsImpl& options) {
    if (int rc = inner().checkStarted()) return rc;
    return inner().operations().begin(id, d_context.serviceRegistrar->canceller(), [&] {
        d_context.serviceRegistrar->registerService(name, identity, id, options, nullptr);
        return 0;
    });
}

int ProviderSessionImpl::deregisterService(const std::string& name) {
    return d_context.serviceRegistrar->deregisterService(name, onDeregistered());
}

ServiceRegistrar::Deregistered ProviderSessionImpl::onDeregistered() {
    return std::bind_front(&ProviderSessionImpl::processServiceDeregistered, this);
}

void ProviderSessionImpl::processServiceDeregistered(const Ref<ServiceImpl>& service) {
    if (!service) return;
    d_subscriberManager->handleServiceDeregistered(service);
    d_responseManager->serviceDeregistered(service);
    d_topicManager->onServiceDeregistered(service);
}

int ProviderSessionImpl::activateSubServiceCodeRange(const std::string& name, int begin, int end, int priority) {
    const ServiceRegistrar::Range range{uint64_t(begin), uint64_t(end), priority};
    return d_context.serviceRegistrar->sendSubServiceCodeStatus(name, {&range, 1}, {});
}

int ProviderSessionImpl::deactivateSubServiceCodeRange(const std::string& name, int begin, int end) {
    const ServiceRegistrar::Range range{uint64_t(begin), uint64_t(end), 0};
    return d_context.serviceRegistrar->sendSubServiceCodeStatus(name, {}, {&range, 1});
}

// ---- Topics

int ProviderSessionImpl::createTopics(const Ref<TopicListImpl>& list, Purpose purpose, bool registerServices,
                                      Ref<UserHandleImpl> identity, bool isAsync) {
    if (int rc = inner().checkStarted()) return rc;
    const TopicManager::CallSettings settings{.registerServices = registerServices,
                                              .createResolvedTopics = purpose == CREATE || d_createsResolvedTopics,
                                              .reportCreation = purpose == CREATE,
                                              .identity = std::move(identity)};
    if (isAsync) return d_topicManager->createTopics(list, settings, nullptr);
    qormt::Latch done(1);
    if (int rc = d_topicManager->createTopics(list, settings, [&] { done.arrive(); })) return rc;
    done.wait();
    return 0;
}

int ProviderSessionImpl::createTopic(const MessageImpl& message, Ref<TopicImpl>* topic) {
    if (int rc = inner().checkStarted()) return rc;
    if (const Name type = message.type();
        !tellsOfSubscribers(type) && type != s_topicRecap && type != s_resolutionSuccess) {
        return warnAndFail(d_category, ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid message type " + typeOf(message));
    }
    const int64_t topicId = message.providerTopic.idIn(d_context.sessionId);
    if (topicId == TopicReference::NONE) {
        return warnAndFail(d_category, ZRKAPI_ERROR_ILLEGAL_ARG,
                           "Create topic request could not complete locally, please use "
                           "zrkapi_ProviderSession_createTopicsAsync() or ProviderSession::createTopicsAsync()");
    }
    TopicImpl::State before{};
    *topic = d_topicManager->addCreation(topicId, &before);
    if (!*topic) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Null topic");
    if (before.numCreations == 0) {
        publishCreation(**topic, before.subscriptionState != TopicImpl::UNSUBSCRIBED);
    } else {
        ZRK_LOG_TO(d_category, WARN) << "Duplicate createTopic request for topic: " << (*topic)->topicString();
    }
    return 0;
}

void ProviderSessionImpl::publishCreation(const TopicImpl& topic, bool isActive) const {
    using enum AdminMessageType;
    const TopicMessages messages(d_context, d_category);
    TopicMessages::Event event(messages);
    event.addAndLog(messages.create(TOPIC_CREATED, topic));
    event.addAndLog(
        messages.create(isActive ? TOPIC_ACTIVATED : TOPIC_DEACTIVATED, topic, true, CorrelationIdUtil::generate()));
    event.publish();
}

int ProviderSessionImpl::getTopic(const MessageImpl& message, Ref<TopicImpl>* topic) const {
    if (int rc = inner().checkStarted()) return rc;
    const int64_t topicId = message.providerTopic.idIn(d_context.sessionId);
    if (topicId != TopicReference::NONE) {
        Ref<TopicImpl> found = d_topicManager->findTopic(topicId);
        if (found && found->isCreated()) *topic = std::move(found);
        return 0;
    }
    if (tellsOfSubscribers(message.type())) return 0;
    return warnAndFail(d_category, ZRKAPI_ERROR_ILLEGAL_STATE,
                       "Invalid message type " + typeOf(message) + " for getTopic request");
}

// ---- Data

int ProviderSessionImpl::publish(const EventImpl& event) {
    // By the class: the events that a subscriber receives have the same event type.
    if (typeid(event) == typeid(TickPublishEvent)) {
        return d_subscriberManager->publish(static_cast<const TickPublishEvent&>(event));
    }
    if (typeid(event) != typeid(ContributionPublishEvent)) {
        ZRK_LOG_TO(d_category, WARN) << "Attempted to publish non-publishable event. Event type is "
                                     << event.eventType();
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempted to publish non-publishable event. Event type is '%d'",
                    event.eventType());
    }
    std::unique_ptr<RequestImpl> request = static_cast<const ContributionPublishEvent&>(event).copyRequest();
    if (!request) {
        ZRK_LOG_TO(d_category, TRACE)
            << "Received empty event (no messages found). No data will be sent on any connection.";
        return 0;
    }
    const ServiceImpl& service = *request->service();
    if (const Ref<UserHandleImpl> identity = service.registration().identity; identity && !identity->isAuthorized()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "The identity that has registered service %s isn't authorized any more",
                    service.name.string().c_str());
    }
    ZRK_LOG_TO(d_category, TRACE) << "Accepting contribution event.";
    return d_contributor.contribute(std::move(request));
}

int ProviderSessionImpl::sendResponse(const EventImpl& event, bool isPartial) {
    if (int rc = inner().checkStarted()) return rc;
    return d_responseManager->sendResponse(&event, isPartial);
}

bool ProviderSessionImpl::flushPublishedEvents(unsigned timeoutMs) {
    const int numLossesTold = d_numLossesTold;
    const bool isFlushed = inner().flushPublishedEvents(timeoutMs);
    const int numLosses = d_contributor.numLosses() + d_context.requestProvider->numLostContributions() +
                          inner().numDiscards() + d_context.platformProxy->numLosses();
    d_numLossesTold = numLosses;
    return isFlushed && numLosses == numLossesTold;
}

}  // namespace Tarnwell
