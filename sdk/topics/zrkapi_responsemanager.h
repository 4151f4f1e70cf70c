// Gives the network's requests to a provider's application, and sends its responses back. A request is open until its
// final response; or until it is cancelled, its connection is lost or its service deregistered, which the application
// learns by one "RequestFailure". Nothing times out.
#pragma once

#include <map>
#include <memory>
#include <unordered_map>

#include "qutl_log.h"
#include "zrkapi_permissionutil.h"
#include "zrkapi_providercontext.h"
#include "zrkapi_publishevent.h"
#include "zrkapi_requester.h"

namespace Tarnwell {

// Any thread may call it, with no lock held. Only sendResponse may wait.
class ResponseManager : public std::enable_shared_from_this<ResponseManager> {
public:
    explicit ResponseManager(const ProviderContext& context);

    // The element has been decoded as the operation of that service says.
    void processServiceRequest(std::shared_ptr<IElement> request, const Ref<ServiceImpl>& service,
                               const ServiceImplOperation& operation, Requester requester);
    void processPermissionRequest(PermissionRequest request, int serviceCode, Requester requester);

    void cancelRequest(const Requester& requester);
    void connectionDown(const ConnectionContext& connection);
    void serviceDeregistered(const Ref<ServiceImpl>& service);

    // 0, or a code, and the request stays as it was. Then waits while too much output waits on that connection.
    [[nodiscard]] int sendResponse(const EventImpl* event, bool isPartial);

private:
    struct OpenRequest {
        OwnedCorrelationId id;
        Requester requester;
        Ref<ServiceImpl> service;
        const ServiceImplOperation* operation = nullptr;  // null for a permission request
        PermissionUtil::Topics unanswered = {};
    };
    // By connection and first context word. Requests with an equal key stand in the order of their coming.
    using Key = std::pair<ConnectionContext, int32_t>;
    using Requests = std::multimap<Key, OpenRequest>;

    static Key keyOf(const Requester& requester);

    void handlePermissionRequest(const PermissionRequest& request, int serviceCode, const Requester& requester);
    void open(OpenRequest request, Ref<MessageImpl> message) REQUIRES(d_mutex);
    Requests::iterator find(const OwnedCorrelationId& id) REQUIRES(d_mutex);
    Requests::iterator close(Requests::iterator request) REQUIRES(d_mutex);  // both return the next one
    Requests::iterator cancel(Requests::iterator request, const char* description) REQUIRES(d_mutex);

    // These give the connection that the response has gone to.
    int sendServiceResponse(const OutResponseEventImpl& event, bool isPartial, ConnectionContext* connection);
    int sendPermissionResponse(MessageImpl& message, bool isPartial, ConnectionContext* connection);
    int sendResolveResponse(const apimsg::ResolveResponse& response, const OpenRequest& request, bool isPartial) const;
    int send(const OpenRequest& request, int messageType, const qenbb::Blob& payload, bool isPartial) const;
    int refuse(const char* text, const OwnedCorrelationId* id = nullptr) const;

    const ProviderContext d_context;
    qutl::ObjectCategory d_category;

    // Events are published and packets handed over under it, so that they keep the order of what they tell.
    qormt::Mutex d_mutex;
    Requests d_requests GUARDED_BY(d_mutex);
    std::unordered_map<CorrelationKey, Requests::iterator, CorrelationKey::Hash> d_requestsById GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
