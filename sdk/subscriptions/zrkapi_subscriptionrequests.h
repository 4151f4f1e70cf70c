// What subscriptions ask of the network, and of whom. Requests of a kind travel together, each to the server that is
// the first choice for it. What fails for a reason that another server may not have is tried again without the one that
// failed; when none is left, it waits: for one to come up or, if some only couldn't be reached, for a while. The
// subscription engine makes the requests, gets back what can't be sent, and knows what an answer means. Here a
// subscription only learns how far its request is. There is no lock.
#pragma once

#include <list>
#include <map>
#include <unordered_map>

#include "qutl_log.h"
#include "zrkapi_bundler.h"
#include "zrkapi_endpointselector.h"
#include "zrkapi_streamtable.h"
#include "zrkapi_subscriptionmanager.h"

namespace Tarnwell {

class SubscriptionRequests {
public:
    struct EndpointChoices {
        EndpointChoice resolver;  // whom to ask for a resolution
        EndpointChoice routers;   // whom to offer for the streams, and to ask for a route
    };

    // One entry for the bundler: still to be sent, waiting for an endpoint, or under way.
    struct Request {
        // For the oldest pending resubscription; or in place of all requests that were to give it data sets.
        Request(Bundler::Kind kind, OperationType operation, const SubscriptionPtr& subscription);
        Request(Bundler::Kind kind, OperationType operation, const DataSetPtr& dataSet);

        bool isWanted() const;
        bool mayTryAgain() const { return !isBound && !subscription->terminateOnFailover; }
        bool hasOffered(const PointOfPresenceId& router) const;

        Bundler::Kind kind;
        OperationType operation;
        SubscriptionPtr subscription;
        SubscriptionRequestInfo info;
        DataSetPtr dataSet{};  // that is routed or opened, or whose handle a resubscription names
        uint64_t attempt = 0;

        std::shared_ptr<const EndpointChoices> choices{};  // none: nothing has been tried yet
        std::optional<ConnectionContext> connection{};
        bool isBound = false;  // to that connection, by the caller, who offers its router
        std::shared_ptr<const RouterIds> offered{};
    };
    using Requests = std::vector<Request>;

    // What results leave to be sent, by what is not to be tried again.
    struct FollowUps {
        Requests withoutDomain, asBefore, withoutGoneRouters, withoutEndpoint, withoutResolver, opens;
    };

    // Packets and secure logs are left to jobs, which run while all that is given here lives. The last function answers
    // whether sendUnreached() will be called after a while.
    SubscriptionRequests(const SessionContext& context, const SubscriptionManagerSettings& settings,
                         const StreamTable& streams, const qutl::CategoryHolder& category,
                         Bundler::ResultCallbacks callbacks, std::list<std::function<void()>>* jobs,
                         std::function<bool()> planRetry);

    // ---- Sending

    [[nodiscard]] Requests sendLegacy(Requests requests);  // returns those for which there is no connection
    void sendResubscriptions(Requests requests);
    void sendRoutable(Requests requests);  // or lets them wait
    void sendOpens(Requests requests);
    void send(FollowUps* followUps);

    // When its result has come.
    std::optional<Request> take(int64_t id, const char* what, int severityIfUnknown = qutl::Severity::ERROR);

    // ---- Whom to ask

    // What has failed before gets another chance.
    void connectionUp() { d_selector.connectionUp(); }
    void serviceUp(unsigned serviceCode) { d_selector.serviceUp(serviceCode); }

    // These send again what has waited for an endpoint, or for a resolver that won't answer any more. They return those
    // that aren't to survive that.
    [[nodiscard]] Requests sendWaiting(std::optional<unsigned> serviceCode);
    [[nodiscard]] Requests leaveResolver(const ConnectionContext& connection, unsigned serviceCode);

    void sendUnreached();  // what has waited because nobody could be reached

    // What no route can serve now, as only servers without a name are left: they know the legacy road.
    bool hasUnroutable() const { return !d_unroutable.empty(); }
    [[nodiscard]] Requests takeUnroutable() { return std::exchange(d_unroutable, {}); }

    bool hasMoreToOffer(const Request& request) const;
    // Where the route leads, if anywhere.
    std::optional<ConnectionContext> findConnection(const DataSetInfo& dataSet,
                                                    const std::optional<apimsg::RouteSuccess>& route,
                                                    std::span<const std::string> reachable,
                                                    const EndpointChoice* choice = nullptr) const;

    // ---- Closing streams

    enum CloseMethod { AS_THE_SERVER_PREFERS, BY_REQUEST };
    void close(const ConnectionContext& connection, int64_t handle, CloseMethod method = AS_THE_SERVER_PREFERS);
    void sendCloses();  // but for handles that a data set still has

    void releaseRoom();  // that a long list has left

private:
    using Group = std::span<Request* const>;

    // Those with the same kind, operation, service, identity, label and choices, in the order of their topics.
    static void forEachGroup(Requests* requests, const std::function<void(Group, Bundler::BatchKey)>& send);
    void addToBundle(Request&& request, RequestContent content, Bundler::BatchKey* key);
    void flushBundle();

    std::optional<ConnectionContext> connectionForService(const ServiceImpl& service,
                                                          const UserHandleImpl* identity) const;

    struct Addressee {
        ConnectionContext connection;
        std::shared_ptr<const RouterIds> offered;
    };
    std::optional<Addressee> findAddressee(Bundler::Kind kind, const EndpointChoices& choices) const;

    static EndpointChoices choicesOf(const Request& request);
    void sendRoutableGroup(Group group, Bundler::BatchKey key);
    void addWaiting(Group group, EndpointChoices choices);
    Requests takeWaiting(const std::function<bool(const Request&)>& isMeant);
    void sendAgain(Requests requests, const std::function<void(EndpointChoices*, const Request&)>& eliminate);
    void sendCloseRequests(std::vector<int64_t> handles, const ConnectionContext& connection);

    // Only for the secure logs of services that have one: what was sent is collected for one record each.
    void noteSent(const Request& request);
    void logSent();

    const SessionContext& d_context;
    const SubscriptionManagerSettings& d_settings;
    const StreamTable& d_streams;
    const qutl::CategoryHolder& d_category;
    std::list<std::function<void()>>& d_jobs;
    const std::function<bool()> d_planRetry;

    std::unordered_map<int64_t, Request> d_underWay;  // by the bundler's id
    Requests d_waiting;                               // with choices where that is only for a while
    size_t d_numWaitingWhenPruned = 0;
    bool d_isRetryPlanned = false;
    EndpointSelector d_selector;

    // Empty between steps.
    Requests d_unroutable;
    Bundler d_bundler;
    std::map<std::pair<ConnectionContext, CloseMethod>, std::vector<int64_t>> d_closes;
    std::vector<std::pair<Ref<ServiceImpl>, std::string>> d_sent;
};

}  // namespace Tarnwell
