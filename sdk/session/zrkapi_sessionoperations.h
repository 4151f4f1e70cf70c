// What an application asks of a started session. The parts do the work; this enters the correlation ids, so that a
// cancel finds the part that has them. Any thread may call it. A call that fails sets the last error, and leaves no id
// registered.
#pragma once

#include <span>

#include "qormt_recursivemutex.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_eventqueueimpl.h"
#include "zrkapi_requestmanager.h"
#include "zrkapi_requesttemplateimpl.h"
#include "zrkapi_sessionparts.h"
#include "zrkapi_subscriptionlistimpl.h"
#include "zrkapi_tokengenerator.h"

namespace Tarnwell {

struct SubscriptionSummary;

class SessionOperations {
public:
    SessionOperations(const SessionParts& parts, std::function<int()> checkStarted,
                      const qutl::CategoryHolder& category)
        : d_parts(parts), d_checkStarted(std::move(checkStarted)), d_category(category) {}

    // For a call that has waited for the result: its code, with the text of its event as the last error.
    static int codeOf(const DetailedResult& result) {
        return result.code == 0 ? 0 : fail(result.code, "%s", result.description.c_str());
    }

    [[nodiscard]] int openService(const std::string& name);
    [[nodiscard]] int openServiceAsync(const std::string& name, const OwnedCorrelationId& id);

    // Makes the packets that the next one sends. Needs no started session.
    [[nodiscard]] int encodeRequest(RequestParts* parts, const RequestImpl& request, std::string_view label) const;
    // Identity and queue may be null.
    [[nodiscard]] int sendRequest(const RequestImpl& request, const OwnedCorrelationId& id,
                                  Ref<UserHandleImpl> identity, Ref<EventQueueImpl> queue, std::string_view label);

    [[nodiscard]] int subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                const std::string& label);
    [[nodiscard]] int resubscribe(const SubscriptionListImpl& list, const std::string& label,
                                  std::optional<int> resubscriptionId);
    [[nodiscard]] int unsubscribe(const SubscriptionListImpl& list);
    [[nodiscard]] int setStatusCorrelationId(const ServiceImpl& service, const Ref<UserHandleImpl>& identity,
                                             const zrkapi_CorrelationId& id);
    std::vector<SubscriptionSummary> subscriptions() const;

    [[nodiscard]] int createSnapshotRequestTemplate(Ref<RequestTemplateImpl>* result, const std::string& subscription,
                                                    const OwnedCorrelationId& statusId,
                                                    const Ref<UserHandleImpl>& identity);
    [[nodiscard]] int sendRequestTemplate(RequestTemplateImpl* requestTemplate, const OwnedCorrelationId& id);
    bool requestTemplatesSupported() const;  // whether the administrative schema has their messages

    [[nodiscard]] int generateToken(const OwnedCorrelationId& id, const std::optional<ManualUser>& manualUser,
                                    Ref<EventQueueImpl> queue);
    [[nodiscard]] int sendAuthorizationRequest(const RequestImpl& request, const Ref<UserHandleImpl>& identity,
                                               const OwnedCorrelationId& id, Ref<EventQueueImpl> queue);

    [[nodiscard]] int cancel(std::span<const zrkapi_CorrelationId> ids);  // those that aren't in use are skipped

    // Enters the id, or refuses one in use, and begins its operation, without a cancel in between. The id is released
    // when the function answers other than 0 or throws.
    [[nodiscard]] int begin(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller,
                            const std::function<int()>& operation);

private:
    CorrelationRegistry& registry() const { return *d_parts.context().correlationRegistry; }
    int enter(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller) const;
    // Under the mutex, for a call that enters the ids and begins their operations. They are released when it answers
    // other than 0 or throws. Where it throws, what has begun is taken back before: without an event, as that would
    // seem to belong to the application's next try.
    template <class Call>
    int enterAndBegin(std::span<const OwnedCorrelationId> ids, const Call& call, const Canceller& takeBack = nullptr);
    int refuseDuplicateOfAuthorization() const;

    const SessionParts& d_parts;
    const std::function<int()> d_checkStarted;
    const qutl::CategoryHolder& d_category;

    // Held from an id's entering until its part has it, and from its leaving until its part has cancelled it. Before
    // every lock of the parts. Recursive, as the manager of an id that ends with a cancel may call the session.
    qormt::RecursiveMutex d_mutex;
};

}  // namespace Tarnwell
