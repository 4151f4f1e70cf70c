// Gets tokens from the network's token service: new ones for the application, and copies of one for the authorization
// manager. Requests wait for that service as long as the session lives. Any thread may call it.
#pragma once

#include <span>

#include "qutl_log.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_openrequest.h"
#include "zrkapi_tokenutil.h"

namespace Tarnwell {

class TokenGenerator : public std::enable_shared_from_this<TokenGenerator> {
public:
    using Request = apitkns::Request;

    // With the tokens, however many they are, or with a failure and none. Runs as a callback of the request provider
    // does, or inside cloneToken where the request can't be sent.
    using CloneCallback = std::function<void(const DetailedResult* failure, std::span<const std::string> tokens)>;

    explicit TokenGenerator(const SessionContext& context);

    // Can take seconds: call it with no lock. 0, or a code and the last error.
    [[nodiscard]] int createRequest(Request* request, std::string_view authenticationOptions,
                                    const std::string& addressHint, const std::optional<ManualUser>& manualUser) const;

    // Under the lock under which the id was entered; never waits. 0, and then one TOKEN_STATUS event follows, in the
    // queue or without one in the session's; or a code and the last error, and the id is released.
    [[nodiscard]] int generateToken(const Request& request, const OwnedCorrelationId& id, Ref<EventQueueImpl> queue);
    const std::shared_ptr<const Canceller>& canceller() const { return d_canceller; }

    // The callback runs once, unless the id is cancelled before.
    void cloneToken(const std::string& token, int numCopies, const OwnedCorrelationId& id, CloneCallback callback);
    void cancel(const OwnedCorrelationId& id) { d_context.requestProvider->cancelRequest(id); }

private:
    int encode(std::vector<RequestPart>* parts, const Request& request) const;

    Ref<MessageImpl> readToken(const OwnedCorrelationId& id, RequestResult::Type result,
                               const apimsg::MessageProlog& header, const qenbb::Blob& payload) const;
    Ref<MessageImpl> createFailure(const OwnedCorrelationId& id, const ErrorReason& reason) const;
    void finish(const OpenRequest& request, Ref<MessageImpl> message) const;

    std::optional<DetailedResult> readClones(std::vector<std::string>* tokens, const OwnedCorrelationId& id,
                                             RequestResult::Type result, const apimsg::MessageProlog& header,
                                             const qenbb::Blob& payload) const;

    const SessionContext d_context;
    const std::shared_ptr<const Canceller> d_canceller;
    qutl::ObjectCategory d_category;
};

}  // namespace Tarnwell
