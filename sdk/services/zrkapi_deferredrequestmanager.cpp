#include "zrkapi_deferredrequestmanager.h"

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

DeferredRequestManager::DeferredRequestManager(std::shared_ptr<const ServiceRegistrar> registrar, int sessionId)
    : d_registrar(std::move(registrar)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.deferredrequestmanager", sessionId);
}

void DeferredRequestManager::deferRequest(Job job, const std::string& serviceName,
                                          const ConnectionContext& connection) {
    LockGuard guard(d_mutex);
    if (!d_registrar->isPartlyRegisteredOn(serviceName, connection)) {
        guard.unlock();
        return job();
    }
    const void* address = d_jobs[serviceName][connection].emplace_back(std::make_unique<Job>(std::move(job))).get();
    ZRK_LOG_TO(d_category, DEBUG) << "Deferring request " << address << " because service " << serviceName
                                  << " is not fully registered.";
}

void DeferredRequestManager::serviceRegistered(const DetailedResult& result, const Ref<ServiceImpl>& service,
                                               const ConnectionContext& connection) {
    if (!service) {
        ZRK_LOG_TO(d_category, INFO) << "Received service registration without any service. "
                                        "Will not be able to find deferred requests if any";
        return;
    }
    const std::string& name = service->name.string();
    const Jobs jobs = take(name, connection);
    if (jobs.empty()) {
        ZRK_LOG_TO(d_category, TRACE) << "No deferred requests found for service " << name;
    } else if (result.code != 0) {
        ZRK_LOG_TO(d_category, TRACE) << "Ignoring " << jobs.size() << " deferred requests for service " << name;
    } else {
        for (const std::unique_ptr<Job>& job : jobs) {
            ZRK_LOG_TO(d_category, DEBUG) << "Executing request " << static_cast<const void*>(job.get());
            (*job)();
        }
    }
}

DeferredRequestManager::Jobs DeferredRequestManager::take(std::string_view serviceName,
                                                          const ConnectionContext& connection) {
    LockGuard guard(d_mutex);
    const auto found = d_jobs.find(serviceName);
    if (found == d_jobs.end()) return {};
    const auto taken = found->second.extract(connection);
    if (found->second.empty()) d_jobs.erase(found);
    return taken ? std::move(taken.mapped()) : Jobs();
}

void DeferredRequestManager::discardRequests(std::string_view serviceName) {
    JobsByConnection dropped;
    LockGuard guard(d_mutex);
    if (const auto found = d_jobs.find(serviceName); found != d_jobs.end()) {
        dropped = std::move(d_jobs.extract(found).mapped());
    }
}

void DeferredRequestManager::connectionDown(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << connection << " --> ConnectionDown";
    std::vector<JobsByConnection::node_type> dropped;
    LockGuard guard(d_mutex);
    for (auto& [name, jobs] : d_jobs) dropped.push_back(jobs.extract(connection));
    std::erase_if(d_jobs, [](const auto& entry) { return entry.second.empty(); });
}

}  // namespace Tarnwell
