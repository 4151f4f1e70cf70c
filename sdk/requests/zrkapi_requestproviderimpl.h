// The request provider of a session.
//
// Two things keep a request from being lost between a lost connection and its fail-over: choosing a connection and
// sending on it are one step under the mutex, and the view is written before failover is called.
#pragma once

#include <atomic>
#include <unordered_map>

#include "qormt_condition.h"
#include "qutl_log.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

class RequestProviderImpl : public RequestProvider, public std::enable_shared_from_this<RequestProviderImpl> {
public:
    explicit RequestProviderImpl(const SessionContext& context);  // which has no provider yet

    [[nodiscard]] int send(std::span<const RequestPart> parts, const OwnedCorrelationId& id, ResponseCallback callback,
                           const RequestSettings& settings) override;
    void cancelRequest(const OwnedCorrelationId& id) override;
    void failover(const std::set<unsigned>& serviceCodes) override;
    std::optional<Ref<UserHandleImpl>> identityForServiceCode(unsigned serviceCode) const override;
    PlatformTransport::Arrival departureOfContributions() const override;
    int numLostContributions() const override { return d_numLostContributions; }
    void cancelRequestsForIdentity(const UserHandleImpl& identity) override;
    void stop() override;

    size_t numRequests() const;

private:
    // Its id and its callback may run the application's code when they go: whoever takes a request out of the table
    // holds it until he has released the mutex.
    struct Request;
    struct Part;
    using RequestPtr = std::shared_ptr<Request>;
    using Requests = std::unordered_multimap<CorrelationKey, RequestPtr, CorrelationKey::Hash>;
    struct Remains;
    class Call;

    enum State { RUNNING, STOPPING, STOPPED };
    enum class PartState { WAITING, SENT, DONE };  // one that was lost with its connection waits again
    enum Sending { SENT, NO_CONNECTION_YET, CONNECTION_LOST, REFUSED, IMPOSSIBLE };

    template <class Predicate>
    std::vector<RequestPtr> findInSendOrder(Predicate isWanted) const REQUIRES(d_mutex);
    Requests::node_type remove(const Request& request) REQUIRES(d_mutex);

    void start(const RequestPtr& request, std::span<const RequestPart> contents, const RequestSettings& settings)
        REQUIRES(d_mutex);
    void setState(const Request& request, Part* part, PartState state) REQUIRES(d_mutex);
    Sending sendPart(const RequestPtr& request, size_t index, apimsg::MessageProlog header, const qenbb::Blob& payload,
                     std::optional<ConnectionContext> connection, int severityWithoutConnection) REQUIRES(d_mutex);
    void sendAgain(const RequestPtr& request, bool hasMoved) REQUIRES(d_mutex);
    void resubmit(const RequestPtr& request, size_t index, const apimsg::MessageProlog& header,
                  const qenbb::Blob& payload) REQUIRES(d_mutex);

    void handleResponse(RequestPtr request, size_t index, unsigned numSends, RequestResult::Type result,
                        const apimsg::MessageProlog& header, const qenbb::Blob& payload, int requestId);
    void handleTimeout(const RequestPtr& request);
    void logOutstandingRequest(const RequestPtr& request);
    void retire(Request& request, Remains* remains) REQUIRES(d_mutex);
    void deliverPosted(const RequestPtr& request);

    using Handler = void (RequestProviderImpl::*)(const RequestPtr&);
    std::function<void()> bind(Handler handler, const RequestPtr& request);
    int schedule(const qors::TimeInterval& delay, Handler handler, const RequestPtr& request);

    bool endIfDone(Request& request) REQUIRES(d_mutex);
    void countIfLost(const Request& request, RequestResult::Type failure) REQUIRES(d_mutex);
    void end(Request& request) REQUIRES(d_mutex);
    void endWith(Request& request, RequestResult::Type failure) REQUIRES(d_mutex);
    void postFailure(const RequestPtr& request, RequestResult::Type failure) REQUIRES(d_mutex);

    // These release the mutex for each call.
    void deliver(Request& request) REQUIRES(d_mutex);
    void call(Request& request, RequestResult::Type result, const apimsg::MessageProlog& header,
              const qenbb::Blob& payload) REQUIRES(d_mutex);
    void run(const ResponseCallback& callback, const OwnedCorrelationId& id, RequestResult::Type result,
             const apimsg::MessageProlog& header, const qenbb::Blob& payload) const;

    const std::shared_ptr<PlatformProxy> d_platformProxy;
    const std::shared_ptr<ServiceConnectionView> d_view;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler;
    const Ref<EventDispatcherImpl> d_dispatcher;
    qutl::ObjectCategory d_category;

    mutable qormt::Mutex d_mutex;
    qormt::Condition d_progress;          // of a stop
    std::atomic<State> d_state{RUNNING};  // changes under the mutex
    uint64_t d_numSent GUARDED_BY(d_mutex) = 0;
    size_t d_numWaiting GUARDED_BY(d_mutex) = 0;     // parts of contributions
    uint64_t d_numReturned GUARDED_BY(d_mutex) = 0;  // such parts, from lost connections
    std::atomic<int> d_numLostContributions{0};
    bool d_isLosingContributions GUARDED_BY(d_mutex) = false;  // the log says so, and none has been sent since
    std::atomic<int> d_numCalls{0};                            // of callbacks, that run now; grows under the mutex

    // Until the last call of their callback begins. An id stands twice only for a request that is refused for it.
    Requests d_requests GUARDED_BY(d_mutex);

    // Answered ones, with nothing of their senders left in them. Each send lets one go, so that memory returns to the
    // heap on a thread that takes it from there: the network thread would queue for that heap's lock at every response.
    std::vector<Requests::node_type> d_spent GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
