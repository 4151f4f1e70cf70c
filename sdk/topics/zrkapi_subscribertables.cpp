#include "zrkapi_subscribertables.h"

namespace Tarnwell {
namespace {

template <class Table>
bool removeSubscriber(Table* table, int64_t topicId, const ConnectionContext& connection) {
    SubscriberTables::Connections& connections = table->at(topicId).connections;
    connections.erase(connection);
    return connections.empty() && table->erase(topicId);
}

}  // namespace

bool SubscriberTables::add(const ConnectionContext& connection, const Ref<TopicImpl>& topic) {
    d_topics[connection].emplace(topic->id, topic);
    Subscribers& subscribers =
        topic->isControlTopic() ? getService(topic->service).controlTopics[topic->id] : d_subscribers[topic->id];
    const bool isFirst = subscribers.connections.empty();
    subscribers.topic = topic;
    subscribers.connections.insert(connection);
    return isFirst;
}

bool SubscriberTables::remove(const ConnectionContext& connection, const TopicImpl& topic) {
    Topics& topics = d_topics.at(connection);
    const auto subscription = topics.extract(topic.id);  // keeps the topic
    if (topics.empty()) d_topics.erase(connection);
    if (!topic.isControlTopic()) return removeSubscriber(&d_subscribers, topic.id, connection);
    return removeSubscriber(&getService(topic.service).controlTopics, topic.id, connection);
}

Ref<TopicImpl> SubscriberTables::findSubscription(const ConnectionContext& connection, int64_t topicId) const {
    const Topics* const topics = findTopics(connection);
    if (!topics) return nullptr;
    const auto found = topics->find(topicId);
    return found == topics->end() ? nullptr : found->second;
}

const SubscriberTables::Topics* SubscriberTables::findTopics(const ConnectionContext& connection) const {
    const auto found = d_topics.find(connection);
    return found == d_topics.end() ? nullptr : &found->second;
}

const SubscriberTables::Connections* SubscriberTables::findSubscribers(const TopicImpl& topic) const {
    const auto found = d_subscribers.find(topic.id);
    return found == d_subscribers.end() ? nullptr : &found->second.connections;
}

SubscriberTables::ServiceContext* SubscriberTables::findService(const ServiceImpl* service) {
    const auto found = d_services.find(service);
    return found == d_services.end() ? nullptr : &found->second.context;
}

SubscriberTables::ServiceContext& SubscriberTables::getService(const Ref<ServiceImpl>& service) {
    Service& entry = d_services[service.get()];
    entry.service = service;
    return entry.context;
}

}  // namespace Tarnwell
