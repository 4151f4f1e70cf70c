#include "zrkapi_sessionoperations.h"

#include <mutex>

#include "qormt_afterunlocking.h"
#include "qormt_latch.h"
#include "zrkapi_authorizationmanager.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestmanager.h"
#include "zrkapi_servicemanagerimpl.h"
#include "zrkapi_subscriptionmanager.h"

namespace Tarnwell {

// ---- Correlation ids

int SessionOperations::enter(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller) const {
    const int rc = registry().enter(id, std::move(canceller));
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_category, WARN)
        << (LogMessage() << "Duplicate correlation id").addAttribute(LabelUtil::correlationIdLabel(id));
    return rc;
}

template <class Call>
int SessionOperations::enterAndBegin(std::span<const OwnedCorrelationId> ids, const Call& call,
                                     const Canceller& takeBack) {
    struct Registration {
        ~Registration() {
            for (const OwnedCorrelationId& id : ids) registry.release(id);
        }
        CorrelationRegistry& registry;
        std::span<const OwnedCorrelationId> ids;
    } unwanted{registry(), ids};
    try {
        const int rc = call();
        if (rc == 0) unwanted.ids = {};
        return rc;
    } catch (...) {
        if (takeBack) takeBack(ids);
        throw;
    }
}

int SessionOperations::begin(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller,
                             const std::function<int()>& operation) {
    const std::lock_guard guard(d_mutex);
    return enterAndBegin({&id, 1}, [&] {
        const int rc = enter(id, std::move(canceller));
        return rc == 0 ? operation() : rc;
    });
}

int SessionOperations::cancel(std::span<const zrkapi_CorrelationId> ids) {
    ZRK_LOG_TO(d_category, DEBUG) << "Cancel " << ids.size() << " correlation IDs";
    if (const int rc = d_checkStarted()) return rc;

    std::vector<OwnedCorrelationId> taken;  // outlive the guard
    taken.reserve(ids.size());              // so that nothing fails between the registry and the owner
    const std::lock_guard guard(d_mutex);
    std::shared_ptr<const Canceller> owner;  // of a run of ids, which it gets in one call
    size_t runStart = 0;
    const auto endRun = [&] {
        if (!owner) return;
        const auto run = std::span(taken).subspan(std::exchange(runStart, taken.size()));
        try {
            (*owner)(run);
        } catch (...) {
            for (const OwnedCorrelationId& id : run) (void)registry().add(id, owner);  // for the next cancel
            throw;
        }
    };
    for (const zrkapi_CorrelationId id : ids) {
        std::optional<CorrelationRegistry::Entry> entry = registry().take(id);
        if (!entry) continue;
        if (entry->canceller != owner) endRun();
        owner = entry->canceller;
        taken.push_back(std::move(entry->id));
    }
    endRun();
    return 0;
}

// ---- Services and requests

int SessionOperations::openService(const std::string& name) {
    if (const int rc = d_checkStarted()) return rc;
    struct Outcome {
        qormt::Latch isKnown{1};
        DetailedResult result;
    };
    const auto outcome = std::make_shared<Outcome>();
    d_parts.serviceManager()->openService(name, CorrelationIdUtil::generate(),
                                          [outcome](const DetailedResult& result, const Ref<ServiceImpl>&) {
                                              outcome->result = result;
                                              outcome->isKnown.arrive();
                                          });
    outcome->isKnown.wait();
    return codeOf(outcome->result);
}

int SessionOperations::openServiceAsync(const std::string& name, const OwnedCorrelationId& id) {
    if (const int rc = d_checkStarted()) return rc;
    ServiceManagerImpl& services = *d_parts.serviceManager();
    return begin(id, services.canceller(), [&] { return services.openService(name, id, nullptr), 0; });
}

int SessionOperations::encodeRequest(RequestParts* parts, const RequestImpl& request, std::string_view label) const {
    std::optional<uint64_t> route;
    if (const CorrelationKey subscription = request.preferredRoute;
        subscription.valueType != ZRKAPI_CORRELATION_UNSET) {
        route = d_parts.subscriptionManager().streamHandleOf(subscription);
    }
    return d_parts.requestManager().encode(parts, request, label, route);
}

int SessionOperations::sendRequest(const RequestImpl& request, const OwnedCorrelationId& id,
                                   Ref<UserHandleImpl> identity, Ref<EventQueueImpl> queue, std::string_view label) {
    if (const int rc = d_checkStarted()) return rc;
    RequestManager& requests = d_parts.requestManager();
    RequestParts parts;
    const int refusal = encodeRequest(&parts, request, label);
    const qormt::AfterUnlocking afterUnlocking;
    const std::lock_guard guard(d_mutex);
    return enterAndBegin(
        {&id, 1},
        [&] {
            if (const int rc = registry().enter(id, requests.canceller())) return rc;  // is told first
            return refusal != 0 ? refusal : requests.send(parts, request, id, std::move(identity), std::move(queue));
        },
        *requests.canceller());
}

// ---- Tokens and identities

int SessionOperations::refuseDuplicateOfAuthorization() const {
    constexpr const char* text = "Duplicate correlation id specified for request";
    ZRK_LOG_TO(d_category, WARN) << text;
    return fail(ZRKAPI_ERROR_DUPLICATE_CORRELATIONID, "%s", text);
}

int SessionOperations::generateToken(const OwnedCorrelationId& id, const std::optional<ManualUser>& manualUser,
                                     Ref<EventQueueImpl> queue) {
    if (const int rc = d_checkStarted()) return rc;
    const std::optional<std::string> hint =
        d_parts.context().platformProxy->getConnectionProperty(PlatformProxy::LOCAL_IPADDRESS, PRIMARY_CONNECTION);
    if (hint) {
        ZRK_LOG_TO(d_category, DEBUG) << "IP address hint for token generation: '" << *hint << "'";
    } else {
        ZRK_LOG_TO(d_category, INFO) << "No IP address hint for token generation";
    }
    TokenGenerator& tokens = d_parts.tokenGenerator();
    TokenGenerator::Request request;
    const int refusal =
        tokens.createRequest(&request, d_parts.options().authenticationOptions, hint.value_or(""), manualUser);
    const std::lock_guard guard(d_mutex);
    return enterAndBegin(
        {&id, 1},
        [&] {
            if (!registry().add(id, tokens.canceller())) return refuseDuplicateOfAuthorization();  // is told first
            return refusal != 0 ? refusal : tokens.generateToken(request, id, std::move(queue));
        },
        *tokens.canceller());
}

int SessionOperations::sendAuthorizationRequest(const RequestImpl& request, const Ref<UserHandleImpl>& identity,
                                                const OwnedCorrelationId& id, Ref<EventQueueImpl> queue) {
    if (const int rc = d_checkStarted()) return rc;
    AuthorizationManager& authorizations = d_parts.authorizationManager();
    const std::shared_ptr<const Canceller> canceller = authorizations.canceller();
    const std::lock_guard guard(d_mutex);
    return enterAndBegin(
        {&id, 1},
        [&] {
            if (!registry().add(id, canceller)) return refuseDuplicateOfAuthorization();
            return authorizations.sendAuthorizationRequest(request, identity, id, std::move(queue));
        },
        *canceller);
}

// ---- Subscriptions

int SessionOperations::subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                 const std::string& label) {
    ZRK_LOG_TO(d_category, DEBUG) << "Subscribe for " << list.entries.size() << " subscriptions.";
    ZRK_LOG_TO(d_category, DEBUG)
        << (identity ? "Identity is provided for these subscriptions."
                     : "Identity is not provided for these subscriptions. Using server mode (no identity).");
    if (const int rc = d_checkStarted()) return rc;
    if (list.entries.empty()) {
        ZRK_LOG_TO(d_category, WARN) << "No subscriptions specified ";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "No subscriptions specified");
    }

    SubscriptionListImpl used;  // the list itself may be subscribed to again and again
    used.append(list);
    std::vector<OwnedCorrelationId> ids;
    for (const auto& entry : used.entries) ids.push_back(entry.id);

    SubscriptionManager& subscriptions = d_parts.subscriptionManager();
    const std::lock_guard guard(d_mutex);
    return enterAndBegin(ids, [&] {
        for (const OwnedCorrelationId& id : ids) {
            if (const int rc = enter(id, subscriptions.canceller())) return rc;
        }
        return subscriptions.subscribe(used, identity, label);
    });
}

int SessionOperations::resubscribe(const SubscriptionListImpl& list, const std::string& label,
                                   std::optional<int> resubscriptionId) {
    if (const int rc = d_checkStarted()) return rc;
    return d_parts.subscriptionManager().resubscribe(list, label, resubscriptionId);
}

int SessionOperations::unsubscribe(const SubscriptionListImpl& list) {
    if (const int rc = d_checkStarted()) return rc;
    std::vector<zrkapi_CorrelationId> ids;
    for (const auto& entry : list.entries) ids.push_back(entry.id);
    return ids.empty() ? 0 : cancel(ids);
}

int SessionOperations::setStatusCorrelationId(const ServiceImpl& service, const Ref<UserHandleImpl>& identity,
                                              const zrkapi_CorrelationId& id) {
    SubscriptionListImpl list;  // one that stays empty is refused
    (void)list.add((service.name.string() + "/__SERVICE_STATUS__").c_str(), id);
    return subscribe(list, identity, "");
}

std::vector<SubscriptionSummary> SessionOperations::subscriptions() const {
    return d_parts.subscriptionManager().subscriptions();
}

// ---- Snapshots

bool SessionOperations::requestTemplatesSupported() const {
    const auto exists = [this](AdminMessageType type) {
        return d_parts.context().adminServiceHolder->createAdminMessage(type, {});
    };
    return exists(AdminMessageType::REQUEST_TEMPLATE_AVAILABLE) && exists(AdminMessageType::REQUEST_TEMPLATE_PENDING) &&
           exists(AdminMessageType::REQUEST_TEMPLATE_TERMINATED);
}

int SessionOperations::createSnapshotRequestTemplate(Ref<RequestTemplateImpl>* result, const std::string& subscription,
                                                     const OwnedCorrelationId& statusId,
                                                     const Ref<UserHandleImpl>& identity) {
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Create snapshot request template for subscription string: '"
                                                   << subscription << "' with status correlation id: ")
                                         .addAttribute(LabelUtil::correlationIdLabel(statusId));
    ZRK_LOG_TO(d_category, DEBUG)
        << (identity ? "Identity is provided for this snapshot."
                     : "Identity is not provided for this snapshot. Using server mode (no identity).");
    if (subscription.empty()) {
        ZRK_LOG_TO(d_category, WARN) << "No subscription string provided to the createSnapshotRequestTemplate call.";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "No subscription string specified");
    }
    if (const int rc = d_checkStarted()) {
        ZRK_LOG_TO(d_category, WARN) << "Attempt to create snapshot request template while session is not established.";
        return rc;
    }
    if (!requestTemplatesSupported()) {
        ZRK_LOG_TO(d_category, ERROR)
            << "Admin schema does not contain messages required  for snapshot request templates.";
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Wrong admin schema");
    }
    SubscriptionManager& subscriptions = d_parts.subscriptionManager();
    return begin(statusId, subscriptions.canceller(), [&] {
        const int rc = subscriptions.subscribeSnapshot(result, subscription, statusId, identity);
        if (rc != 0) {
            ZRK_LOG_TO(d_category, DEBUG) << "SubscriptionManager::startSnapshotSubscription has returned an error "
                                             "during creation of a snapshot request template.";
        }
        return rc;
    });
}

int SessionOperations::sendRequestTemplate(RequestTemplateImpl* requestTemplate, const OwnedCorrelationId& id) {
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Send snapshot request template. Request correlation id ")
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    // One that has ended, as all have with their session, says so itself.
    if (const int rc = requestTemplate->hasEnded() ? 0 : d_checkStarted()) return rc;
    const std::lock_guard guard(d_mutex);
    return requestTemplate->sendRequest(id);
}

}  // namespace Tarnwell
