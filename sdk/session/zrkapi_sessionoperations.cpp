#include "zrkapi_sessionoperations.h"

#include <mutex>

#include "qormt_latch.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestmanager.h"
#include "zrkapi_servicemanagerimpl.h"

namespace Tarnwell {

// ---- Correlation ids

int SessionOperations::enter(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller) const {
    const int rc = registry().enter(id, std::move(canceller));
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_category, WARN)
        << (LogMessage() << "Duplicate correlation id").addAttribute(LabelUtil::correlationIdLabel(id));
    return rc;
}

int SessionOperations::begin(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller,
                             const std::function<int()>& operation) {
    const std::lock_guard guard(d_mutex);
    if (const int rc = enter(id, std::move(canceller))) return rc;
    const int rc = operation();
    if (rc != 0) registry().release(id);
    return rc;
}

int SessionOperations::cancel(std::span<const zrkapi_CorrelationId> ids) {
    ZRK_LOG_TO(d_category, DEBUG) << "Cancel " << ids.size() << " correlation IDs";
    if (const int rc = d_checkStarted()) return rc;

    std::vector<OwnedCorrelationId> taken;  // outlive the guard
    const std::lock_guard guard(d_mutex);
    std::shared_ptr<const Canceller> owner;  // of a run of ids, which it gets in one call
    size_t runStart = 0;
    const auto endRun = [&] {
        if (owner) (*owner)(std::span(taken).subspan(std::exchange(runStart, taken.size())));
    };
    for (const zrkapi_CorrelationId& id : ids) {
        std::optional<CorrelationRegistry::Entry> entry = registry().take(id);
        if (!entry) continue;
        if (entry->canceller != owner) endRun();
        owner = entry->canceller;
        taken.push_back(std::move(entry->id));
    }
    endRun();
    return 0;
}

// ---- Services and requests

int SessionOperations::openService(const std::string& name) {
    if (const int rc = d_checkStarted()) return rc;
    struct Outcome {
        qormt::Latch isKnown{1};
        int code = 0;
    };
    const auto outcome = std::make_shared<Outcome>();
    d_parts.serviceManager()->openService(name, CorrelationIdUtil::generate(),
                                          [outcome](const DetailedResult& result, const Ref<ServiceImpl>&) {
                                              outcome->code = result.code;
                                              outcome->isKnown.arrive();
                                          });
    outcome->isKnown.wait();
    return outcome->code;
}

int SessionOperations::openServiceAsync(const std::string& name, const OwnedCorrelationId& id) {
    if (const int rc = d_checkStarted()) return rc;
    ServiceManagerImpl& services = *d_parts.serviceManager();
    return begin(id, services.canceller(), [&] { return services.openService(name, id, nullptr), 0; });
}

int SessionOperations::sendRequest(const RequestImpl& request, const OwnedCorrelationId& id,
                                   Ref<UserHandleImpl> identity, Ref<EventQueueImpl> queue, std::string_view label) {
    if (const int rc = d_checkStarted()) return rc;
    RequestManager& requests = d_parts.requestManager();
    std::optional<uint64_t> route;
    std::vector<RequestPart> parts;
    const int refusal = requests.encode(&parts, request, label, route);
    const std::lock_guard guard(d_mutex);
    if (const int rc = registry().enter(id, requests.canceller())) return rc;  // is told first
    if (refusal != 0) return registry().release(id), refusal;
    return requests.send(std::move(parts), request, id, std::move(identity), std::move(queue));
}

}  // namespace Tarnwell
