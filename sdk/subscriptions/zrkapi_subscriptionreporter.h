// Tells the application what happens to its subscriptions and templates. The messages of one step are collected, and go
// out as one status event and one administrative event. The delivery table changes when that status event is
// delivered: so ticks begin and end exactly with the messages that say so. It has no lock.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <span>

#include "qutl_log.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_subscriptioninfo.h"

namespace Tarnwell {

// Why a subscription, a resubscription or a template fails or ends.
struct SubscriptionFailure {
    SubscriptionFailure(const char* description) : SubscriptionFailure(std::string(description)) {}
    SubscriptionFailure(std::string description, const char* category = "UNCLASSIFIED", int code = -1);
    SubscriptionFailure(const apimsg::Error& error) : error(error) {}
    SubscriptionFailure(const apimsg::ResultCode& result);  // which must outlive it
    SubscriptionFailure(const DetailedResult& openResult, const std::string& serviceName);

    ErrorReason reason() const;

    apimsg::Error error;
    const apimsg::ResultCode* resultCode = nullptr;  // subscriptions are told all of it
    bool isForSecureLog = true;
};

class SubscriptionReporter {
public:
    using Job = std::function<void()>;

    // Secure logs are files: writing them is left to jobs that the owner runs without its lock.
    SubscriptionReporter(const SessionContext& context, std::shared_ptr<TickDeliveryContext> delivery,
                         const qutl::CategoryHolder& category, std::list<Job>* jobs);

    // "SubscriptionStarted", with the exceptions of one of the two lists. Templates are told nothing.
    struct Start {
        OperationType operation;
        ConnectionContext receivedFrom;
        std::span<const DataSetPtr> dataSets;
        const std::vector<apimsg::SubscriptionException>* exceptions = nullptr;
        const std::vector<apimsg::ResolutionNote>* notes = nullptr;
        bool isOnlyForSecureLog = false;
    };
    void started(const SubscriptionInfo& subscription, const Start& start);

    // Of the data sets, those are named of which the application knows otherwise.
    void streamsActivated(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                          OperationType operation);
    void streamsDeactivated(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                            OperationType operation);

    void ended(const SubscriptionInfo& subscription, const SubscriptionFailure& failure);  // by the state that it had
    void resubscriptionFailed(const SubscriptionInfo& subscription, const SubscriptionRequestInfo& resubscription,
                              const SubscriptionFailure& failure);

    void templateAvailable(const SubscriptionInfo& subscription, const ConnectionContext& connection);
    void templatePending(const SubscriptionInfo& subscription);

    // These two are events of their own, and published at once.
    void requestsFailed(std::span<const OwnedCorrelationId> ids, const SubscriptionFailure& failure);
    void templateTerminated(const SubscriptionInfo& subscription, const SubscriptionFailure& failure);

    // For a data set that has its stream.
    void startDelivery(const DataSetInfo& dataSet) { changeDelivery(dataSet, true); }
    void endDelivery(const DataSetInfo& dataSet) { changeDelivery(dataSet, false); }

    void publish();

    // Only for the secure logs of services that have one.
    void noteCancelled(const SubscriptionInfo& subscription);

private:
    struct DeliveryChange {
        SubscriptionRegistryStreamId stream;
        TickDeliveryInfo record;
        bool isAdded;
    };

    void changeDelivery(const DataSetInfo& dataSet, bool isAdded);
    void reportStreams(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                       OperationType operation, bool isActive);
    void reportFailure(AdminMessageType type, const SubscriptionInfo& subscription,
                       const SubscriptionRequestInfo& request, std::optional<int> resubscriptionId,
                       const SubscriptionFailure& failure);
    Ref<MessageImpl> createTemplateMessage(AdminMessageType type, const char* name,
                                           const SubscriptionInfo& subscription) const;

    const SharedText& addressOf(const ConnectionContext& connection);

    void addStatus(const Ref<MessageImpl>& message);
    void addAdmin(const Ref<MessageImpl>& message);
    void publishAdmin();
    void logSecurely(const Ref<ServiceImpl>& service, const Ref<MessageImpl>& message);
    void logSecurely(const Ref<ServiceImpl>& service, std::string text);

    const std::shared_ptr<const AdminServiceHolder> d_holder;
    const std::shared_ptr<const PlatformProxy> d_proxy;
    const EventPublisher d_publisher;
    const std::shared_ptr<TickDeliveryContext> d_delivery;
    const qutl::CategoryHolder& d_category;
    std::list<Job>& d_jobs;

    Ref<SimpleEventList> d_statusEvent, d_adminEvent;                // null without a message
    std::shared_ptr<std::vector<DeliveryChange>> d_deliveryChanges;  // null without one
    std::map<ConnectionContext, SharedText> d_addresses;             // for the messages of one step
};

}  // namespace Tarnwell
