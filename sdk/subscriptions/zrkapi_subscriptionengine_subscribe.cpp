// The application's calls: from a list to the first requests, the queue of resubscriptions, and cancelling.
#include <algorithm>

#include "zrkapi_errorutil.h"
#include "zrkapi_subscriptionengine.h"
#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {
namespace {

using enum OperationType;

struct PrintedList {
    void appendTo(std::string* text) const {
        text->append("[ SubscriptionList=[");
        for (const SubscriptionListImpl::Entry& entry : list.entries) {
            text->append(" [ subscription=").append(entry.subscription.empty() ? "NULL" : entry.subscription);
            text->append(" correlationId=").append(CorrelationIdUtil::print(entry.id)).append(" ]");
        }
        text->append(" ] ]");
    }

    const SubscriptionListImpl& list;
};

struct PrintedIds {
    void appendTo(std::string* text) const {
        for (const OwnedCorrelationId& id : ids) text->append(CorrelationIdUtil::print(id));
    }

    std::span<const OwnedCorrelationId> ids;
};

// Finds the open services of a list's topics, of which neighbours mostly have the same one.
class ServiceFinder {
public:
    explicit ServiceFinder(const ServiceManager& manager) : d_manager(manager) {}

    bool find(SubscriptionRequestInfo* request) {
        if (!request->service) {
            const std::string_view name = request->serviceName();
            if (name != d_name) d_service = d_manager.findService(d_name = name);
            request->service = d_service;
        }
        return bool(request->service);
    }

private:
    const ServiceManager& d_manager;
    std::string d_name;
    Ref<ServiceImpl> d_service;
};

using SubscriptionsByServiceName = std::map<std::string, std::vector<SubscriptionPtr>>;

}  // namespace

int SubscriptionEngine::checkEntry(SharedText* topic, const SubscriptionListImpl::Entry& entry,
                                   bool isResubscription) const {
    if (!SubscriptionStringUtil::isValidSubscriptionString(entry.subscription)) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid subscription string '%s' specified.",
                    entry.subscription.c_str());
    }
    if (d_subscriptions.contains(entry.id) != isResubscription) {
        const std::string id = CorrelationIdUtil::print(entry.id);
        if (!isResubscription) {
            return fail(ZRKAPI_ERROR_DUPLICATE_CORRELATIONID, "Duplicate correlation id: %s", id.c_str());
        }
        ZRK_LOG_TO(d_category, WARN) << "Correlation not found: " << id;
        return fail(ZRKAPI_ERROR_CORRELATION_NOT_FOUND, "Correlation not found: %s", id.c_str());
    }

    *topic = std::make_shared<const std::string>(SubscriptionStringUtil::normalizeTopic(
        entry.subscription, d_settings.defaultSubscriptionService, d_settings.defaultTopicPrefix));
    const std::string_view text = **topic;
    if (text.substr(SubscriptionStringUtil::serviceName(text).size()).starts_with("/ZRK:")) {
        ZRK_LOG_TO(d_category, WARN) << "Quenlark Reserved subscription string: " << text;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Quenlark Reserved subscription string: %s", (*topic)->c_str());
    }
    return 0;
}

void SubscriptionEngine::openService(const std::string& name, const char* stepName, OpenedStep step) {
    const auto completion = [enter = d_enter, name, stepName, step = std::move(step)](const DetailedResult& result,
                                                                                      const Ref<ServiceImpl>&) {
        enter(stepName, [&](SubscriptionEngine& engine) {
            if (result.code != 0) return step(engine, nullptr, {result, name});
            step(engine, engine.d_settings.serviceManager->findService(name), "Failed to get schema for: " + name);
        });
    };
    d_outbox.openings.push_back([manager = d_settings.serviceManager, name, completion] {
        manager->openService(name, CorrelationIdUtil::generate(), completion, ServiceManager::ANY);
    });
}

// ---- Subscribing

int SubscriptionEngine::subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                  const std::string& requestLabel, const std::optional<ConnectionContext>& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "Subscribe " << PrintedList{list};
    return subscribeImpl(list, identity, requestLabel, connection, nullptr);
}

int SubscriptionEngine::subscribeImpl(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                      const std::string& requestLabel,
                                      const std::optional<ConnectionContext>& connection,
                                      const std::shared_ptr<SnapshotContext>& snapshotContext) {
    const auto label = std::make_shared<const std::string>(requestLabel);
    Subscriptions subscriptions;
    subscriptions.reserve(list.entries.size());
    for (const SubscriptionListImpl::Entry& entry : list.entries) {
        SharedText topic;
        if (const int rc = checkEntry(&topic, entry, false)) {
            ZRK_LOG_TO(d_category, WARN) << "Failed to process subscriptions";
            return rc;
        }
        SubscriptionInfo& subscription = *subscriptions.emplace_back(std::make_shared<SubscriptionInfo>());
        subscription.correlationId = entry.id;
        subscription.identity = identity;
        subscription.snapshotContext = snapshotContext;
        subscription.requestInfo = {std::move(topic), entry.isResolved, label};
        subscription.terminateOnFailover = entry.terminatesOnFailover;
    }

    for (size_t numEntered = 0; numEntered < subscriptions.size(); ++numEntered) {
        if (d_subscriptions.insert(subscriptions[numEntered]).second) continue;
        while (numEntered > 0) d_subscriptions.erase(subscriptions[--numEntered]);
        ZRK_LOG_TO(d_category, WARN) << "Failed to register correlations";
        return fail(6, "Failed to register correlations");
    }

    ServiceFinder services(*d_settings.serviceManager);
    SubscriptionsByServiceName withoutService;
    std::erase_if(subscriptions, [&](const SubscriptionPtr& subscription) {
        if (services.find(&subscription->requestInfo)) return false;
        withoutService[std::string(subscription->requestInfo.serviceName())].push_back(subscription);
        return true;
    });
    for (auto& [name, group] : withoutService) {
        openService(
            name, "openToSubscribeCb",
            [group = std::make_shared<Subscriptions>(std::move(group)), connection](
                SubscriptionEngine& engine, const Ref<ServiceImpl>& service, const SubscriptionFailure& failure) {
                for (const SubscriptionPtr& subscription : *group) {
                    subscription->requestInfo.service = service;
                    if (!service) engine.endSubscription(subscription, failure);
                }
                engine.subscribeOnOpenServices(*group, connection);
            });
    }
    subscribeOnOpenServices(subscriptions, connection);
    return 0;
}

void SubscriptionEngine::subscribeOnOpenServices(const Subscriptions& subscriptions,
                                                 const std::optional<ConnectionContext>& connection) {
    const bool hasEndpoints = hasSubscriptionManagementEndpoints();
    const auto router = connection ? d_settings.pointOfPresenceIdMap->findId(*connection) : std::nullopt;
    const auto offered = router ? std::make_shared<const RouterIds>(std::vector{*router}) : nullptr;
    Requests routed, legacy;
    (hasEndpoints ? routed : legacy).reserve(subscriptions.size());
    for (const SubscriptionPtr& subscription : subscriptions) {
        if (subscription->hasEnded()) continue;
        // The endpoints may have gone while a template's service was opened. It waits for them: only they serve it.
        if ((hasEndpoints && !subscription->requestInfo.isResolved) || subscription->snapshotContext) {
            if (connection && !router) {
                endSubscription(subscription, "No connection to send subscription request");
                continue;
            }
            Request& request = routed.emplace_back(Bundler::RESOLVE_AND_ROUTE, SUBSCRIBE, subscription);
            request.connection = connection;
            request.isBound = connection.has_value();
            request.offered = offered;
        } else {
            legacy.emplace_back(Bundler::SUBSCRIPTION, SUBSCRIBE, subscription);
        }
    }
    d_requests.sendRoutable(std::move(routed));
    sendLegacySubscriptionRequests(std::move(legacy));
}

// ---- Resubscribing

int SubscriptionEngine::resubscribe(const SubscriptionListImpl& list, const std::string& requestLabel,
                                    std::optional<int> resubscriptionId) {
    if (list.entries.empty()) {
        ZRK_LOG_TO(d_category, WARN) << "No subscriptions specified ";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "No subscriptions specified");
    }
    ZRK_LOG_TO(d_category, DEBUG) << "Resubscribe " << PrintedList{list}
                                  << (resubscriptionId ? " resubId=" : " No resubId")
                                  << unsigned(resubscriptionId.value_or(0));

    std::vector<SharedText> topics;
    for (const SubscriptionListImpl::Entry& entry : list.entries) {
        if (const int rc = checkEntry(&topics.emplace_back(), entry, true)) {
            ZRK_LOG_TO(d_category, WARN) << "Failed to process subscriptions";
            return rc;
        }
    }

    const auto label = std::make_shared<const std::string>(requestLabel);
    Subscriptions subscriptions;
    for (const SubscriptionListImpl::Entry& entry : list.entries) {
        const SubscriptionPtr& subscription = *d_subscriptions.find(entry.id);
        subscription->pendingResubscriptions.push_back(
            {std::move(topics[subscriptions.size()]), entry.isResolved, label, resubscriptionId});
        subscriptions.push_back(subscription);
    }
    sendQueuedResubscriptions(subscriptions, "openToResubscribeCb");
    return 0;
}

void SubscriptionEngine::review(const SubscriptionPtr& subscription) {
    if (!subscription->pendingResubscriptions.empty()) d_toReview.push_back(subscription);
}

void SubscriptionEngine::sendQueuedResubscriptions(const Subscriptions& subscriptions, const char* stepName) {
    const bool hasEndpoints = hasSubscriptionManagementEndpoints();
    ServiceFinder services(*d_settings.serviceManager);
    SubscriptionsByServiceName withoutService;
    Requests routed, legacy;
    for (const SubscriptionPtr& subscription : subscriptions) {
        if (subscription->state != SubscriptionInfo::SUBSCRIBED || subscription->isResubscribing ||
            subscription->pendingResubscriptions.empty()) {
            continue;
        }
        SubscriptionRequestInfo& oldest = subscription->pendingResubscriptions.front();
        if (!services.find(&oldest)) {
            withoutService[std::string(oldest.serviceName())].push_back(subscription);
        } else if (hasEndpoints && !subscription->requestInfo.isResolved) {
            routed.emplace_back(Bundler::RESOLVE_AND_ROUTE, RESUBSCRIBE, subscription);
        } else if (subscription->dataSets.empty()) {
            failResubscription(subscription, "Empty route");  // there is no handle to name
            continue;
        } else if (const DataSetPtr& first = subscription->dataSets.front(); first->stream && !first->update) {
            legacy.emplace_back(Bundler::RESUBSCRIPTION, RESUBSCRIBE, subscription).dataSet = first;
        } else {
            continue;  // until it has a handle that will last
        }
        subscription->isResubscribing = true;
    }
    d_requests.sendRoutable(std::move(routed));
    d_requests.sendResubscriptions(std::move(legacy));

    for (auto& [name, group] : withoutService) {
        openService(
            name, stepName,
            [group = std::make_shared<Subscriptions>(std::move(group))](
                SubscriptionEngine& engine, const Ref<ServiceImpl>& service, const SubscriptionFailure& failure) {
                for (const SubscriptionPtr& subscription : *group) {
                    if (subscription->hasEnded()) continue;
                    subscription->pendingResubscriptions.front().service = service;
                    subscription->isResubscribing = false;
                    service ? engine.review(subscription) : engine.failResubscription(subscription, failure);
                }
            });
    }
}

void SubscriptionEngine::failResubscription(const SubscriptionPtr& subscription, const SubscriptionFailure& failure) {
    d_reporter.resubscriptionFailed(*subscription, subscription->pendingResubscriptions.front(), failure);
    subscription->pendingResubscriptions.pop_front();
    subscription->isResubscribing = false;
    review(subscription);
}

void SubscriptionEngine::acceptResubscription(SubscriptionInfo* subscription) {
    subscription->requestInfo = std::move(subscription->pendingResubscriptions.front());
    subscription->pendingResubscriptions.pop_front();
    subscription->isResubscribing = false;
}

// ---- Cancelling

void SubscriptionEngine::cancel(std::span<const OwnedCorrelationId> ids) {
    ZRK_LOG_TO(d_category, DEBUG) << "Unsubscribe [ " << PrintedIds{ids} << " ]";
    for (const OwnedCorrelationId& id : ids) {
        const auto found = d_subscriptions.find(id);
        if (found != d_subscriptions.end() && (*found)->correlationId.isCopyOf(id)) {
            cancelSubscription(*found);
        }
    }
}

void SubscriptionEngine::cancelByIdentity(const UserHandleImpl& identity) {
    ZRK_LOG_TO(d_category, TRACE) << "cancelSubscriptionsByIdentity";
    Subscriptions own;
    std::ranges::copy_if(d_subscriptions, std::back_inserter(own), [&](const SubscriptionPtr& subscription) {
        return subscription->identity.get() == &identity;
    });
    for (const SubscriptionPtr& subscription : own) cancelSubscription(subscription);
}

}  // namespace Tarnwell
