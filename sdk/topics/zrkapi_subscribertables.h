// Which connection subscribes to which of a provider's topics, and which topics each service has. Plain data: whoever
// owns it guards it. It holds the topics themselves, also those that have left the registry.
#pragma once

#include <map>
#include <set>
#include <unordered_map>

#include "zrkapi_connectioncontext.h"
#include "zrkapi_topicimpl.h"

namespace Tarnwell {

class SubscriberTables {
public:
    using Connections = std::set<ConnectionContext>;
    using Topics = std::map<int64_t, Ref<TopicImpl>>;  // by their ids: the newest first

    struct Subscribers {
        Ref<TopicImpl> topic;
        Connections connections;  // never none
    };

    // What is announced of a service, and to whom. Each spelling of its control topic is a topic, and a stream.
    struct ServiceContext {
        Topics availableTopics;
        std::map<int64_t, Subscribers> controlTopics;
    };

    // Both return whether that was the topic's first subscriber, or its last.
    bool add(const ConnectionContext& connection, const Ref<TopicImpl>& topic);
    bool remove(const ConnectionContext& connection, const TopicImpl& topic);  // which it has

    // Null for none.
    Ref<TopicImpl> findSubscription(const ConnectionContext& connection, int64_t topicId) const;
    const Topics* findTopics(const ConnectionContext& connection) const;
    const Connections* findSubscribers(const TopicImpl& topic) const;  // not of control topics
    ServiceContext* findService(const ServiceImpl* service);

    ServiceContext& getService(const Ref<ServiceImpl>& service);
    void removeService(const ServiceImpl* service) { d_services.erase(service); }

    size_t numSubscribedTopics() const { return d_subscribers.size(); }  // without control topics
    size_t numSubscribedConnections() const { return d_topics.size(); }

private:
    struct Service {
        Ref<ServiceImpl> service;  // keeps the key from standing for another
        ServiceContext context;
    };

    std::unordered_map<int64_t, Subscribers> d_subscribers;
    std::map<ConnectionContext, Topics> d_topics;
    std::map<const ServiceImpl*, Service> d_services;
};

}  // namespace Tarnwell
