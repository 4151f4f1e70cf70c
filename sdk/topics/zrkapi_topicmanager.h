// Resolves and creates the topics that a provider's application asks for, and takes them down again.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <unordered_map>

#include "apimsg_topicstring.h"
#include "zrkapi_topiccreationcall.h"

namespace Tarnwell {

// Any thread may call it, with no lock held. Nothing waits.
class TopicManager : public std::enable_shared_from_this<TopicManager> {
public:
    using CallSettings = TopicCreationCall::Settings;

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

private:
    using Call = TopicCreationCall;
    using Positions = std::vector<size_t>;  // in a call's list

    // How the topics of a service are resolved.
    struct Road {
        enum Kind { BY_THEMSELVES, BY_RESOLVE_REQUEST, BY_OBJECT_ID, LACKS_SERVICE_ID, LACKS_RESOLVER } kind;
        int serviceId = 0;
        Ref<ServiceImpl> resolver = nullptr;
    };

    // Topics of one call that wait for the same registration, or for the same request. Callbacks know a group only by
    // its number: what comes after its end finds none. Whoever may end one holds it until the mutex is free again, as
    // the last group keeps its call.
    struct Group {
        uint64_t number;
        uint64_t firstOfCall;  // the groups of a call have numbers in a row
        std::shared_ptr<Call> call;
        Positions positions;
        std::unordered_map<std::string_view, Positions> positionsByTopic = {};  // for a ResolveRequest
    };
    struct Registration {
        std::string serviceName;
        uint64_t groupNumber;
    };

    Road roadOf(const ServiceImpl& service) const;
    int findServices(Call* call) const;
    std::vector<Registration> startResolution(const std::shared_ptr<Call>& call) REQUIRES(d_mutex);
    void onServiceRegistered(uint64_t groupNumber, const DetailedResult& result, const Ref<ServiceImpl>& service);

    // False when the request can't be encoded.
    bool sendResolveRequest(Group& group, int serviceId) REQUIRES(d_mutex);
    bool sendObjectIdResolveRequest(Group& group, const ServiceImpl& resolver) REQUIRES(d_mutex);
    template <class Response, class Request>
    bool send(Group& group, int messageType, int serviceId, const Request& request) REQUIRES(d_mutex);

    template <class Response>
    void onResponse(uint64_t groupNumber, RequestResult::Type result, int encoding, const qenbb::Blob& payload);
    // Both return the outcome of the topics that the response doesn't name.
    static DetailedResult apply(const Group& group, const apimsg::ResolveResponse& response);
    static DetailedResult apply(const Group& group, const apimsg::ObjectIdResolveResponse& response);

    std::shared_ptr<Group> findGroup(uint64_t number) const REQUIRES(d_mutex);
    void completeRequest(const Group& group, const DetailedResult& result,
                         int failure = ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC) REQUIRES(d_mutex);
    void forgetCallIfFinished(const Group& group) REQUIRES(d_mutex);

    std::vector<Ref<TopicImpl>> releaseTopics(std::span<const Ref<TopicImpl>> topics) REQUIRES(d_mutex);
    void removeTopics(std::span<const Ref<TopicImpl>> topics, const char* reason) REQUIRES(d_mutex);

    const ProviderContext d_context;
    const std::shared_ptr<SubscriberManager> d_subscriberManager;
    qutl::ObjectCategory d_category;
    const TopicMessages d_messages{d_context, d_category};

    // Guards the calls too, and keeps creations and deletions apart. Comes before the subscriber manager's. The network
    // thread takes it: nothing waits under it.
    qormt::Mutex d_mutex;
    std::map<uint64_t, std::shared_ptr<Group>> d_groups GUARDED_BY(d_mutex);
    uint64_t d_nextGroupNumber GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell
