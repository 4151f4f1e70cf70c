// Any packets come to a provider that has a registered service, an identity, topics, and a subscriber.
#include <deque>

#include "apimsg_subscription.h"
#include "hostile_stage.h"
#include "network_authorization.h"
#include "network_providers.h"
#include "network_resolvers.h"
#include "zrkapi_providersessionimpl.h"

namespace Tarnwell::hostile {
namespace {

using network::Providers;
using network::Resolvers;

const std::string QUOTES = Providers::QUOTES;

class Provider : public Stage {
public:
    explicit Provider(uint8_t choices) : Stage(choices) {}
    ~Provider() override { zrkapi_ProviderSession_destroy(d_session); }

private:
    using Message = std::shared_ptr<zrkapi_Message>;
    using Topic = std::shared_ptr<zrkapi_Topic>;
    using Fill = std::function<void(zrkapi_EventFormatter*)>;

    SessionImpl& inner() override { return d_session->inner(); }
    zrkapi_AbstractSession* abstract() override { return zrkapi_ProviderSession_getAbstractSession(d_session); }
    void start() override { (void)zrkapi_ProviderSession_startAsync(d_session); }
    void stop() override { (void)zrkapi_ProviderSession_stopAsync(d_session); }

    void setScene() override {
        open(AUTHORIZATION);
        behaveWell();
        authorize(network::Authorization::V2);
        behaveWell();
        offer(Providers::QUOTES, identity());
        behaveWell();
        create({QUOTES + "/a", QUOTES + "/b"});

        apimsg::SubscriptionRequest request;
        request.topicStringList = {QUOTES + "/a"};
        request.contextList = {{0, 0}};
        apimsg::MessageProlog header(apimsg::MessageType::SUBSCRIPTION_REQUEST, Providers::QUOTES_CODE);
        header.setEncoding(apimsg::Encoding::e_BER);
        header.setContextId(UINT32_MAX);
        servers().send(0, header, network::Payload(request).bytes);
        behaveWell();
        require(d_topics.size() == 2 && zrkapi_Topic_isActive(d_topics[0].get()), "A topic has a subscriber");
        act('p');
    }

    bool act(char letter) override {
        switch (letter) {
            case 'q':
                return offer(Providers::QUOTES), true;
            case 'b':
                return offer(Resolvers::BONDS), true;
            case 'Q':
                return (void)zrkapi_ProviderSession_deregisterService(d_session, Providers::QUOTES), true;
            case 'B':
                return (void)zrkapi_ProviderSession_deregisterService(d_session, Resolvers::BONDS), true;
            case 'g':
                return (void)zrkapi_ProviderSession_activateSubServiceCodeRange(d_session, Providers::QUOTES, 1, 9, 1),
                       true;
            case 'G':
                return (void)zrkapi_ProviderSession_deactivateSubServiceCodeRange(d_session, Providers::QUOTES, 5, 20),
                       true;
            case 't':
                return create({QUOTES + "/a", QUOTES + "/c"}), true;
            case 'f':
                return createBy(Resolvers::FUNDS), true;
            case 'n':
                return createBy(Resolvers::BONDS), true;
            case 'i':
                return createBy(Resolvers::INDICATIONS), true;
            case 'w':
                return createWanted(), true;
            case 'd':
            case 'l':
                return endOldestTopic(letter == 'd'), true;
            case 'p':
                for (const Topic& topic : d_topics) publish(topic.get(), nullptr);
                return true;
            case 'r':
            case 'R':
                return answerNewestQuestion(letter == 'R'), true;
            default:
                return false;
        }
    }

    void react(zrkapi_Message* message) override {
        const std::string_view type = zrkapi_Message_typeString(message);
        if (type == "TopicCreated") {
            if (const Topic topic = topicOf(message)) d_topics.push_back(topic);
        } else if (type == "TopicSubscribed") {
            d_wanted.push_back(keep(message));
        } else if (type == "TopicRecap" || type.ends_with("Request") || type == "Question") {
            d_questions.push_back(keep(message));
        }
    }

    static Message keep(zrkapi_Message* message) {
        zrkapi_Message_addRef(message);
        return {message, zrkapi_Message_release};
    }
    Topic topicOf(zrkapi_Message* message) const {
        zrkapi_Topic* topic = nullptr;
        (void)zrkapi_ProviderSession_getTopic(d_session, message, &topic);
        return {topic, zrkapi_Topic_destroy};
    }

    void offer(const char* name, zrkapi_Identity* user = nullptr) {
        (void)zrkapi_ProviderSession_registerServiceAsync(d_session, name, user, newId(), nullptr);
    }

    // ---- Topics

    void createTopics(const std::function<void(zrkapi_TopicList*)>& fill) {
        zrkapi_TopicList* const list = zrkapi_TopicList_create(nullptr);
        fill(list);
        (void)zrkapi_ProviderSession_createTopicsAsync(d_session, list, ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES,
                                                       nullptr);
        zrkapi_TopicList_destroy(list);
    }
    void create(const std::vector<std::string>& topics) {
        createTopics([&](zrkapi_TopicList* list) {
            for (const std::string& topic : topics) zrkapi_TopicList_add(list, topic.c_str(), newId());
        });
    }
    void createBy(const std::string& service) { create({service + "/a", service + "/b"}); }
    void createWanted() {
        createTopics([&](zrkapi_TopicList* list) {
            for (const Message& message : d_wanted) zrkapi_TopicList_addFromMessage(list, message.get(), newId());
        });
        d_wanted.clear();
    }
    void endOldestTopic(bool isDeleted) {
        if (d_topics.empty()) return;
        zrkapi_Topic* topic = d_topics.front().get();
        (void)(isDeleted ? zrkapi_ProviderSession_deleteTopics(d_session, &topic, 1)
                         : zrkapi_ProviderSession_terminateSubscriptionsOnTopics(d_session, &topic, 1, "Ended"));
        d_topics.pop_front();
    }

    // ---- Data

    static void format(zrkapi_Event* event, const Fill& fill) {
        zrkapi_EventFormatter* const formatter = zrkapi_EventFormatter_create(event);
        fill(formatter);
        zrkapi_EventFormatter_destroy(formatter);
    }

    void publish(zrkapi_Topic* topic, const zrkapi_CorrelationId* recapId) {
        zrkapi_Event* event = nullptr;
        zrkapi_Service* const service = zrkapi_Topic_service(topic);
        if (zrkapi_Service_createPublishEvent(service, &event) != 0) return;
        format(event, [&](zrkapi_EventFormatter* formatter) {
            const char* const type = zrkapi_Service_name(service) == QUOTES ? "Quote" : "Price";
            recapId ? zrkapi_EventFormatter_appendRecapMessage(formatter, topic, recapId)
                    : zrkapi_EventFormatter_appendMessage(formatter, type, nullptr, topic);
            zrkapi_EventFormatter_setValueFloat64(formatter, "last", nullptr, 41.25);
        });
        (void)zrkapi_ProviderSession_publish(d_session, event);
        zrkapi_Event_release(event);
    }

    void answerNewestQuestion(bool isPartial) {
        if (d_questions.empty()) return;
        const Message question = d_questions.back();
        if (!isPartial) d_questions.pop_back();
        const std::string_view type = zrkapi_Message_typeString(question.get());
        const zrkapi_CorrelationId id = zrkapi_Message_correlationId(question.get(), 0);
        if (type == "TopicRecap") return publish(topicOf(question.get()).get(), &id);

        const bool isPermission = type == "PermissionRequest";
        zrkapi_Service* const service =
            isPermission ? findService(Resolvers::BONDS) : zrkapi_Message_service(question.get());
        zrkapi_Event* event = nullptr;
        if (zrkapi_Service_createResponseEvent(service, &id, &event) != 0) return;
        format(event, [&](zrkapi_EventFormatter* formatter) {
            if (isPermission) return permit(formatter, question.get());
            zrkapi_EventFormatter_appendResponse(
                formatter, zrkapi_Service_name(service) == QUOTES ? "History" : "Lookup", nullptr);
        });
        (void)zrkapi_ProviderSession_sendResponse(d_session, event, isPartial);
        zrkapi_Event_release(event);
    }

    // The first topic, and every other one.
    static void permit(zrkapi_EventFormatter* formatter, zrkapi_Message* request) {
        zrkapi_EventFormatter_appendResponse(formatter, "PermissionResponse", nullptr);
        zrkapi_EventFormatter_pushElement(formatter, "topicPermissions", nullptr);
        zrkapi_Element* topics = nullptr;
        zrkapi_Element_getElement(zrkapi_Message_elements(request), &topics, "topics", nullptr);
        const char* topic = nullptr;
        for (size_t i = 0; zrkapi_Element_getValueAsString(topics, &topic, i) == 0; ++i) {
            zrkapi_EventFormatter_appendElement(formatter);
            zrkapi_EventFormatter_setValueString(formatter, "topic", nullptr, topic);
            zrkapi_EventFormatter_setValueInt32(formatter, "result", nullptr, i % 2);
            zrkapi_EventFormatter_popElement(formatter);
        }
    }

    ProviderSessionImpl* const d_session = make<ProviderSessionImpl>(settings(), nullptr).detach();
    std::deque<Topic> d_topics;
    std::vector<Message> d_wanted;
    std::vector<Message> d_questions;  // for recaps, responses and permissions
};

}  // namespace
}  // namespace Tarnwell::hostile

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    return Tarnwell::hostile::Stage::play<Tarnwell::hostile::Provider>(data, size);
}
