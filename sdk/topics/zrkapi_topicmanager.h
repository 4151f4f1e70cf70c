// Resolves and creates the topics that a provider's application asks for, and takes them down again.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "zrkapi_providercontext.h"
#include "zrkapi_subscribermanager.h"
#include "zrkapi_topiclistimpl.h"

namespace Tarnwell {

// Any thread may call it, with no lock held. Nothing waits.
class TopicManager : public std::enable_shared_from_this<TopicManager> {
public:
    struct CallSettings {
        bool registerServices = false;      // those that the session doesn't know
        bool createResolvedTopics = false;  // else they are only resolved
        bool reportCreation = false;        // the entries tell of the creation, not of the resolution
        Ref<UserHandleImpl> identity = nullptr;
    };

    TopicManager(const ProviderContext& context, std::shared_ptr<SubscriberManager> subscriberManager);

    // Locks the list and enters its ids in the session's registry, until each entry has its status and message.
    //
    // 0, and then the completion, if there is one, runs once and with no lock held, when all events are out: maybe
    // inside this call, at the latest when the session stops. Or a code and the last error, and nothing has changed.
    [[nodiscard]] int createTopics(const Ref<TopicListImpl>& list, const CallSettings& settings,
                                   std::function<void()> completion);

    // One more creation of a topic that a message names, without a word to anybody. Null when it has gone.
    Ref<TopicImpl> addCreation(int64_t topicId, TopicImpl::State* stateBefore);
    Ref<TopicImpl> findTopic(int64_t topicId) const;

    // Null topics, and those that aren't created, are skipped. The message for the subscribers may be null.
    void deleteTopics(std::span<const Ref<TopicImpl>> topics);
    void terminateSubscriptionsOnTopics(std::span<const Ref<TopicImpl>> topics, const char* message);

    void onServiceDeregistered(const Ref<ServiceImpl>& service);
};

}  // namespace Tarnwell
