// A server passes on subscriptions and requests as soon as it has accepted one part of a service. This holds such work
// until the service's last part is registered on that connection. Work that is dropped gets no notice.
#pragma once

#include <map>

#include "qormt_mutex.h"
#include "qutl_log.h"
#include "zrkapi_serviceregistrar.h"
#include "zrkapi_serviceregistry.h"

namespace Tarnwell {

// Any thread may call it. Jobs run, and are destroyed, inside these calls, with no lock of the manager held.
class DeferredRequestManager {
public:
    using Job = std::function<void()>;

    DeferredRequestManager(std::shared_ptr<const ServiceRegistrar> registrar, int sessionId);

    // Runs the job at once unless the service is partly registered on the connection.
    void deferRequest(Job job, const std::string& serviceName, const ConnectionContext& connection);

    // For the registrar's hook. The jobs run in the order of their coming, or are dropped after a failure.
    void serviceRegistered(const DetailedResult& result, const Ref<ServiceImpl>& service,
                           const ConnectionContext& connection);

    void discardRequests(std::string_view serviceName);
    void connectionDown(const ConnectionContext& connection);

private:
    using Jobs = std::vector<std::unique_ptr<Job>>;  // the log knows them by their addresses
    using JobsByConnection = std::map<ConnectionContext, Jobs>;

    Jobs take(std::string_view serviceName, const ConnectionContext& connection);

    qutl::ObjectCategory d_category;
    const std::shared_ptr<const ServiceRegistrar> d_registrar;

    qormt::Mutex d_mutex;  // before the registrar's
    std::map<std::string, JobsByConnection, IsBeforeInAnyCase> d_jobs GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
