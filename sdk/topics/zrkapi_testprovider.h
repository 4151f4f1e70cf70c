// A provider's three managers among scripted neighbours, for tests and fuzz targets. What they send and publish is
// written down in one list, a line for each packet and each event:
//
//     A 1209+ //ns/svc/a -2 0                  to connection A, partial: topic string, stream, result
//     A 1213 -2:7                              subscription data: stream and number of each event
//     TopicSubscribed //ns/svc/a #-2           a message with its values, its topic id and, after "@", an INT id
#pragma once

#include <sstream>

#include "apimsg_selfdesceventformatter.h"
#include "apimsg_subscriptiondata.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_responsemanager.h"
#include "zrkapi_testplatformproxy.h"
#include "zrkapi_testrequestprovider.h"
#include "zrkapi_testservicemanager.h"
#include "zrkapi_testserviceregistrar.h"
#include "zrkapi_topicmanager.h"

namespace Tarnwell {

// An event to publish, whose messages have no fields.
class TestPublishEvent : public PublishEventImpl {
public:
    static constexpr int TICK = 1;  // an event id

    struct Message : PublishMessageInfo {
        bool prepare() override { return !isMalformed; }
        std::string_view encode(int eventId, int sequenceNumber) override {
            if (isMalformed) return {};
            builder.header() = {.streamId = uint64_t(metadata.topic->id),
                                .eventId = uint32_t(eventId),
                                .seqno = uint32_t(sequenceNumber)};
            return builder.event().bytes();
        }
        int setValue(Name, Value) override { return -1; }
        int appendValue(Value) override { return -1; }
        int pushElement(Name) override { return -1; }
        int appendElement() override { return -1; }
        int popElement() override { return -1; }
        int depth() const override { return 1; }

        apimsg::SelfDescEventFormatter builder;
        bool isMalformed = false;
    };

    Message& addTick(const Ref<TopicImpl>& topic, std::optional<int> number = {}) {
        topic->decideSequenceMode(number ? TopicImpl::GLOBAL : TopicImpl::LOCAL);
        Message& message = d_messages.add<Message>();
        message.metadata = {d_messages.hold(topic.get()), TICK, number};
        return message;
    }
    Message& addRecap(const Ref<TopicImpl>& topic, const OwnedCorrelationId& id,
                      int fragmentType = ZRKAPI_FRAGMENT_NONE) {
        Message& message = addTick(topic);
        message.metadata = {
            topic.get(), ServiceImpl::RECAP_EVENT_ID, {}, fragmentType, 0, std::make_unique<OwnedCorrelationId>(id)};
        return message;
    }

    int eventType() const override { return ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA; }
    Ref<MessageIteratorImpl> createMessageIterator() override { return nullptr; }
    int appendMessage(PublishMessageInfo**, zrkapi_Topic*, Name, std::optional<int>) override { return -1; }
    int appendRecapMessage(PublishMessageInfo**, const Recap&) override { return -1; }
    Ref<zrkapi_Topic> findRecapTopic(const zrkapi_CorrelationId&) const override { return nullptr; }
};

class TestProvider {
public:
    using Lines = std::vector<std::string>;

    explicit TestProvider(int sessionId = 0) {
        static const auto holder = std::make_shared<AdminServiceHolder>();
        context.adminServiceHolder = holder;
        context.sessionId = sessionId;
        context.blobBufferFactory = d_factory;
        context.statusPublisher = [this](Ref<EventImpl> event) { return record(*event); };
        context.correlationRegistry = std::make_shared<CorrelationRegistry>();
        context.platformProxy = proxy;
        context.requestProvider = provider;
        context.serviceManager = serviceManager;
        context.serviceRegistrar = registrar;
        context.deferredRequestManager = std::make_shared<DeferredRequestManager>(registrar, sessionId);
        context.topicRegistry = std::make_shared<TopicImplRegistry>(
            [this](std::string_view name) { return serviceManager->findService(name); }, sessionId);
        makeManagers();
    }

    // Their log categories take the thresholds of this moment.
    void makeManagers(bool withTopicOptions = false) {
        subscribers = std::make_shared<SubscriberManager>(context, withTopicOptions);
        topics = std::make_shared<TopicManager>(context, subscribers);
        responses = std::make_shared<ResponseManager>(context);
    }

    // ---- What a provider session does

    Ref<ServiceImpl> registerService(const char* name) {
        const auto service = make<ServiceImpl>(Name(name));
        registrar->add(service);
        return service;
    }
    void deregister(const std::string& name) {
        registrar->deregisterService(name, [&](const Ref<ServiceImpl>& service) {
            subscribers->handleServiceDeregistered(service);
            responses->serviceDeregistered(service);
            topics->onServiceDeregistered(service);
        });
    }

    // With the INT ids 1, 2 and so on; or each with a new one.
    static Ref<TopicListImpl> listOf(const Lines& topicStrings, bool hasOwnIds = true) {
        const auto list = make<TopicListImpl>();
        for (const std::string& topic : topicStrings) {
            (void)list->add(topic, hasOwnIds ? intId(list->size() + 1) : CorrelationIdUtil::generate());
        }
        return list;
    }
    static constexpr auto intId = CorrelationIdUtil::fromInteger;
    // Of a service that needs no resolution; null after a failure.
    Ref<TopicImpl> create(const std::string& topicString) {
        const auto list = listOf({topicString}, false);
        int64_t id = TopicReference::NONE;
        if (topics->createTopics(list, {false, true, true}, nullptr) != 0) return nullptr;
        list->read(0, [&](const auto& entry) { id = static_cast<MessageImpl&>(*entry.message).providerTopic.id; });
        return topics->findTopic(id);
    }

    static Requester requester(const ConnectionContext& connection, std::vector<uint32_t> contextId = {7}) {
        apimsg::MessageProlog header;
        header.setContextId(contextId.data(), int(contextId.size()));
        return {header, connection};
    }
    void subscribe(const ConnectionContext& connection, const Lines& topicStrings, int lastNumber = 0) {
        apimsg::SubscriptionRequest request;
        request.topicStringList = topicStrings;
        request.contextList.assign(topicStrings.size(), {0, lastNumber});
        subscribers->handleSubscriptionRequest(request, requester(connection));
    }
    void resubscribe(const ConnectionContext& connection, std::vector<apimsg::Resubscription> entries) {
        subscribers->handleResubscriptionRequest({false, std::move(entries), {}}, requester(connection));
    }
    void unsubscribe(const ConnectionContext& connection, std::vector<int64_t> topicIds) {
        subscribers->handleUnsubscriptionRequest({std::move(topicIds)}, requester(connection));
    }
    int publishTick(const Ref<TopicImpl>& topic, std::optional<int> number = {}) {
        const auto event = make<TestPublishEvent>();
        event->addTick(topic, number);
        return subscribers->publish(*event);
    }

    // ---- What has happened since the last call

    Lines take() {
        qormt::LockGuard guard(d_mutex);
        return std::exchange(d_lines, {});
    }
    // Those of "TopicRecap" messages and of requests. Until they are taken, the application has them.
    std::vector<OwnedCorrelationId> takeIds() {
        qormt::LockGuard guard(d_mutex);
        return std::exchange(d_ids, {});
    }

    template <class Message>
    static Message decode(const qenbb::Blob& payload) {
        Message message;
        qenbb::InBlobStreamBuf stream(&payload);
        if (apimsg::PayloadUtil::decodePayload(&message, apimsg::Encoding::e_BER, &stream) != 0) std::abort();
        return message;
    }

    static std::string describe(const MessageImpl& message) {
        std::string text = message.type().string() + valuesOf(*message.elements);
        if (message.providerTopic.id != TopicReference::NONE) text += " #" + std::to_string(message.providerTopic.id);
        const CorrelationKey id(message.correlationId(0));
        return id.valueType == ZRKAPI_CORRELATION_INT ? text + " @" + std::to_string(id.value) : text;
    }

private:
    struct Proxy : TestPlatformProxy {
        explicit Proxy(TestProvider* owner) : owner(*owner) {}
        int sendMessageAsync(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss,
                             const ConnectionContext& connection) override {
            if (payload.length() > MAX_PAYLOAD_LENGTH) return ZRKAPI_ERROR_IO_ERROR;
            if (const int rc = TestPlatformProxy::sendMessageAsync(header, payload, loss, connection)) return rc;
            const std::string line = char('A' + connection.platformId()) +
                                     (' ' + std::to_string(header.messageType())) + (header.flags() ? "+" : "") +
                                     describe(header.messageType(), payload);
            qormt::LockGuard guard(owner.d_mutex);
            owner.d_lines.push_back(line);
            return 0;
        }
        TestProvider& owner;
    };

    PublishResult::Enum record(EventImpl& event) {
        if (onEvent) onEvent();
        std::string line;
        qormt::LockGuard guard(d_mutex);
        for (const auto messages = event.createMessageIterator(); zrkapi_Message* handle = messages->next();) {
            const MessageImpl& message = *static_cast<MessageImpl*>(handle);
            line += (line.empty() ? "" : "; ") + describe(message);
            if (message.type() == Name("TopicRecap") || event.eventType() == ZRKAPI_EVENTTYPE_REQUEST) {
                d_ids.push_back(message.correlationId(0));
            }
        }
        d_lines.push_back(line);
        return PublishResult::QUEUED;
    }

    static std::string valuesOf(const IElement& element) {
        std::string text;
        IElement* inner = nullptr;
        const char* value = nullptr;
        const bool isComplex = element.definition().type->isComplex();
        for (size_t i = 0; i < (isComplex ? element.numElements() : element.numValues()); ++i) {
            if (isComplex && element.getElementAt(&inner, i) == 0) text += valuesOf(*inner);
            if (!isComplex && element.getValueAsString(&value, i) == 0) text.append(" ").append(value);
        }
        return text;
    }

    static std::string describe(int messageType, const qenbb::Blob& payload) {
        std::ostringstream text;
        const auto putCode = [&](const apimsg::ResultCode& code) {
            text << ' ' << code.result.value() << (code.resultText ? ' ' + *code.resultText : "");
        };
        const auto putResults = [&](const auto& results) {
            for (const auto& result : results) {
                if constexpr (requires { result.uts; }) text << ' ' << result.uts;
                text << ' ' << result.subscriptionHandle;
                putCode(result.resultCode);
            }
        };
        using namespace apimsg;
        if (messageType == 1209) putResults(decode<SubscriptionResponse>(payload).subscriptionResult);
        if (messageType == 1217) putResults(decode<ResubscriptionResponse>(payload).resubscriptionResult);
        if (messageType == 1211) putResults(decode<DesubscriptionResponse>(payload).desubscriptionResult);
        if (messageType == 1212) {
            const auto lost = decode<SubscriptionLost>(payload);
            for (const int64_t id : lost.subscriptionStreamId) text << ' ' << id;
            putCode(lost.result.at(lost.subscriptionHandles.size() - 1));
        }
        if (messageType == 1213) {
            const SubscriptionDataPayload data(payload);
            for (SubscriptionDataMsgIterator events(data.bytes()); events.nextEvent();)
                text << describe(events.event());
        }
        return text.str();
    }

    // A list of topics with its names, or their number where they are many.
    static std::string describe(const apimsg::SubscriptionDataEvent& event) {
        std::string text = ' ' + std::to_string(int64_t(event.streamId())) + ':' + std::to_string(*event.seqno());
        if (event.eventId() != TestPublishEvent::TICK) text += '/' + std::to_string(event.eventId());
        if (event.format() != apimsg::SubscriptionDataEvent::SCHEMA_BASED) return text;
        const auto list = decode<apimsg::TopicAvailableEvent>(
                              qenbb::BlobUtil::copyOf(apimsg::SchemaBasedEventReader(event).schemaPart()))
                              .list;
        if (list.size() > 9) return text + ' ' + std::to_string(list.size());
        for (const apimsg::TopicEventEntry& entry : list) text += ' ' + entry.topic;
        return text;
    }

    const std::shared_ptr<qenbb::BlobBufferFactory> d_factory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
    qormt::Mutex d_mutex;
    Lines d_lines;
    std::vector<OwnedCorrelationId> d_ids;

public:
    const std::shared_ptr<TestPlatformProxy> proxy = std::make_shared<Proxy>(this);
    const std::shared_ptr<TestRequestProvider> provider = std::make_shared<TestRequestProvider>();
    const std::shared_ptr<TestServiceManager> serviceManager = std::make_shared<TestServiceManager>();
    const std::shared_ptr<TestServiceRegistrar> registrar =
        std::make_shared<TestServiceRegistrar>(&serviceManager->services);
    const ConnectionContext A = proxy->connect(0), B = proxy->connect(1), C = proxy->connect(2);

    ProviderContext context;
    std::shared_ptr<SubscriberManager> subscribers;
    std::shared_ptr<TopicManager> topics;
    std::shared_ptr<ResponseManager> responses;
    std::function<void()> onEvent;  // before each is written down
};

}  // namespace Tarnwell
