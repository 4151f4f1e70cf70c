#include "zrkapi_topicmanager.h"

#include <strings.h>

#include "qenat_print.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

using enum AdminMessageType;

constexpr const char* DELETED = "Topic has been deleted by publisher";

// What differs between the texts of the two kinds of resolution.
template <class Response>
struct Texts;
template <>
struct Texts<apimsg::ResolveResponse> {
    static constexpr const char *response = "ResolveResponse",
                                *failed = "Resolution request failed, status = ", *request = "ResolveRequest",
                                *notEncoded = "Failed to encode ObjectId resolution ResolveRequest";
};
template <>
struct Texts<apimsg::ObjectIdResolveResponse> {
    static constexpr const char *response = "ObjectIdResolveResponse",
                                *failed = "ObjectId resolution request failed, status = ",
                                *request = "ObjectId resolution request",
                                *notEncoded = "Failed to encode ObjectId resolution request";
};

DetailedResult ownFailure(int code, std::string description, std::string category = "UNCLASSIFIED") {
    return {code, std::move(description), "ProviderSession", std::move(category)};
}
DetailedResult requestFailure() { return {1, "", "local", "UNCLASSIFIED"}; }
DetailedResult resultOf(const apimsg::ErrorInfo& error) {
    return {error.code, error.errorMessage, error.source, error.category, error.subcategory.value_or("")};
}

}  // namespace

TopicManager::TopicManager(const ProviderContext& context, std::shared_ptr<SubscriberManager> subscriberManager)
    : d_context(context), d_subscriberManager(std::move(subscriberManager)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.providersession.topicmanager", context.sessionId);
}

// ---- A call begins

int TopicManager::createTopics(const Ref<TopicListImpl>& list, const CallSettings& settings,
                               std::function<void()> completion) {
    std::shared_ptr<Call> call;
    qormt::LockGuard guard(d_mutex);
    if (const int rc = Call::begin(&call, {d_context, d_category, d_messages, *d_subscriberManager}, list, settings)) {
        return rc;
    }
    if (const int rc = findServices(call.get())) {
        call->abandon();
        return rc;
    }
    call->completion = std::move(completion);
    const std::vector<Registration> registrations = startResolution(call);
    guard.unlock();

    for (const Registration& registration : registrations) {
        d_context.serviceRegistrar->registerService(
            registration.serviceName, settings.identity, CorrelationIdUtil::generate(), {},
            [weak = weak_from_this(), number = registration.groupNumber](const auto& result, const auto& service) {
                if (const auto self = weak.lock()) self->onServiceRegistered(number, result, service);
            });
    }
    return 0;
}

// Refuses the whole call, or gives each topic its service where the session knows that.
int TopicManager::findServices(Call* call) const {
    const auto refuse = [&](const std::string& text) {
        ZRK_LOG_TO(d_category, WARN) << text;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text.c_str());
    };
    for (const Call::TopicInfo& topic : call->topics) {
        if (TopicStringUtil::hasTopic(topic.topicString)) continue;
        return refuse("Cannot parse specified topic. Bad Topic - '" + topic.topicString + "'");
    }
    for (Call::TopicInfo& topic : call->topics) {
        if (TopicStringUtil::isReserved(topic.topicString)) continue;
        const std::string_view name = TopicStringUtil::serviceName(topic.topicString);
        topic.service = d_context.serviceManager->findService(name);
        if (topic.topicId || !topic.service || topic.service->registeredForPublishing) continue;
        return refuse("Service " + std::string(name) + " has not been registered");
    }
    return 0;
}

TopicManager::Road TopicManager::roadOf(const ServiceImpl& service) const {
    if (service.publisherResolutionServiceId) return {Road::BY_RESOLVE_REQUEST, *service.publisherResolutionServiceId};
    if (service.publisherKind == ServiceImpl::PUB_SUB_CONTRIBUTION) return {Road::LACKS_SERVICE_ID};
    const Name resolverName = service.resolutionServiceName;
    if (!resolverName || resolverName.string().empty()) return {Road::BY_THEMSELVES};
    const Ref<ServiceImpl> resolver = d_context.serviceManager->findService(resolverName.string());
    return {resolver ? Road::BY_OBJECT_ID : Road::LACKS_RESOLVER, 0, resolver};
}

// Ends the topics that need no network, and sends the requests of the others. Returns the services to register.
std::vector<TopicManager::Registration> TopicManager::startResolution(const std::shared_ptr<Call>& call) {
    std::map<std::string, std::pair<Ref<ServiceImpl>, Positions>> byResolver;
    std::map<int, Positions> byServiceId;
    std::map<std::string, Positions, IsBeforeInAnyCase> byUnknownService;
    for (size_t position = 0; position < call->topics.size(); ++position) {
        const Call::TopicInfo& topic = call->topics[position];
        const std::string serviceName(TopicStringUtil::serviceName(topic.topicString));
        const auto refuse = [&](int status, const std::string& what) {
            call->completeTopic(position, ownFailure(status, "Resolution failure: " + what, "BAD_ARGS"), status);
        };
        const Road road = topic.topicId   ? Road{Road::BY_THEMSELVES}
                          : topic.service ? roadOf(*topic.service)
                                          : Road{Road::LACKS_RESOLVER};
        if (TopicStringUtil::isReserved(topic.topicString)) {
            ZRK_LOG_TO(d_category, WARN) << "Using Quenlark Reserved TopicString '" << topic.topicString << "'";
            refuse(ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC, "bad topic - " + topic.topicString);
        } else if (road.kind == Road::BY_THEMSELVES) {
            call->completeTopic(position, {});
        } else if (road.kind == Road::BY_RESOLVE_REQUEST) {
            byServiceId[road.serviceId].push_back(position);
        } else if (road.kind == Road::BY_OBJECT_ID) {
            auto& [resolver, positions] = byResolver[road.resolver->name.string()];
            resolver = road.resolver;
            positions.push_back(position);
        } else if (!topic.service && call->settings.registerServices) {
            byUnknownService[serviceName].push_back(position);
        } else {
            refuse(ZRKAPI_RESOLUTIONSTATUS_BAD_SERVICE, "bad service - " + serviceName);
        }
    }

    const uint64_t firstNumber = d_nextGroupNumber;
    const auto addGroup = [&](Positions positions) REQUIRES(d_mutex) {
        const uint64_t number = d_nextGroupNumber++;
        return d_groups[number] = std::make_shared<Group>(Group{number, firstNumber, call, std::move(positions)});
    };
    const auto failUnsent = [&](const Group& group) REQUIRES(d_mutex) {
        const DetailedResult result =
            ownFailure(ZRKAPI_ERROR_CODEC_FAILURE, zrkapi_getLastErrorDescription(ZRKAPI_ERROR_CODEC_FAILURE));
        for (const size_t position : group.positions) call->completeTopic(position, result);
        forgetCallIfFinished(group);
    };
    for (auto& [name, topics] : byResolver) {
        const auto group = addGroup(std::move(topics.second));
        if (!sendObjectIdResolveRequest(*group, *topics.first)) failUnsent(*group);
    }
    for (auto& [serviceId, positions] : byServiceId) {
        const auto group = addGroup(std::move(positions));
        if (!sendResolveRequest(*group, serviceId)) failUnsent(*group);
    }
    std::vector<Registration> registrations;
    for (auto& [name, positions] : byUnknownService) {
        registrations.push_back({name, addGroup(std::move(positions))->number});
    }
    return registrations;
}

void TopicManager::onServiceRegistered(uint64_t groupNumber, const DetailedResult& result,
                                       const Ref<ServiceImpl>& service) {
    std::shared_ptr<Group> group;
    qormt::LockGuard guard(d_mutex);
    if (!(group = findGroup(groupNumber))) return;
    if (result.code != 0) return completeRequest(*group, result, ZRKAPI_RESOLUTIONSTATUS_REGISTRATION_FAILED);

    for (const size_t position : group->positions) group->call->topics[position].service = service;
    const Road road = roadOf(*service);
    if (road.kind == Road::BY_THEMSELVES) return completeRequest(*group, result);
    if (road.kind == Road::BY_RESOLVE_REQUEST && sendResolveRequest(*group, road.serviceId)) return;
    if (road.kind == Road::BY_OBJECT_ID && sendObjectIdResolveRequest(*group, *road.resolver)) return;
    const bool needsResolver = road.kind == Road::BY_OBJECT_ID || road.kind == Road::LACKS_RESOLVER;
    completeRequest(*group,
                    ownFailure(-1, needsResolver ? "resolution Service is not ready"
                                                 : "No Publisher Service Id is specified in the schema"),
                    ZRKAPI_RESOLUTIONSTATUS_BAD_SERVICE);
}

// ---- Requests and their responses

bool TopicManager::sendResolveRequest(Group& group, int serviceId) {
    apimsg::ResolveRequest request;
    for (const size_t position : group.positions) {
        const std::string& topicString = group.call->topics[position].topicString;
        Positions& equalOnes = group.positionsByTopic[topicString];
        if (equalOnes.empty()) request.topicStringList.push_back(topicString);
        equalOnes.push_back(position);
    }
    ZRK_LOG_TO(d_category, DEBUG) << "ResolveRequest: " << qenat::printed(request);
    return send<apimsg::ResolveResponse>(group, apimsg::MessageType::RESOLVE_REQUEST, serviceId, request);
}

bool TopicManager::sendObjectIdResolveRequest(Group& group, const ServiceImpl& resolver) {
    apimsg::ObjectIdResolveRequest request;
    for (const size_t position : group.positions) {
        const Call::TopicInfo& topic = group.call->topics[position];
        request.topics.push_back(
            {topic.topicString, topic.service->contributionPricingSource, static_cast<int>(request.topics.size())});
    }
    if (const ServiceImplOperation* const operation = resolver.findOperation("ObjectIdResolveRequest")) {
        return send<apimsg::ObjectIdResolveResponse>(group, apimsg::MessageType::REQUEST, operation->serviceId,
                                                     request);
    }
    const auto joined = [&] {
        std::string text;
        for (const apimsg::Topic& topic : request.topics)
            text.append(text.empty() ? "" : ", ").append(topic.topicString);
        return text;
    };
    ZRK_LOG_TO(d_category, DEBUG) << "Skip topic resolution for " << joined()
                                  << " - ObjectIdResolveRequest operation not supported by " << resolver.name.string();
    completeRequest(group, {});
    return true;
}

template <class Response, class Request>
bool TopicManager::send(Group& group, int messageType, int serviceId, const Request& request) {
    apimsg::MessageProlog header(messageType, serviceId);
    header.setEncoding(apimsg::Encoding::e_BER);
    qenbb::Blob payload(d_context.blobBufferFactory.get());
    if (apimsg::PayloadUtil::encodeMessage(&payload, &header, request) != 0) {
        ZRK_LOG_TO(d_category, ERROR) << "Internal error: failed to encode " << Texts<Response>::request;
        fail(ZRKAPI_ERROR_CODEC_FAILURE, "%s", Texts<Response>::notEncoded);
        return false;
    }
    const int rc = d_context.requestProvider->sendRequest(
        header, payload, CorrelationIdUtil::generate(),
        [weak = weak_from_this(), number = group.number](
            RequestResult::Type result, const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
            if (const auto self = weak.lock()) self->onResponse<Response>(number, result, header.encoding(), payload);
        },
        {.identity = group.call->settings.identity, .retryOnFailover = true});
    if (rc != 0) {  // the session is stopping
        ZRK_LOG_TO(d_category, ERROR) << Texts<Response>::failed << RequestResult::IO_ERROR;
        completeRequest(group, requestFailure());
    }
    return true;
}

template <class Response>
void TopicManager::onResponse(uint64_t groupNumber, RequestResult::Type result, int encoding,
                              const qenbb::Blob& payload) {
    const bool isLast = result != RequestResult::PARTIAL_RESPONSE;
    Response response;
    DetailedResult outcome;
    qenbb::InBlobStreamBuf stream(&payload);
    if (isLast && result != RequestResult::FINAL_RESPONSE) {
        ZRK_LOG_TO(d_category, ERROR) << Texts<Response>::failed << result;
        outcome = requestFailure();
    } else if (apimsg::PayloadUtil::decodePayload(&response, encoding, &stream) != 0) {
        outcome = ownFailure(1, std::string("Failed to decode ") + Texts<Response>::response);
        ZRK_LOG_TO(d_category, ERROR) << outcome.description;
        if (!isLast) return;
    } else {
        ZRK_LOG_TO(d_category, DEBUG) << Texts<Response>::response << " = " << qenat::printed(response);
    }

    std::shared_ptr<Group> group;
    qormt::LockGuard guard(d_mutex);
    if (!(group = findGroup(groupNumber))) return;
    if (outcome.code == 0) outcome = apply(*group, response);
    if (isLast || outcome.code != 0) completeRequest(*group, outcome);
    forgetCallIfFinished(*group);
}

DetailedResult TopicManager::apply(const Group& group, const apimsg::ResolveResponse& response) {
    for (const apimsg::ResolveResult& result : response.resolveResult) {
        const auto found = group.positionsByTopic.find(result.topicString);
        if (found == group.positionsByTopic.end()) continue;
        const std::string resolvedString = result.uniqueTopicString.value_or("");
        for (const size_t position : found->second) {
            group.call->completeTopic(position, DetailedResult(result.responseCode), ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC,
                                      &resolvedString);
        }
    }
    return {};
}

DetailedResult TopicManager::apply(const Group& group, const apimsg::ObjectIdResolveResponse& response) {
    using Response = apimsg::ObjectIdResolveResponse;
    if (response.selectionId() == Response::responseError) return resultOf(response.get<Response::responseError>());
    if (response.selectionId() != Response::objectIdResolveResult) return {};
    for (const apimsg::ObjectIdResolveResult& result : response.get<Response::objectIdResolveResult>()) {
        if (result.correlationId < 0 || static_cast<size_t>(result.correlationId) >= group.positions.size()) continue;
        const size_t position = group.positions[result.correlationId];
        if (result.resolveError) {
            group.call->completeTopic(position, resultOf(*result.resolveError));
        } else {
            group.call->completeTopic(position, {}, ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC, &result.resolvedTopicString);
        }
    }
    return {};
}

// ---- Groups

std::shared_ptr<TopicManager::Group> TopicManager::findGroup(uint64_t number) const {
    const auto found = d_groups.find(number);
    return found == d_groups.end() ? nullptr : found->second;
}

// Gives this outcome to the group's topics that have none.
void TopicManager::completeRequest(const Group& group, const DetailedResult& result, int failure) {
    if (result.code == 0) {
        for (const size_t position : group.positions) group.call->completeTopic(position, result);
    } else if (d_groups.erase(group.number)) {
        group.call->failTopics(group.positions, result, failure);
    }
    forgetCallIfFinished(group);
}

void TopicManager::forgetCallIfFinished(const Group& group) {
    if (!group.call->isFinished()) return;
    auto other = d_groups.lower_bound(group.firstOfCall);
    while (other != d_groups.end() && other->second->call == group.call) other = d_groups.erase(other);
}

// ---- Topics that exist

Ref<TopicImpl> TopicManager::findTopic(int64_t topicId) const { return d_context.topicRegistry->find(topicId); }

Ref<TopicImpl> TopicManager::addCreation(int64_t topicId, TopicImpl::State* stateBefore) {
    qormt::LockGuard guard(d_mutex);
    Ref<TopicImpl> topic = findTopic(topicId);
    if (topic) *stateBefore = topic->addCreation();
    return topic;
}

void TopicManager::deleteTopics(std::span<const Ref<TopicImpl>> topics) {
    qormt::LockGuard guard(d_mutex);
    const std::vector<Ref<TopicImpl>> released = releaseTopics(topics);
    if (released.empty()) return;
    d_subscriberManager->deleteTopics(released);
    removeTopics(released, DELETED);
}

void TopicManager::terminateSubscriptionsOnTopics(std::span<const Ref<TopicImpl>> topics, const char* message) {
    qormt::LockGuard guard(d_mutex);
    const std::vector<Ref<TopicImpl>> released = releaseTopics(topics);
    if (released.empty()) return;
    d_subscriberManager->terminateTopics(released, message);
    removeTopics(released, "Topic has been terminated by publisher");
}

// Takes a creation from each, and returns those that have none left.
std::vector<Ref<TopicImpl>> TopicManager::releaseTopics(std::span<const Ref<TopicImpl>> topics) {
    std::vector<Ref<TopicImpl>> released;
    TopicMessages::Event event(d_messages);
    for (const Ref<TopicImpl>& topic : topics) {
        if (!topic || !d_context.topicRegistry->contains(*topic)) continue;
        const TopicImpl::State before = topic->removeCreation();
        if (before.numCreations != 1) continue;
        released.push_back(topic);
        if (before.subscriptionState != TopicImpl::UNSUBSCRIBED) {
            event.addAndLog(d_messages.createWithReason(TOPIC_DEACTIVATED, *topic, DELETED));
        }
    }
    event.publish();
    return released;
}

// One that still has subscribers stays in the registry: it serves them again when it is created again.
void TopicManager::removeTopics(std::span<const Ref<TopicImpl>> topics, const char* reason) {
    TopicMessages::Event event(d_messages);
    for (const Ref<TopicImpl>& topic : topics) {
        topic->removeIfUnused([&] { (void)d_context.topicRegistry->remove(topic->id); });
        event.addAndLog(d_messages.createWithReason(TOPIC_DELETED, *topic, reason));
    }
    event.publish();
}

void TopicManager::onServiceDeregistered(const Ref<ServiceImpl>& service) {
    std::vector<std::shared_ptr<Group>> groups;
    qormt::LockGuard guard(d_mutex);
    for (const auto& [number, group] : d_groups) {
        const Call::TopicInfo& first = group->call->topics[group->positions.front()];
        const std::string name(TopicStringUtil::serviceName(first.topicString));
        if (first.service ? first.service == service : strcasecmp(name.c_str(), service->name.string().c_str()) == 0) {
            groups.push_back(group);
        }
    }
    for (const auto& group : groups) {
        completeRequest(*group, ownFailure(-1, "Canceled due to service deregistration", "CANCELED"),
                        ZRKAPI_RESOLUTIONSTATUS_BAD_SERVICE);
    }

    TopicMessages::Event event(d_messages);
    for (const Ref<TopicImpl>& topic : d_context.topicRegistry->topicsOfService(service.get())) {
        (void)d_context.topicRegistry->remove(topic->id);
        if (!topic->isCreated()) continue;
        event.addAndLog(d_messages.createWithReason(TOPIC_DELETED, *topic,
                                                    "Service of the topic has been deregistered by publisher"));
    }
    event.publish();
}

}  // namespace Tarnwell
