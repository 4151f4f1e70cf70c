// A session that publishes. An inner session has its connections, its state and its events, and announces itself as a
// publisher; around that stand the managers of topics, subscribers and requests, and the contributor. It has no lock of
// its own, and any thread may call it.
//
// Functions that return a code set the last error, unless they say otherwise. A stop ends every call that waits.
#pragma once

#include "zrkapi_contributor.h"
#include "zrkapi_inboundmessages.h"
#include "zrkapi_sessionimpl.h"
#include "zrkapi_topicmanager.h"

namespace Tarnwell {

class ProviderSessionImpl : public zrkapi_ProviderSession {
public:
    using EventHandler = std::function<void(Ref<EventImpl>, ProviderSessionImpl*)>;

    // Of the settings it takes the options, the network, the dispatcher and the id.
    ProviderSessionImpl(SessionImpl::Settings settings, EventHandler handler);
    ~ProviderSessionImpl() override { stop(false); }

    // As those of the inner session. A synchronous stop first sends the contributions that have been accepted.
    [[nodiscard]] int start(bool isAsync);
    void stop(bool isAsync);
    SessionImpl& inner() const { return *d_innerSession; }

    // ---- Services

    // The first waits, and returns the code of the outcome without a last error.
    [[nodiscard]] int registerService(const std::string& name, const Ref<UserHandleImpl>& identity,
                                      const ServiceRegistrationOptionsImpl& options);
    [[nodiscard]] int registerServiceAsync(const std::string& name, const Ref<UserHandleImpl>& identity,
                                           const OwnedCorrelationId& id, const ServiceRegistrationOptionsImpl& options);
    int deregisterService(const std::string& name);  // 0, or 1 without a last error

    [[nodiscard]] int activateSubServiceCodeRange(const std::string& name, int begin, int end, int priority);
    [[nodiscard]] int deactivateSubServiceCodeRange(const std::string& name, int begin, int end);

    // ---- Topics

    enum Purpose { RESOLVE, CREATE };
    // Without isAsync it returns when every entry has its result, and the events of that are in their queue.
    [[nodiscard]] int createTopics(const Ref<TopicListImpl>& list, Purpose purpose, bool registerServices,
                                   Ref<UserHandleImpl> identity, bool isAsync);

    // The topic that a message speaks of. The second gives null for one that isn't created.
    [[nodiscard]] int createTopic(const MessageImpl& message, Ref<TopicImpl>* topic);
    [[nodiscard]] int getTopic(const MessageImpl& message, Ref<TopicImpl>* topic) const;

    TopicManager& topics() const { return *d_topicManager; }

    // ---- Data. Both wait while too much output is waiting.

    [[nodiscard]] int publish(const EventImpl& event);
    [[nodiscard]] int sendResponse(const EventImpl& event, bool isPartial);

    // Whether what was waiting to be sent has been, within that time; and nothing was lost since the last flush.
    bool flushPublishedEvents(unsigned timeoutMs);

private:
    SessionImpl::Settings makeInnerSettings(SessionImpl::Settings settings, EventHandler handler);
    std::string makeLoginBlock(bool isKeepAliveEnabled) const;
    PlatformTransport::Arrival departureOfContributions() const;
    void publishCreation(const TopicImpl& topic, bool isActive) const;

    // What the inner session tells: nothing before it is started, or after a synchronous stop.
    void processConnectionDown(const ConnectionContext& connection);
    void processServiceDeregistered(const Ref<ServiceImpl>& service);
    ServiceRegistrar::Deregistered onDeregistered();

    struct Category : qutl::ObjectCategory {
        explicit Category(int sessionId);
    };

    const Category d_category;
    const bool d_createsResolvedTopics;
    const Ref<SessionImpl> d_innerSession;
    const ProviderContext d_context;
    const std::shared_ptr<SubscriberManager> d_subscriberManager;
    const std::shared_ptr<TopicManager> d_topicManager;
    const std::shared_ptr<ResponseManager> d_responseManager;
    const InboundMessages d_inboundMessages;
    Contributor d_contributor;
    std::atomic<int> d_numLossesTold{0};  // by flushes
};

}  // namespace Tarnwell
