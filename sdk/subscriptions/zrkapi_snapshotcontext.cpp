#include "zrkapi_snapshotcontext.h"

#include "qutl_log.h"
#include "zrkapi_errorutil.h"

namespace Tarnwell {
namespace {

enum Admission { WAITS, NEEDS_RECAP, REFUSED };

void trace(Admission admission) {
    ZRK_LOG_CATEGORY("zrkapi.session");
    ZRK_LOG(TRACE) << "addWaitingRequest has returned: " << int(admission);
}

}  // namespace

SnapshotContext::State SnapshotContext::state() const {
    qormt::LockGuard guard(d_mutex);
    return d_state;
}

int SnapshotContext::addWaitingRequest(bool* needsRecap, const OwnedCorrelationId& id,
                                       std::shared_ptr<const Canceller> canceller) {
    const auto registry = d_registry.lock();
    qormt::LockGuard guard(d_mutex);
    if (const int rc = registry ? registry->enter(id, std::move(canceller)) : 0) return rc;
    if (d_state == TERMINATED) {
        trace(REFUSED);
        if (registry) registry->release(id);
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Request template is in 'Terminated' state");
    }
    d_numbers[id] = ++d_lastNumber;
    d_waiting.emplace_hint(d_waiting.end(), d_lastNumber, id);
    *needsRecap = d_waiting.size() == 1 && d_state == AVAILABLE;
    trace(*needsRecap ? NEEDS_RECAP : WAITS);
    return 0;
}

void SnapshotContext::cancelRequests(std::span<const OwnedCorrelationId> ids) {
    qormt::LockGuard guard(d_mutex);
    for (const OwnedCorrelationId& id : ids) {
        const auto number = d_numbers.find(id);
        if (number == d_numbers.end()) continue;
        for (Queue* const queue : {&d_waiting, &d_pending}) {
            const auto request = queue->find(number->second);
            if (request == queue->end() || !request->second.isCopyOf(id)) continue;
            queue->erase(request);
            d_numbers.erase(number);
            break;
        }
    }
}

void SnapshotContext::forget(const OwnedCorrelationId& id) {
    cancelRequests({&id, 1});
    if (const auto registry = d_registry.lock()) registry->release(id);
}

bool SnapshotContext::makeAvailable() {
    qormt::LockGuard guard(d_mutex);
    if (d_state != PENDING) return false;
    d_state = AVAILABLE;
    return true;
}

bool SnapshotContext::makePending() {
    qormt::LockGuard guard(d_mutex);
    if (d_state != AVAILABLE) return false;
    d_state = PENDING;
    d_waiting.merge(d_pending);
    return true;
}

SnapshotContext::Requests SnapshotContext::answer(bool isFirstFragment, bool isLastFragment) {
    qormt::LockGuard guard(d_mutex);
    if (isFirstFragment) d_pending.merge(d_waiting);
    if (isLastFragment) return release({&d_pending});
    Requests ids;
    for (const auto& [number, id] : d_pending) ids.push_back(id);
    return ids;
}

SnapshotContext::Requests SnapshotContext::takeWaitingRequests() {
    qormt::LockGuard guard(d_mutex);
    return release({&d_waiting});
}

SnapshotContext::Requests SnapshotContext::terminate() {
    qormt::LockGuard guard(d_mutex);
    d_state = TERMINATED;
    return release({&d_waiting, &d_pending});
}

void SnapshotContext::markReleased() {
    qormt::LockGuard guard(d_mutex);
    d_isReleased = true;
}

bool SnapshotContext::isIdle() const {
    qormt::LockGuard guard(d_mutex);
    return d_isReleased && d_state != TERMINATED && d_waiting.empty() && d_pending.empty();
}

SnapshotContext::Requests SnapshotContext::release(std::initializer_list<Queue*> queues) {
    const auto registry = d_registry.lock();
    Requests ids;
    for (Queue* const queue : queues) {
        for (auto& [number, id] : *queue) {
            if (registry) registry->release(id);
            d_numbers.erase(id);
            ids.push_back(std::move(id));
        }
        queue->clear();
    }
    return ids;
}

}  // namespace Tarnwell
