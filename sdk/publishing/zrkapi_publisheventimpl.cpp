/*
 * Implements the events that publishers fill, in two kinds that create chooses between by the
 * publisher kind of the service. A tick event keeps a separate message for each append, flat or
 * generic depending on the schema. A contribution event collects its messages as entries of one
 * request, whose operation the first message settles. In both, the checks run before a message is
 * added, so a refused append adds none and returns an error code.
 */
#include "zrkapi_publisheventimpl.h"

#include "qenb_stringutil.h"
#include "qutl_log.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_publishmessageinfoflat.h"
#include "zrkapi_publishmessageinfogeneric.h"
#include "zrkapi_recapcorrelationidutil.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.PublishEvent");

const Name s_events("events"), s_topic("TOPIC");

// Makes each message when it is asked for, and keeps it until the next one.
class PublishEventIterator : public MessageIteratorImpl {
public:
    // The reference keeps the event, and with it the builders that next reads, for as long as the
    // iterator exists.
    explicit PublishEventIterator(Ref<ServicePublishEvent> event) : d_event(std::move(event)) {}

    zrkapi_Message* next() override {
        if (d_position >= d_event->messages().size()) {
            // Makes the end final. After two messages the third call returns null, and a message
            // appended after that is not returned either, as no list reaches this position.
            d_position = SIZE_MAX;
            return nullptr;
        }
        // The list is typed by the base class. The cast holds because the messages added here are
        // flat or generic ones, and both are MessageBuilders.
        const auto& builder = static_cast<const MessageBuilder&>(*d_event->messages()[d_position++]);
        d_current = make<MessageImpl>(builder.rootElement(), OwnedCorrelationId());
        d_current->service = d_event->service();
        return d_current.get();
    }

private:
    const Ref<ServicePublishEvent> d_event;
    size_t d_position = 0;
    Ref<MessageImpl> d_current;
};

// The first message that is appended for a topic decides who numbers all of them.
[[gnu::cold]] int decideSequenceMode(TopicImpl& topic, TopicImpl::SequenceMode wanted) {
    const bool hasNumber = wanted == TopicImpl::GLOBAL;
    // The call returns the mode from before. If a first message with number 7 made the topic
    // GLOBAL, a later one without a number finds GLOBAL where LOCAL is wanted and fails. A mode
    // equal to the wanted one passes without a log line, which covers a decision made since the
    // caller looked.
    const TopicImpl::SequenceMode before = topic.decideSequenceMode(wanted);
    if (before == TopicImpl::UNDECIDED) {
        ZRK_LOG(DEBUG) << "Setting " << (hasNumber ? "GLOBAL" : "LOCAL") << " sequence number for topic - "
                       << topic.topicString();
    } else if (before != wanted) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                    hasNumber ? "Sequence Number provided for topic %s not needing global sequence number"
                              : "Sequence Number not provided for topic %s needing global sequence number",
                    topic.topicString().c_str());
    }
    return 0;
}

}  // namespace

Ref<ServicePublishEvent> ServicePublishEvent::create(Ref<ServiceImpl> service, bool isAdmin) {
    // The kind of event is fixed here for good. Contributions have no use for isAdmin, which only
    // restricts recaps of ticks.
    if (service->publisherKind == ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION) {
        return make<ContributionPublishEvent>(std::move(service));
    }
    return make<TickPublishEvent>(std::move(service), isAdmin);
}

Ref<MessageIteratorImpl> ServicePublishEvent::createMessageIterator() { return make<PublishEventIterator>(Ref(this)); }

Ref<zrkapi_Topic> ServicePublishEvent::findRecapTopic(const zrkapi_CorrelationId& id) const {
    ZRK_LOG_CATEGORY("zrkapi.EventFormatterImpl");
    // An id without a map of pending requests and an id that is not in its map both give null. The
    // reason goes to the log here, and the error code is left to the caller.
    const auto requests = RecapCorrelationIdUtil::pendingRequests(id);
    if (!requests) {
        ZRK_LOG(WARN) << "Couldn't find pending recap request map for service: " << serviceName();
        return nullptr;
    }
    if (const auto request = requests->find(RecapCorrelationIdUtil::key(id))) return request->topic;
    ZRK_LOG(WARN) << (LogMessage() << "The specified CorrelationId could not be found in the pending requests map.")
                         .addAttribute(LabelUtil::correlationIdLabel(id));
    return nullptr;
}

int ServicePublishEvent::refuseRecap() const {
    ZRK_LOG(WARN) << "Recap event not specified for this service.";
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Recap event not specified for service %s", serviceName());
}

// ---- Ticks and recaps

int TickPublishEvent::appendMessage(PublishMessageInfo** result, zrkapi_Topic* topic, Name type,
                                    std::optional<int> sequenceNumber) {
    const ServiceImplEventDefinition* const event = d_service->findEventDefinition(type);
    if (!event) return refuseType(type);
    const int eventId = event->element->id;
    // Recaps need to be marked as solicited or not and may carry a fragment type and a request id,
    // none of which this method is given.
    if (eventId == ServiceImpl::RECAP_EVENT_ID || eventId == ServiceImpl::FORCED_RECAP_EVENT_ID) {
        ZRK_LOG(WARN) << "Invalid appendMessage call for recap message";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "appendMessage is not for recap message. Please use appendRecapMessage");
    }
    return addMessage(result, *event->element, {d_messages.hold(topic), eventId, sequenceNumber});
}

int TickPublishEvent::appendRecapMessage(PublishMessageInfo** result, const Recap& recap) {
    if (d_isAdmin) {
        ZRK_LOG(WARN) << "Recap event cannot be specified for admin service.";
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Recap event cannot be specified for admin service %s", serviceName());
    }
    // An id that is present but unset counts as no id, so the recap is then an unsolicited one.
    const bool isSolicited = recap.id && recap.id->valueType != ZRKAPI_CORRELATION_UNSET;
    const int64_t recapEventId = isSolicited ? ServiceImpl::RECAP_EVENT_ID : ServiceImpl::FORCED_RECAP_EVENT_ID;
    // A named type is looked up by name. Without one, the event id that goes with solicited or
    // unsolicited recaps selects the definition, and a miss is reported as a service without
    // recaps instead of as a bad type.
    const ServiceImplEventDefinition* const event =
        recap.type ? d_service->findEventDefinition(recap.type) : d_service->findEventDefinition(recapEventId);
    if (!event) return recap.type ? refuseType(recap.type) : refuseRecap();
    if (recap.fragmentType < ZRKAPI_FRAGMENT_NONE || recap.fragmentType > ZRKAPI_FRAGMENT_END) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid fragment type");
    }

    PublishMessageInfo::Metadata metadata{
        .topic = d_messages.hold(recap.topic),
        .eventId = recap.type ? event->element->id : static_cast<int>(recapEventId),
        .sequenceNumber = recap.sequenceNumber,
        .fragmentType = recap.fragmentType,
        .recapType = isSolicited ? ZRKAPI_RECAPTYPE_SOLICITED : ZRKAPI_RECAPTYPE_UNSOLICITED};
    // The message gets its own copy, as the id in the Recap is only pointed to. This has to happen
    // before the metadata is moved away below.
    if (isSolicited) metadata.recapId = std::make_unique<OwnedCorrelationId>(*recap.id);
    return addMessage(result, *event->element, std::move(metadata));
}

int TickPublishEvent::addMessage(PublishMessageInfo** result, SchemaFieldDefImpl& definition,
                                 PublishMessageInfo::Metadata&& metadata) {
    // What counts is that a number is given, not which one: 0 makes the topic GLOBAL as well.
    const TopicImpl::SequenceMode mode = metadata.sequenceNumber ? TopicImpl::GLOBAL : TopicImpl::LOCAL;
    // A topic already in the right mode skips the call, so only the first message or a conflict
    // takes the slower way. A conflict returns before anything is added to the list.
    if (int rc = metadata.topic->sequenceMode() == mode ? 0 : decideSequenceMode(*metadata.topic, mode)) return rc;
    if (definition.type->isFlat()) {
        // Both limits are checked when compiling: a new member that makes the flat message or the
        // event too large stops the build.
        static_assert(sizeof(PublishMessageInfoFlat) <= PublishMessageList::ROOM_FOR_FIRST);
        static_assert(sizeof(TickPublishEvent) <= 1016,
                      "glibc gives larger pieces back to all threads, which takes long");
        *result = &d_messages.add<PublishMessageInfoFlat>(definition, std::move(metadata));
    } else {
        *result =
            &d_messages.add<PublishMessageInfoGeneric>(std::make_shared<FieldImpl>(definition), std::move(metadata));
    }
    return 0;
}

int TickPublishEvent::refuseType(Name type) const {
    ZRK_LOG(WARN) << "Invalid message name " << type.string();
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Message type %s is invalid for service %s", type.string().c_str(),
                serviceName());
}

// ---- Contributions

int ContributionPublishEvent::appendMessage(PublishMessageInfo** result, zrkapi_Topic* topic, Name type,
                                            std::optional<int>) {
    // The sequence number has no name in the parameter list because contributions ignore it, and
    // the sequence mode of the topic is left alone too.
    ZRK_LOG_CATEGORY("zrkapi.PublishEventImpl");
    // The cast needs a topic that is a TopicImpl and not null. The formatter turns a null topic
    // away before it gets here.
    const std::string topicString = static_cast<TopicImpl*>(topic)->resolvedString();
    const std::string topicService(TopicStringUtil::serviceName(topicString));
    // One request goes to one service, so a topic of another service cannot join it. Upper and
    // lower case make no difference.
    if (!qenb::StringUtil::areEqualCaseless(topicService, serviceName())) {
        ZRK_LOG(WARN) << "Try to append message on service " << topicService << " into event on service "
                      << serviceName();
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Can not append message on service '%s' into event on service '%s'",
                    topicService.c_str(), serviceName());
    }

    // Works on a local pointer that is stored in the event only at the end. If the first append
    // fails on the way, the event still has no request, and the next append is free to choose
    // another operation.
    std::shared_ptr<RequestImpl> request = d_request;
    if (!request) {
        const ServiceImplOperation* const operation = d_service->findOperation(type.string());
        if (!operation) {
            ZRK_LOG(WARN) << "Invalid message type name " << type.string();
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid message type name '%s'", type.string().c_str());
        }
        // The first message settles the operation. Later ones must name the same type, or they are
        // refused above the point where an entry is made.
        request = std::make_shared<RequestImpl>(d_service, *operation);
    } else if (const std::string& expected = request->operation().name; expected != type.string()) {
        ZRK_LOG(WARN) << "Try to append message type " << type.string() << " into event on message type " << expected;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Can not append message of type '%s', expecting type '%s'",
                    type.string().c_str(), expected.c_str());
    }

    // Each message becomes one more entry of the "events" array, which is created with the first.
    FieldImpl *events = nullptr, *entry = nullptr;
    if (int rc = request->elements().getOrMakeElement(&events, s_events)) return rc;
    if (int rc = events->appendElement(&entry)) return rc;
    // The message gets a shared_ptr that points to the entry but shares ownership of the request.
    // So the entry stays valid while the message exists, even if the event lets go of the request.
    try {
        // The topic is written only where the schema of the entry has an element for it, and the
        // append does not depend on the result.
        if (entry->definition().type->findPosition(s_topic) >= 0) (void)entry->setElement(s_topic, topicString);
        *result = &d_messages.add<PublishMessageInfoGeneric>(std::shared_ptr<FieldImpl>(request, entry));
    } catch (...) {
        events->removeLastElement();  // else an empty one would be sent
        throw;
    }
    d_request = std::move(request);
    return 0;
}

int ContributionPublishEvent::appendRecapMessage(PublishMessageInfo** result, const Recap& recap) {
    // Only unsolicited recaps are possible here. An id that is unset is treated as none.
    if (recap.id && recap.id->valueType != ZRKAPI_CORRELATION_UNSET) {
        ZRK_LOG(WARN) << "Cannot create a Recap event in response to a TOPIC_RECAP request for contribution";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Cannot create a solicited Recap event for service %s", serviceName());
    }
    const ServiceImplEventDefinition* const event = d_service->findEventDefinition(ServiceImpl::FORCED_RECAP_EVENT_ID);
    // From here the recap is an ordinary message: its topic and the name from the event definition
    // are passed on, and that name must also be the name of an operation.
    return event ? appendMessage(result, recap.topic, event->element->name, std::nullopt) : refuseRecap();
}

std::unique_ptr<RequestImpl> ContributionPublishEvent::copyRequest() const {
    // Null means that no message was appended, so there is nothing to send.
    if (!d_request) return nullptr;
    // The copy is a request of its own, marked as a contribution. The original stays with the
    // event and with the messages whose entries lie in it.
    auto copy = std::make_unique<RequestImpl>(d_service, d_request->operation());
    copy->elements().copyFrom(d_request->elements());
    copy->isContribution = true;
    return copy;
}

FieldImpl& ContributionPublishEvent::eventsElement(const RequestImpl& request) {
    // There is no check for null, so the request must already have its "events" element, as it
    // does after a successful append.
    return *request.elements().findElement(s_events);
}

}  // namespace Tarnwell
