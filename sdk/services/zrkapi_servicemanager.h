// Turns the name of a service into the service: fetches its definition, builds it and holds it.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "zrkapi_correlationid.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

// Tells of the instances of a server's cluster. Sessions open it for themselves, and programs hear nothing of it.
inline constexpr std::string_view CLUSTER_SERVICE_NAME = "//zrk/apiclstr";

// Any thread may call it.
class ServiceManager {
public:
    using Completion = std::function<void(const DetailedResult&, const Ref<ServiceImpl>&)>;  // null after a failure

    enum Version { NEWEST, ANY };  // ANY is content with one that another opening is fetching already

    virtual ~ServiceManager() = default;

    // Ends exactly once: the id is released from the session's registry, if it is there; "ServiceOpened" or
    // "ServiceOpenFailure" is published; the completion, if there is one, runs with no lock held. That is on the thread
    // that has the outcome, and inside this call once the manager is stopped: hold no lock that the completion takes.
    virtual void openService(const std::string& name, const OwnedCorrelationId& id, Completion completion,
                             Version version = NEWEST) = 0;

    // Of the services that are opened or registered, in the order of their names. Null for none. Under any lock.
    virtual Ref<ServiceImpl> findService(std::string_view name) const = 0;
    virtual Ref<ServiceImpl> findServiceById(int serviceId) const = 0;

    // The same for an application, which takes no reference: the service stays as long as the manager.
    virtual ServiceImpl* lendService(std::string_view name) = 0;
};

}  // namespace Tarnwell
