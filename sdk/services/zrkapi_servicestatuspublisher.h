// Tells the application how openings and registrations go, in events of the type SERVICE_STATUS.
#pragma once

#include "qutl_log.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

// Any thread may call it, also under locks of its own.
class ServiceStatusPublisher {
public:
    // A server that a service has gained or lost, and those that it has now.
    struct Availability {
        std::string serviceName;
        std::optional<ConnectionContext> added, removed;
        std::vector<ConnectionContext> servers;
    };

    ServiceStatusPublisher(const SessionContext& context, const qutl::CategoryHolder& category);

    // Releases the id first: the application may use it again when it sees the event.
    void publishOutcome(AdminMessageType success, AdminMessageType failure, const std::string& serviceName,
                        const DetailedResult& result, const OwnedCorrelationId& id) const;
    void publishDeregistered(const std::string& serviceName) const;
    void publishAvailability(std::span<const Availability> changes) const;  // in one event, if there are any

private:
    void publish(const Ref<MessageImpl>& message, const std::string& serviceName) const;
    Ref<MessageImpl> createServiceAvailabilityInfo(const Availability& change) const;
    void setServer(FieldImpl* elements, const char* name, const ConnectionContext& connection) const;

    const SessionContext d_context;
    const qutl::CategoryHolder& d_category;
};

}  // namespace Tarnwell
