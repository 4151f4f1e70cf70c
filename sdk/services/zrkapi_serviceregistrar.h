// Offers a provider's services to the network, and keeps them offered on every connection.
#pragma once

#include <span>

#include "zrkapi_connectioncontext.h"
#include "zrkapi_correlationregistry.h"
#include "zrkapi_servicemanager.h"

namespace Tarnwell {

// Any thread may call it. Names count in any letter case.
class ServiceRegistrar {
public:
    using Completion = ServiceManager::Completion;  // may have a service after a failure too
    using Deregistered = std::function<void(const Ref<ServiceImpl>&)>;
    using Range = apisc::RangeSet::Range;  // of sub-service codes, with their priority

    // Told how each registration has ended on each connection: on the thread that read the answer, with no lock held,
    // after the completion and before the next packet is handled.
    using RegistrationHook =
        std::function<void(const DetailedResult&, const Ref<ServiceImpl>&, const ConnectionContext&)>;

    virtual ~ServiceRegistrar() = default;

    // Ends exactly once: the id is released from the session's registry, if it is there; "ServiceRegistered" or
    // "ServiceRegisterFailure" is published; the completion, if there is one, runs with no lock held. That is on the
    // thread that has the outcome, and inside this call once the session is stopped. The identity may be null.
    virtual void registerService(const std::string& name, const Ref<UserHandleImpl>& identity,
                                 const OwnedCorrelationId& id, const ServiceRegistrationOptionsImpl& options,
                                 Completion completion) = 0;

    // What the ids of registrations are entered with in the session's registry.
    virtual std::shared_ptr<const Canceller> canceller() const = 0;

    // 0; or 1, without a last error, when nothing was registered or being registered. Inside the call and with no lock
    // held, registrations under way fail; then the function gets the service, if that was held as a registered one;
    // then "ServiceDeregistered" is published.
    virtual int deregisterService(const std::string& name, const Deregistered& onDeregistered) = 0;
    // The result for the last of the identity's services; 0 when it has none.
    virtual int deregisterAllServices(const UserHandleImpl* identity, const Deregistered& onDeregistered) = 0;

    // 0, or a code and the last error. The priorities of ranges to deactivate don't count.
    [[nodiscard]] virtual int sendSubServiceCodeStatus(const std::string& name, std::span<const Range> activate,
                                                       std::span<const Range> deactivate) = 0;

    // ---- These call nobody: the caller may hold locks of its own.

    // Null for none. Resolution ids count only where their part is registered.
    virtual Ref<ServiceImpl> findRegisteredServiceById(int serviceId) const = 0;
    // Whether the server has accepted a part of a registration, and not yet its last one.
    virtual bool isPartlyRegisteredOn(std::string_view name, const ConnectionContext& connection) const = 0;
    // The service of which it has so accepted the part with that resolution id; else empty.
    virtual std::string serviceNameForResolutionId(int serviceId, const ConnectionContext& connection) const = 0;
};

}  // namespace Tarnwell
