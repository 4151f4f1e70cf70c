// Gives the network's requests to a provider's application, and sends its responses back. A request is open until its
// final response; or until it is cancelled, its connection is lost or its service deregistered, which the application
// learns by one "RequestFailure". Nothing times out.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>

#include "qutl_log.h"
#include "zrkapi_providercontext.h"
#include "zrkapi_publishevent.h"
#include "zrkapi_requester.h"

namespace Tarnwell {

// Whether somebody may have these topics, and under which names.
struct PermissionRequest {
    std::vector<std::string> topics;
    std::optional<int> uuid = {}, applicationId = {}, seatType = {};
    std::optional<std::string> userName = {}, appName = {}, serviceName = {}, deviceAddress = {};
};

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
};

}  // namespace Tarnwell
