#include "zrkapi_topiccreationcall.h"

#include "zrkapi_labelutil.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

using enum AdminMessageType;

const Name s_requestedTopic("topic"), s_resolvedTopic("resolvedTopic");

ErrorReason reasonOf(const DetailedResult& result) {
    const auto unlessEmpty = [](const std::string& text) { return text.empty() ? std::nullopt : std::optional(text); };
    return {result.source, result.category, result.code, unlessEmpty(result.description),
            unlessEmpty(result.subcategory)};
}

}  // namespace

TopicCreationCall::TopicCreationCall(const Tools& tools, Ref<TopicListImpl> list, Settings settings)
    : settings(std::move(settings)), d_tools(tools), d_list(std::move(list)) {
    topics.reserve(d_list->size());
    const auto add = [&](const TopicListImpl::Entry& entry) {
        TopicInfo& topic = topics.emplace_back(TopicInfo{entry.topic, entry.id});
        if (entry.source) topic.topicId = entry.source->idIn(tools.context.sessionId);
    };
    while (d_list->read(topics.size(), add)) {
    }
}

TopicCreationCall::~TopicCreationCall() {
    if (completion) completion();
}

int TopicCreationCall::begin(std::shared_ptr<TopicCreationCall>* call, const Tools& tools,
                             const Ref<TopicListImpl>& list, const Settings& settings) {
    const bool isInOtherCall = list->setLockedForUpdate(true);
    *call = std::make_shared<TopicCreationCall>(tools, list, settings);
    const std::vector<TopicInfo>& topics = (*call)->topics;

    // A topic can't be cancelled: the id is free then, and the topic goes on.
    const auto canceller = std::make_shared<const Canceller>([](auto) {});
    CorrelationRegistry& registry = *tools.context.correlationRegistry;
    int rc = 0;
    size_t numEntered = 0;
    while (numEntered < topics.size() && (rc = registry.enter(topics[numEntered].id, canceller)) == 0) ++numEntered;
    if (rc != 0) {
        ZRK_LOG_TO(tools.category, WARN) << (LogMessage() << "Duplicate correlation id")
                                                .addAttribute(LabelUtil::correlationIdLabel(topics[numEntered].id));
    } else if (isInOtherCall) {
        rc = fail(ZRKAPI_ERROR_ILLEGAL_STATE, "TopicList is locked for update");
    }

    if (rc != 0) {
        for (size_t i = 0; i < numEntered; ++i) registry.release(topics[i].id);
    }
    if ((rc != 0 || topics.empty()) && !isInOtherCall) list->setLockedForUpdate(false);
    return rc;
}

void TopicCreationCall::abandon() {
    for (const TopicInfo& topic : topics) d_tools.context.correlationRegistry->release(topic.id);
    d_list->setLockedForUpdate(false);
}

void TopicCreationCall::completeTopic(size_t position, const DetailedResult& result, int failure,
                                      const std::string* resolvedString) {
    TopicInfo& topic = topics[position];
    if (topic.status != ZRKAPI_RESOLUTIONSTATUS_PENDING) return;
    if (result.code == 0 && resolvedString && !TopicStringUtil::hasTopic(*resolvedString)) {
        ZRK_LOG_TO(d_tools.category, WARN)
            << "Resolved topic is illegal: " << *resolvedString << "\n\tOriginal topic string: " << topic.topicString;
        return completeTopic(position, {-1, "Illegal resolved topic", "<zrkapi>", "UNCLASSIFIED"},
                             ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC);
    }

    const AdminServiceHolder& holder = *d_tools.context.adminServiceHolder;
    if (result.code == 0) {
        topic.status = ZRKAPI_RESOLUTIONSTATUS_RESOLVED;
        topic.resolvedString = resolvedString ? *resolvedString : topic.topicString;
        topic.resolutionMessage = holder.createAdminMessage(RESOLUTION_SUCCESS, topic.id);
        d_tools.messages.setElement(*topic.resolutionMessage, s_resolvedTopic, topic.resolvedString);
    } else {
        topic.status = failure;
        topic.resolutionMessage = holder.createReasonMessage(RESOLUTION_FAILURE, reasonOf(result), topic.id);
    }
    if (topic.topicId) topic.resolutionMessage->providerTopic = {*topic.topicId, d_tools.context.sessionId};
    d_tools.messages.log(*topic.resolutionMessage);
    topicsDone(1);
}

void TopicCreationCall::failTopics(std::span<const size_t> positions, const DetailedResult& result, int failure) {
    const ErrorReason reason =
        reasonOf({result.code, result.description, "ProviderSession", "CANCELED", result.subcategory});
    TopicMessages::Event resolutions(d_tools.messages, ZRKAPI_EVENTTYPE_RESOLUTION_STATUS);
    TopicMessages::Event creations(d_tools.messages);
    size_t numFailed = 0;
    for (const size_t position : positions) {
        TopicInfo& topic = topics[position];
        if (topic.status != ZRKAPI_RESOLUTIONSTATUS_PENDING) continue;
        topic.status = failure;
        ++numFailed;
        auto message = d_tools.context.adminServiceHolder->createReasonMessage(RESOLUTION_FAILURE, reason, topic.id);
        resolutions.add(message);
        if (settings.reportCreation) creations.addAndLog(message = createFailure(topic, &result));
        writeEntry(position, settings.reportCreation ? ZRKAPI_TOPICSTATUS_FAILED : failure, message);
    }
    topicsDone(numFailed);
    resolutions.publish(true);
    creations.publish();
}

void TopicCreationCall::topicsDone(size_t count) {
    d_numDone += count;
    if (count != 0 && isFinished()) finish();
}

void TopicCreationCall::finish() {
    const DetailedResult unresolved(-1, "Create Topic Failure due to Resolution Failure ", "ProviderSession",
                                    "UNCLASSIFIED");
    TopicMessages::Event resolutions(d_tools.messages, ZRKAPI_EVENTTYPE_RESOLUTION_STATUS);
    TopicMessages::Event creations(d_tools.messages);
    std::vector<size_t> toCreate;
    for (size_t position = 0; position < topics.size(); ++position) {
        const TopicInfo& topic = topics[position];
        if (!topic.resolutionMessage) continue;
        const bool exists = topicExists(topic);
        if (settings.createResolvedTopics && topic.status == ZRKAPI_RESOLUTIONSTATUS_RESOLVED && !exists) {
            toCreate.push_back(position);
            continue;
        }
        if (settings.reportCreation && topic.status != ZRKAPI_RESOLUTIONSTATUS_RESOLVED && !exists) {
            const Ref<MessageImpl> failure = createFailure(topic, &unresolved);
            creations.add(failure);
            writeEntry(position, ZRKAPI_TOPICSTATUS_FAILED, failure);
        } else {
            writeEntry(position, topic.status, topic.resolutionMessage);
        }
        if (!topic.topicId) resolutions.add(topic.resolutionMessage);
    }
    resolutions.publish();
    creations.publish();
    for (const size_t position : toCreate) createTopic(position);
}

void TopicCreationCall::createTopic(size_t position) {
    const TopicInfo& info = topics[position];
    const TopicMessages& messages = d_tools.messages;
    const auto tell = [&](Ref<MessageImpl> message) {
        messages.log(*message);
        messages.publish(ZRKAPI_EVENTTYPE_TOPIC_STATUS, std::move(message));
    };

    ZRK_LOG_TO(d_tools.category, DEBUG) << "Got createTopicsV3 for " << info.resolvedString;
    const Ref<TopicImpl> topic = d_tools.context.topicRegistry->createTopic(
        takesContributionRequests(info.service) ? info.resolvedString
                                                : TopicStringUtil::removeQuery(info.resolvedString));
    bool isActive = false;
    if (topic) {
        topic->setResolution(info.topicString, info.resolvedString);
        isActive = topic->addCreation().subscriptionState != TopicImpl::UNSUBSCRIBED;
        info.resolutionMessage->providerTopic = {topic->id, topic->sessionId};
        if (takesContributionRequests(topic->service)) {
            topic->setSubscriptionState(TopicImpl::CONTRIBUTED);
            isActive = true;
        }
    }

    Ref<MessageImpl> creation;
    if (settings.reportCreation) {
        creation = topic ? messages.create(TOPIC_CREATED, *topic, true, info.id) : createFailure(info, nullptr);
        writeEntry(position, topic ? ZRKAPI_TOPICSTATUS_CREATED : ZRKAPI_TOPICSTATUS_FAILED, creation);
    } else {
        writeEntry(position, ZRKAPI_RESOLUTIONSTATUS_RESOLVED, info.resolutionMessage);
    }
    if (!info.topicId) messages.publish(ZRKAPI_EVENTTYPE_RESOLUTION_STATUS, info.resolutionMessage);
    if (creation) tell(creation);
    if (isActive) tell(messages.create(TOPIC_ACTIVATED, *topic));
    if (topic) d_tools.subscriberManager.topicsAvailable(topic);
}

bool TopicCreationCall::topicExists(const TopicInfo& info) const {
    const Ref<TopicImpl> topic = info.topicId ? d_tools.context.topicRegistry->find(*info.topicId) : nullptr;
    return topic && topic->isCreated();
}

Ref<MessageImpl> TopicCreationCall::createFailure(const TopicInfo& topic, const DetailedResult* reason) const {
    const AdminServiceHolder& holder = *d_tools.context.adminServiceHolder;
    Ref<MessageImpl> message = reason ? holder.createReasonMessage(TOPIC_CREATE_FAILURE, reasonOf(*reason), topic.id)
                                      : holder.createAdminMessage(TOPIC_CREATE_FAILURE, topic.id);
    d_tools.messages.setElement(*message, s_requestedTopic, topic.topicString);
    return message;
}

// Comes before the entry's first event: on seeing that, the application may read the entry and use its id again.
void TopicCreationCall::writeEntry(size_t position, int status, Ref<MessageImpl> message) {
    d_list->setResult(position, status, std::move(message));
    d_tools.context.correlationRegistry->release(topics[position].id);
    if (++d_numWritten == topics.size()) d_list->setLockedForUpdate(false);
}

}  // namespace Tarnwell
