// The packets by which a provider registers the parts of a service on one connection, withdraws them, and says which
// sub-service codes it serves. It keeps no state, and has no time-out.
#pragma once

#include <span>

#include "apimsg_serviceregistration.h"
#include "qutl_log.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

// Lives in a shared_ptr. Any thread may call it, also under locks of its own: it never waits.
class ServiceManagerComm : public std::enable_shared_from_this<ServiceManagerComm> {
public:
    using Ranges = std::span<const apisc::RangeSet::Range>;

    struct Outcome {
        DetailedResult result;
        enum { DECIDED, REFUSED, LOST } kind = DECIDED;  // unless the server has decided, another one may
        std::vector<int> acceptedCodes{};                // of operations, where others were refused
    };
    // On the thread that read the answer; again if that was a partial one.
    using Callback = std::function<void(const Outcome&)>;

    explicit ServiceManagerComm(const SessionContext& context);

    // One part, which the service has. Nothing, and then the callback runs, maybe before this returns but never inside
    // it; or the failure, and no callback. Where it is repeated, the log says less of its failures.
    [[nodiscard]] std::optional<Outcome> registerPart(int part, const Ref<ServiceImpl>& service,
                                                      const UserHandleImpl* identity,
                                                      const ServiceRegistrationOptionsImpl& options,
                                                      const ConnectionContext& connection, bool isRepeated,
                                                      Callback callback, int* requestId);

    // Unless it has been written already: then a deregistration follows it, and can't overtake it.
    void dropWaitingPart(int requestId, const ConnectionContext& connection) {
        d_platformProxy->dropWaitingRequest(requestId, connection);
    }

    // These get no answer.
    void deregister(const std::vector<int>& serviceCodes, const ConnectionContext& connection);  // nothing for none
    void sendSubServiceCodeStatus(int serviceCode, Ranges added, Ranges removed, const ConnectionContext& connection);

private:
    struct Exchange;

    template <class Message>
    [[nodiscard]] int encode(RequestPart* packet, int messageType, int serviceCode, const Message& message,
                             const char* failureText) const;
    template <class Message>
    void sendMessage(int messageType, const Message& message, const char* name, const char* failureText,
                     const ConnectionContext& connection);
    template <class Response, class Request>
    [[nodiscard]] int sendRequest(const Exchange& exchange, int serviceCode, const Request& request,
                                  const Ref<ServiceImpl>& service, const UserHandleImpl* identity,
                                  const ConnectionContext& connection, Callback callback, int* requestId);
    std::optional<Outcome> checkAnswer(const Exchange& exchange, RequestResult::Type type, int messageType) const;

    Outcome read(const apimsg::RegisterSubscriptionServiceResponse& response, const ServiceImpl& service,
                 const Exchange& exchange) const;
    Outcome read(const apimsg::RegisterResolveServiceResponse& response, const ServiceImpl& service,
                 const Exchange& exchange) const;
    Outcome read(const apimsg::RegisterRequestServiceResponse& response, const ServiceImpl& service,
                 const Exchange& exchange) const;

    qutl::ObjectCategory d_category;
    const std::shared_ptr<PlatformProxy> d_platformProxy;
    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
};

std::vector<apisc::RangeSet::Range> listRanges(const apisc::RangeSet& ranges);

}  // namespace Tarnwell
