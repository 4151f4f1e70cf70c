// The door through which every request of a session reaches the network. It chooses the connection by the service code,
// keeps the request through lost connections where that is wanted, and ends it exactly once.
#pragma once

#include <optional>
#include <set>
#include <span>

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"
#include "qor_function.h"
#include "qors_timeinterval.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_platformtransport.h"
#include "zrkapi_requestresult.h"
#include "zrkapi_userhandleimpl.h"

namespace Tarnwell {

struct RequestPart {
    apimsg::MessageProlog header;  // lengths, version, request id, user agent and the identity's options are added
    qenbb::Blob payload;           // shared: nobody appends to it any more
};

struct RequestSettings {
    Ref<UserHandleImpl> identity = nullptr;
    bool retryOnFailover = false;  // without a connection, or when that is lost, it waits for the next one
    std::optional<ConnectionContext> connection = std::nullopt;  // else the view's
    qors::TimeInterval timeout = {};                             // 0: none
    bool outlivesAuthorization = false;                          // its answer may bring what the caller has to close
    bool isContribution = false;  // waits as long as an earlier one does; never travels without its identity
    bool isUnanswered = false;    // ends without a result, once it is sent
};

// Any thread may call it. send, cancelRequest, failover and identityForServiceCode never wait and never call back, so
// the caller may hold locks of its own.
class RequestProvider {
public:
    // Any number of partial responses, then one other result; header and payload are empty where no packet has come.
    // Runs with no lock held, never twice at a time for one request, on the thread that read the packet or noticed the
    // end, or on the timer's: it must not wait. With the last result the id is free for another request.
    using ResponseCallback =
        qor::function<void(RequestResult::Type, const apimsg::MessageProlog& header, const qenbb::Blob& payload)>;

    virtual ~RequestProvider() = default;

    // 0, and then the callback gets the outcome, maybe before this returns; -1, and no callback, once stopped.
    [[nodiscard]] virtual int send(std::span<const RequestPart> parts, const OwnedCorrelationId& id,
                                   ResponseCallback callback, const RequestSettings& settings) = 0;
    [[nodiscard]] int sendRequest(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                  const OwnedCorrelationId& id, ResponseCallback callback,
                                  const RequestSettings& settings) {
        const RequestPart part{header, payload};
        return send({&part, 1}, id, std::move(callback), settings);
    }

    // The request that was sent with a copy of this id, not a later one with an equal id. No call of its callback
    // begins any more; one that runs is not waited for.
    virtual void cancelRequest(const OwnedCorrelationId& id) = 0;

    // After the view has moved codes, or a connection is lost: the requests of these codes are sent again, and any that
    // have no fail-over of their own.
    virtual void failover(const std::set<unsigned>& serviceCodes) = 0;

    // That of the code's oldest request, which may have none; nothing without a request.
    virtual std::optional<Ref<UserHandleImpl>> identityForServiceCode(unsigned serviceCode) const = 0;

    // Tells whether no contribution waits for a connection, nor has come back from a lost one since it was last asked.
    virtual PlatformTransport::Arrival departureOfContributions() const = 0;
    virtual int numLostContributions() const = 0;  // that have ended before they were sent, but for a stop

    // These two end requests, with AUTH_FAILURE and IO_ERROR, and call their callbacks: the caller holds no lock that
    // these take. The first spares those that outlive the authorization. stop returns when no callback runs on another
    // thread.
    virtual void cancelRequestsForIdentity(const UserHandleImpl& identity) = 0;
    virtual void stop() = 0;
};

}  // namespace Tarnwell
