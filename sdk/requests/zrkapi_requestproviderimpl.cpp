#include "zrkapi_requestproviderimpl.h"

#include <algorithm>
#include <list>

#include "apimsg_vocabulary.h"
#include "qormt_spinninglockguard.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_useragentinfo.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::OptionType;
using qenbb::Blob;
using qormt::LockGuard;
using qormt::Patience;
using qormt::SpinningLockGuard;
using qutl::Severity;

namespace {

constexpr int OUTSTANDING_SECONDS = 5;
constexpr int NO_TIMER = -1;
constexpr size_t MAX_NUM_SPENT = 1024;

struct Outcome {
    RequestResult::Type result;
    MessageProlog header;
    Blob payload;
};

LogMessage about(const OwnedCorrelationId& id, LogMessage message) {
    return message.addAttribute(LabelUtil::correlationIdLabel(id));
}

LogMessage about(int requestId, LogMessage message) {
    return message.addAttribute(LabelUtil::requestIdLabel(requestId));
}

}  // namespace

struct RequestProviderImpl::Part {
    using enum PartState;

    PartState state = WAITING;
    bool isResubmitted = false;  // it has gone to another service code than its request
    unsigned numSends = 0;       // tells the answers to the last one from late ones
    ConnectionContext connection = NO_CONNECTION;
    int requestId = 0;

    // As they were given; kept only for a fail-over.
    std::string headerBytes;
    Blob payload;
};

// What changes is guarded by the provider's mutex.
struct RequestProviderImpl::Request {
    OwnedCorrelationId id;
    ResponseCallback callback;
    Ref<UserHandleImpl> identity;
    bool retriesOnFailover = false;
    bool outlivesAuthorization = false;
    bool isContribution = false;
    bool isUnanswered = false;
    unsigned serviceCode = 0;  // of the first part
    std::string featureUsage;
    uint64_t number = 0;  // in the order of sending; the key of its timers
    qors::TimeInterval sendTime;

    std::vector<Part> parts;
    size_t numDoneFirst = 0;  // those before the first that isn't done
    int timeoutHandle = NO_TIMER;
    int outstandingCheckHandle = NO_TIMER;

    bool hasEnded = false;  // its last outcome is known, or it is cancelled
    bool isInCallback = false;
    std::list<Outcome> outcomes;  // that wait for the callback
};

// What is let go after the mutex.
struct RequestProviderImpl::Remains {
    OwnedCorrelationId id;
    ResponseCallback callback;
    Ref<UserHandleImpl> identity;
    Requests::node_type place;
    std::vector<Requests::node_type> spent;
};

// A callback that runs on this thread. It may be inside another session's, which has called this session.
class RequestProviderImpl::Call {
public:
    explicit Call(RequestProviderImpl* provider) : d_provider(*provider), d_outer(std::exchange(t_innermost, this)) {
        ++d_provider.d_numCalls;
    }
    ~Call() {
        t_innermost = d_outer;
        --d_provider.d_numCalls;
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    static int numHere(const RequestProviderImpl& provider) {
        int count = 0;
        for (const Call* call = t_innermost; call; call = call->d_outer) count += &call->d_provider == &provider;
        return count;
    }

private:
    static inline thread_local const Call* t_innermost = nullptr;
    RequestProviderImpl& d_provider;
    const Call* const d_outer;
};

RequestProviderImpl::RequestProviderImpl(const SessionContext& context)
    : d_platformProxy(context.platformProxy),
      d_view(context.serviceConnectionView),
      d_timerScheduler(context.timerScheduler),
      d_dispatcher(context.internalDispatcher) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.requestproviderimpl", context.sessionId);
}

// ---- The table

template <class Predicate>
std::vector<RequestProviderImpl::RequestPtr> RequestProviderImpl::findInSendOrder(Predicate isWanted) const {
    std::vector<RequestPtr> found;
    for (const auto& [key, request] : d_requests) {
        if (isWanted(*request)) found.push_back(request);
    }
    std::sort(found.begin(), found.end(),
              [](const RequestPtr& a, const RequestPtr& b) { return a->number < b->number; });
    return found;
}

RequestProviderImpl::Requests::node_type RequestProviderImpl::remove(const Request& request) {
    auto entry = d_requests.equal_range(request.id).first;
    while (entry->second.get() != &request) ++entry;
    return d_requests.extract(entry);
}

PlatformTransport::Arrival RequestProviderImpl::departureOfContributions() const {
    LockGuard guard(d_mutex);
    return [this, numReturned = d_numReturned]() mutable {
        LockGuard guard(d_mutex);
        return std::exchange(numReturned, d_numReturned) == d_numReturned && d_numWaiting == 0;
    };
}

size_t RequestProviderImpl::numRequests() const {
    LockGuard guard(d_mutex);
    return d_requests.size();
}

std::optional<Ref<UserHandleImpl>> RequestProviderImpl::identityForServiceCode(unsigned serviceCode) const {
    LockGuard guard(d_mutex);
    const std::vector<RequestPtr> found = findInSendOrder(
        [&](const Request& request) { return !request.hasEnded && request.serviceCode == serviceCode; });
    return found.empty() ? std::nullopt : std::optional(found.front()->identity);
}

// ---- Sending

int RequestProviderImpl::send(std::span<const RequestPart> parts, const OwnedCorrelationId& id,
                              ResponseCallback callback, const RequestSettings& settings) {
    const auto request = std::make_shared<Request>();
    request->id = id;
    request->callback = std::move(callback);
    request->identity = settings.identity;
    request->retriesOnFailover = settings.retryOnFailover;
    request->outlivesAuthorization = settings.outlivesAuthorization;
    request->isContribution = settings.isContribution;
    request->isUnanswered = settings.isUnanswered;
    request->parts.resize(parts.size());
    if (!parts.empty()) {
        const MessageProlog& header = parts.front().header;
        request->serviceCode = header.serviceCode();
        const auto usage = header.findOption(OptionType::TAIL_OPTION_FEATURE_USAGE);
        if (usage != header.optionsEnd()) request->featureUsage = usage->data();
    }
    for (size_t index = 0; settings.retryOnFailover && index < parts.size(); ++index) {
        request->parts[index].headerBytes = parts[index].header.bytes();
        request->parts[index].payload = parts[index].payload;
    }
    if (qutl::isWanted(d_category, Severity::DEBUG)) request->sendTime = d_timerScheduler->now();

    RequestPtr spent;
    SpinningLockGuard guard(d_mutex, Patience::BRIEF);
    if (d_state != RUNNING) return -1;
    const bool isDuplicate = d_requests.contains(id);
    request->number = ++d_numSent;
    if (d_spent.empty()) {
        d_requests.emplace(id, request);
    } else {
        Requests::node_type place = std::move(d_spent.back());
        d_spent.pop_back();
        place.key() = id;
        spent = std::exchange(place.mapped(), request);
        d_requests.insert(std::move(place));
    }
    if (request->isContribution) d_numWaiting += request->parts.size();
    if (request->parts.empty()) {
        ZRK_LOG_TO(d_category, ERROR) << "Sending empty or wrong request";
        postFailure(request, RequestResult::SEND_FAILURE);
    } else if (isDuplicate) {
        ZRK_LOG_TO(d_category, ERROR) << about(id, LogMessage() << "Failed to send request: duplicate CorrelationId ");
        postFailure(request, RequestResult::SEND_FAILURE);
    } else {
        start(request, parts, settings);
    }
    return 0;
}

void RequestProviderImpl::start(const RequestPtr& request, std::span<const RequestPart> contents,
                                const RequestSettings& settings) {
    ZRK_LOG_TO(d_category, DEBUG) << about(request->id, LogMessage() << "Sending request ");
    for (const RequestPart& content : contents) {
        if (isTooLarge(content.payload, d_category)) return postFailure(request, RequestResult::SEND_FAILURE);
    }
    if (settings.timeout > qors::TimeInterval()) {
        request->timeoutHandle = schedule(settings.timeout, &RequestProviderImpl::handleTimeout, request);
        if (request->timeoutHandle == NO_TIMER) return postFailure(request, RequestResult::SEND_FAILURE);
    }
    // It would overtake those that the fail-over to their next connection is about to send. That takes it along.
    const bool isBehindOthers = request->isContribution && d_numWaiting > request->parts.size();
    for (size_t index = 0; index < request->parts.size() && !isBehindOthers; ++index) {
        const auto& [header, payload] = contents[index];
        const Sending sending = sendPart(request, index, header, payload, settings.connection, Severity::INFO);
        if (sending == SENT || (request->retriesOnFailover && sending != IMPOSSIBLE)) continue;
        return postFailure(request, sending == CONNECTION_LOST ? RequestResult::IO_ERROR : RequestResult::SEND_FAILURE);
    }
    if (endIfDone(*request)) return;
    if (qutl::isWanted(d_category, Severity::INFO)) {
        request->outstandingCheckHandle =
            schedule({OUTSTANDING_SECONDS, 0}, &RequestProviderImpl::logOutstandingRequest, request);
    }
}

void RequestProviderImpl::setState(const Request& request, Part* part, PartState state) {
    if (request.isContribution) {
        d_numWaiting += (state == Part::WAITING) - (part->state == Part::WAITING);
        d_numReturned += state == Part::WAITING && part->state == Part::SENT;
    }
    part->state = state;
}

// A part that isn't sent waits. IMPOSSIBLE: no fail-over would change that.
RequestProviderImpl::Sending RequestProviderImpl::sendPart(const RequestPtr& request, size_t index,
                                                           MessageProlog header, const Blob& payload,
                                                           std::optional<ConnectionContext> connection,
                                                           int severityWithoutConnection) {
    ZRK_LOG_CATEGORY("zrkapi.session.requestproviderimpl");
    Part& part = request->parts[index];
    setState(*request, &part, Part::WAITING);

    if (!connection || connection == PRIMARY_CONNECTION) {
        const unsigned serviceCode = header.serviceCode();
        connection = d_view->getServiceCodeConnection(serviceCode);
        if (!connection) connection = d_view->getDefaultConnection();
        Sending refusal = NO_CONNECTION_YET;
        if (connection && request->identity && !request->identity->mayBeUsedOn(*connection)) {
            // The view names a lost connection until the fail-over, and identities forget it before that.
            refusal = d_platformProxy->isConnected(*connection) ? IMPOSSIBLE : CONNECTION_LOST;
            if (refusal == IMPOSSIBLE) {
                ZRK_LOG(ERROR) << "The given user identity has not been authorized on connection " << *connection
                               << ". This is either because the request is submitted before 'AuthorizationSuccess' is "
                                  "delivered or ServiceConnectionView incorrectly contains a connection that not all "
                                  "existing user identities have been authorized on.";
            }
            connection.reset();
        }
        if (!connection) {
            ZRK_LOG_AT(d_category, severityWithoutConnection)
                << "No Connection available for serviceCode: " << serviceCode;
            return refusal;
        }
    }

    (void)header.addOption(OptionType::PROTOCOL_OPTION_USER_AGENT_INFO, UserAgentInfo::userAgentString());
    header.setVersion(1, 2);
    header.setPayloadNumBytes(payload.length());
    // Named here and not by the proxy, as an identity can lose its authorization at any moment: other requests then go
    // out without a name, but no contribution.
    const UserHandleImpl* const identity = request->identity.get();
    if (identity && !identity->replaceAuthorization(&header, *connection) && request->isContribution) {
        return d_platformProxy->isConnected(*connection) ? IMPOSSIBLE : CONNECTION_LOST;
    }
    auto onResponse = [weakSelf = weak_from_this(), weakRequest = std::weak_ptr(request), index,
                       numSends = ++part.numSends](RequestResult::Type result, const MessageProlog& responseHeader,
                                                   const Blob& response, int requestId, const ConnectionContext&) {
        if (const auto self = weakSelf.lock()) {
            self->handleResponse(weakRequest.lock(), index, numSends, result, responseHeader, response, requestId);
        }
    };
    const int rc = d_platformProxy->sendRequest(
        &header, payload, nullptr,
        request->isUnanswered ? nullptr : PlatformProxy::ResponseCallback(std::move(onResponse)), &part.requestId,
        *connection);
    if (rc != 0) return rc == ZRKAPI_ERROR_INVALID_SESSION || rc == ZRKAPI_ERROR_IO_ERROR ? CONNECTION_LOST : REFUSED;
    setState(*request, &part, request->isUnanswered ? Part::DONE : Part::SENT);
    if (request->isContribution) d_isLosingContributions = false;
    part.connection = *connection;
    return SENT;
}

void RequestProviderImpl::failover(const std::set<unsigned>& serviceCodes) {
    std::vector<RequestPtr> requests;
    LockGuard guard(d_mutex);
    if (d_state != RUNNING) return;
    requests = findInSendOrder([](const Request& request) { return !request.hasEnded; });
    std::map<unsigned, int> counts;  // of those that have moved
    for (const RequestPtr& request : requests) {
        const bool hasMoved = serviceCodes.contains(request->serviceCode);
        if (hasMoved) ++counts[request->serviceCode];
        if (request->retriesOnFailover) sendAgain(request, hasMoved);
    }
    for (const auto& [code, count] : counts) {
        ZRK_LOG_TO(d_category, DEBUG) << "Fail over for ServiceCode " << code << ". Num of Requests " << count;
    }
}

void RequestProviderImpl::sendAgain(const RequestPtr& request, bool hasMoved) {
    const auto place = d_view->getServiceCodeConnection(request->serviceCode);
    for (size_t index = 0; index < request->parts.size(); ++index) {
        Part& part = request->parts[index];
        if (part.state == Part::DONE) continue;

        // Any fail-over takes along what has none of its own: a part that doesn't travel by its code's connection, and
        // a contribution that waits although this is there.
        const bool isMissed =
            request->isContribution && part.state == Part::WAITING && place && d_platformProxy->isConnected(*place);
        if (!hasMoved && !part.isResubmitted && place && !isMissed) continue;
        if (part.state == Part::SENT && d_platformProxy->isConnected(part.connection)) {
            if (!hasMoved) continue;
            d_platformProxy->cancelRequest(part.requestId, part.connection);
        }
        MessageProlog header;
        (void)header.load(part.headerBytes.data(), static_cast<int>(part.headerBytes.size()));
        const Sending sending = sendPart(request, index, header, part.payload, std::nullopt, Severity::ERROR);
        if (sending == IMPOSSIBLE) return postFailure(request, RequestResult::SEND_FAILURE);
        if (sending == SENT) part.isResubmitted = false;
    }
    if (endIfDone(*request)) return;
    if (hasMoved && request->outstandingCheckHandle != NO_TIMER) {
        d_timerScheduler->rescheduleEvent(request->outstandingCheckHandle, request->number,
                                          d_timerScheduler->now() + qors::TimeInterval(OUTSTANDING_SECONDS, 0));
    }
}

// The server has answered with another request, which takes the place of the part.
void RequestProviderImpl::resubmit(const RequestPtr& request, size_t index, const MessageProlog& answer,
                                   const Blob& payload) {
    constexpr char requestInfo[16] = {0, 1, 0, 1};
    MessageProlog header(apimsg::MessageType::REQUEST, answer.serviceCode());
    header.setEncoding(answer.encoding());
    if (const auto timeout = answer.findOption(OptionType::PROTOCOL_OPTION_TIMEOUT); timeout != answer.optionsEnd()) {
        (void)header.addOption(timeout->type(), timeout->data());
    }
    (void)header.addOption(OptionType::PROTOCOL_OPTION_REQUEST_INFO, {requestInfo, sizeof requestInfo});
    if (!request->featureUsage.empty())
        (void)header.addOption(OptionType::TAIL_OPTION_FEATURE_USAGE, request->featureUsage);

    Part& part = request->parts[index];
    setState(*request, &part, Part::WAITING);
    part.isResubmitted = true;
    const Sending sending = isTooLarge(payload, d_category)
                                ? IMPOSSIBLE
                                : sendPart(request, index, header, payload, std::nullopt, Severity::ERROR);
    if (sending == SENT) return;
    if (!request->retriesOnFailover) return postFailure(request, RequestResult::IO_ERROR);
    if (sending == IMPOSSIBLE) postFailure(request, RequestResult::SEND_FAILURE);
}

// ---- Responses and timers

void RequestProviderImpl::handleResponse(RequestPtr request, size_t index, unsigned numSends,
                                         RequestResult::Type result, const MessageProlog& header, const Blob& payload,
                                         int requestId) {
    Remains remains;
    SpinningLockGuard guard(d_mutex, Patience::BRIEF);
    if (!request || request->hasEnded) {
        ZRK_LOG_TO(d_category, DEBUG) << about(requestId, LogMessage() << "Cannot find request for incoming response.");
        return;
    }
    Part& part = request->parts[index];
    if (part.state != Part::SENT || part.numSends != numSends) {
        ZRK_LOG_TO(d_category, DEBUG) << about(requestId, LogMessage()
                                                              << "Cannot find requestId for incoming response.");
        return;
    }
    if (header.messageType() == apimsg::MessageType::RESUBMIT) return resubmit(request, index, header, payload);
    if (result == RequestResult::IO_ERROR && request->retriesOnFailover) {
        ZRK_LOG_TO(d_category, DEBUG) << about(
            request->id,
            about(requestId, LogMessage() << "Request interrupted due to I/O Error, will retry on failover"));
        return setState(*request, &part, Part::WAITING);
    }

    if (result != RequestResult::PARTIAL_RESPONSE) {
        setState(*request, &part, Part::DONE);
        const std::vector<Part>& parts = request->parts;
        size_t& numDone = request->numDoneFirst;
        while (numDone < parts.size() && parts[numDone].state == Part::DONE) ++numDone;
        if (result == RequestResult::FINAL_RESPONSE && numDone < parts.size()) {
            result = RequestResult::PARTIAL_RESPONSE;
        } else {
            if (std::ranges::find(parts, Part::SENT, &Part::state) != parts.end())
                ZRK_LOG_TO(d_category, DEBUG) << " One split request failed.  Cancel other split requests.";
            ZRK_LOG_TO(d_category, DEBUG)
                << about(request->id, LogMessage() << "The response time for request is: "
                                                   << (d_timerScheduler->now() - request->sendTime).totalMilliseconds()
                                                   << " milliseconds");
            end(*request);
        }
    }
    if (request->isInCallback) return request->outcomes.push_back({result, header, payload});
    if (!request->hasEnded) {
        call(*request, result, header, payload);
        return deliver(*request);
    }
    // Nothing comes after this: the callback needs neither the request nor, when it returns, the mutex.
    retire(*request, &remains);
    {
        const Call call(this);
        guard.unlock();
        request.reset();
        run(remains.callback, remains.id, result, header, payload);
    }
    if (d_state == RUNNING) return;  // the connection's callback holds the provider until here
    LockGuard stopGuard(d_mutex);
    d_progress.broadcast();
}

void RequestProviderImpl::retire(Request& request, Remains* remains) {
    remains->place = remove(request);
    remains->id = std::exchange(request.id, {});
    remains->callback = std::move(request.callback);
    remains->identity = std::move(request.identity);
    if (d_requests.empty()) return remains->spent.swap(d_spent);  // there may be no further send
    const bool isSmall = request.parts.size() == 1 && request.parts.front().payload.numBuffers() <= 1;
    if (isSmall && d_spent.size() < MAX_NUM_SPENT) d_spent.push_back(std::move(remains->place));
}

void RequestProviderImpl::handleTimeout(const RequestPtr& request) {
    LockGuard guard(d_mutex);
    request->timeoutHandle = NO_TIMER;
    if (d_state == STOPPING) {
        ZRK_LOG_TO(d_category, DEBUG) << "Timer callback in STOPPING state.";
        return;
    }
    if (request->hasEnded) {
        ZRK_LOG_TO(d_category, DEBUG) << about(request->id, LogMessage() << "Cannot find request");
        return;
    }
    for (const Part& part : request->parts) {
        if (part.state != Part::SENT) continue;
        ZRK_LOG_TO(d_category, TRACE) << about(request->id, about(part.requestId, LogMessage() << "Request timed out"));
    }
    endWith(*request, RequestResult::TIMEOUT);
    deliver(*request);
}

void RequestProviderImpl::logOutstandingRequest(const RequestPtr& request) {
    LockGuard guard(d_mutex);
    request->outstandingCheckHandle = NO_TIMER;
    ZRK_LOG_TO(d_category, INFO) << about(
        request->id, LogMessage() << "Request is outstanding for " << OUTSTANDING_SECONDS << " seconds");
}

std::function<void()> RequestProviderImpl::bind(Handler handler, const RequestPtr& request) {
    return [weakSelf = weak_from_this(), weakRequest = std::weak_ptr(request), handler] {
        const auto self = weakSelf.lock();
        if (const RequestPtr held = weakRequest.lock(); self && held) ((*self).*handler)(held);
    };
}

int RequestProviderImpl::schedule(const qors::TimeInterval& delay, Handler handler, const RequestPtr& request) {
    return d_timerScheduler->scheduleEvent(d_timerScheduler->now() + delay, bind(handler, request), request->number);
}

// ---- The end of a request

void RequestProviderImpl::end(Request& request) {
    request.hasEnded = true;
    for (int* const handle : {&request.timeoutHandle, &request.outstandingCheckHandle}) {
        if (*handle != NO_TIMER) d_timerScheduler->cancelEvent(std::exchange(*handle, NO_TIMER), request.number);
    }
    for (Part& part : request.parts) {
        const bool isOpen = part.state == Part::SENT;
        setState(request, &part, Part::DONE);
        if (isOpen && d_state == RUNNING) d_platformProxy->cancelRequest(part.requestId, part.connection);
    }
}

// Of one that nobody answers. The caller holds it until he has released the mutex.
bool RequestProviderImpl::endIfDone(Request& request) {
    const auto isDone = [](const Part& part) { return part.state == Part::DONE; };
    if (!request.isUnanswered || !std::ranges::all_of(request.parts, isDone)) return false;
    end(request);
    remove(request);
    return true;
}

// A contribution that is about to end, and isn't lost where it has left and only lacks its answer.
void RequestProviderImpl::countIfLost(const Request& request, RequestResult::Type failure) {
    const auto isUnsent = [this](const Part& part) {
        return part.state == Part::WAITING ||
               (part.state == Part::SENT && d_platformProxy->dropWaitingRequest(part.requestId, part.connection));
    };
    if (std::ranges::none_of(request.parts, isUnsent)) return;
    ++d_numLostContributions;
    if (std::exchange(d_isLosingContributions, true)) return;
    ZRK_LOG_TO(d_category, WARN) << "Contributions are dropped before they are sent: " << failure;
}

void RequestProviderImpl::endWith(Request& request, RequestResult::Type failure) {
    if (request.isContribution && d_state == RUNNING) countIfLost(request, failure);
    end(request);
    request.outcomes.push_back({failure, {}, {}});
}

// For failures that arise under the locks of a caller. Where no thread runs the job any more, stop delivers them.
void RequestProviderImpl::postFailure(const RequestPtr& request, RequestResult::Type failure) {
    endWith(*request, failure);
    if (schedule({}, &RequestProviderImpl::deliverPosted, request) != NO_TIMER) return;
    (void)d_dispatcher->enqueueOnDispatchQueue(bind(&RequestProviderImpl::deliverPosted, request));
}

void RequestProviderImpl::deliverPosted(const RequestPtr& request) {
    LockGuard guard(d_mutex);
    deliver(*request);
}

// While the callback runs on another thread, that one goes on with what has come meanwhile.
void RequestProviderImpl::deliver(Request& request) {
    while (!request.isInCallback && !request.outcomes.empty()) {
        const Outcome outcome = std::move(request.outcomes.front());
        request.outcomes.pop_front();
        call(request, outcome.result, outcome.header, outcome.payload);
    }
}

void RequestProviderImpl::call(Request& request, RequestResult::Type result, const MessageProlog& header,
                               const Blob& payload) {
    if (result != RequestResult::PARTIAL_RESPONSE) remove(request);
    request.isInCallback = true;
    {
        const Call call(this);
        d_mutex.unlock();
        run(request.callback, request.id, result, header, payload);
        qormt::lockSpinning(d_mutex, Patience::BRIEF);
    }
    request.isInCallback = false;
    if (d_state != RUNNING) d_progress.broadcast();
}

void RequestProviderImpl::run(const ResponseCallback& callback, const OwnedCorrelationId& id,
                              RequestResult::Type result, const MessageProlog& header, const Blob& payload) const {
    try {
        callback(result, header, payload);
    } catch (const std::exception& exception) {
        ZRK_LOG_TO(d_category, ERROR) << about(id, LogMessage() << "Response is lost: " << exception.what());
    }
}

void RequestProviderImpl::cancelRequest(const OwnedCorrelationId& id) {
    RequestPtr request;
    LockGuard guard(d_mutex);
    if (d_state == STOPPED) return;
    ZRK_LOG_TO(d_category, DEBUG) << about(id, LogMessage() << "Cancelling request ");
    const auto [first, last] = d_requests.equal_range(id);
    for (auto entry = first; entry != last; ++entry) {
        const RequestPtr& candidate = entry->second;
        if (candidate->id.isCopyOf(id) && (!request || candidate->number < request->number)) request = candidate;
    }
    if (!request) {
        ZRK_LOG_TO(d_category, DEBUG) << about(id, LogMessage() << "Cannot find request ");
        return;
    }
    end(*request);
    request->outcomes.clear();
    remove(*request);
}

void RequestProviderImpl::cancelRequestsForIdentity(const UserHandleImpl& identity) {
    std::vector<RequestPtr> requests;
    LockGuard guard(d_mutex);
    requests = findInSendOrder([&](const Request& request) {
        return !request.hasEnded && !request.outlivesAuthorization && request.identity.get() == &identity;
    });
    // The newest first: each that is cancelled makes room for one that waits for a place.
    for (auto next = requests.rbegin(); next != requests.rend(); ++next) {
        Request& request = **next;
        for (const Part& part : request.parts) {
            if (part.state != Part::SENT) continue;
            ZRK_LOG_TO(d_category, DEBUG)
                << part.connection << " <-- cancel request " << part.requestId << " due to authorization failure";
        }
        endWith(request, RequestResult::AUTH_FAILURE);
    }
    for (const RequestPtr& request : requests) deliver(*request);
}

void RequestProviderImpl::stop() {
    ZRK_LOG_TO(d_category, DEBUG) << "Start stopping RequestProviderImpl";
    std::vector<RequestPtr> requests;
    LockGuard guard(d_mutex);
    d_spent.clear();
    if (d_state != RUNNING) {
        const bool isAwaited = Call::numHere(*this) != 0;  // by the first stop
        while (d_state != STOPPED && !isAwaited) d_progress.wait(d_mutex);
        ZRK_LOG_TO(d_category, DEBUG) << "RequestProviderImpl was already stopped";
        return;
    }
    d_state = STOPPING;
    requests = findInSendOrder([](const Request&) { return true; });
    for (const RequestPtr& request : requests) {
        if (!request->hasEnded) endWith(*request, RequestResult::IO_ERROR);
    }
    for (const RequestPtr& request : requests) deliver(*request);
    while (d_numCalls != Call::numHere(*this)) d_progress.wait(d_mutex);
    d_state = STOPPED;
    d_progress.broadcast();
    ZRK_LOG_TO(d_category, DEBUG) << "Stopped RequestProviderImpl";
}

}  // namespace Tarnwell
