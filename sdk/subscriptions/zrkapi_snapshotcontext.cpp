#include "zrkapi_snapshotcontext.h"

#include <algorithm>
#include <unordered_map>

#include "qutl_log.h"
#include "zrkapi_errorutil.h"

namespace Tarnwell {
namespace {

enum Admission { WAITS, NEEDS_RECAP, REFUSED };

void trace(Admission admission) {
    ZRK_LOG_CATEGORY("zrkapi.session");
    ZRK_LOG(TRACE) << "addWaitingRequest has returned: " << int(admission);
}

void moveToEnd(SnapshotContext::Requests* from, SnapshotContext::Requests* to) {
    std::ranges::move(*from, std::back_inserter(*to));
    from->clear();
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
        release({id});
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Request template is in 'Terminated' state");
    }
    d_waiting.push_back(id);
    *needsRecap = d_waiting.size() == 1 && d_state == AVAILABLE;
    trace(*needsRecap ? NEEDS_RECAP : WAITS);
    return 0;
}

void SnapshotContext::cancelRequests(std::span<const OwnedCorrelationId> ids) {
    std::unordered_map<CorrelationKey, const OwnedCorrelationId*, CorrelationKey::Hash> cancelled;
    for (const OwnedCorrelationId& id : ids) cancelled.emplace(id, &id);
    const auto isCancelled = [&](const OwnedCorrelationId& id) {
        const auto found = cancelled.find(id);
        return found != cancelled.end() && found->second->isCopyOf(id);
    };
    qormt::LockGuard guard(d_mutex);
    std::erase_if(d_waiting, isCancelled);
    std::erase_if(d_pending, isCancelled);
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
    moveToEnd(&d_waiting, &d_pending);
    std::swap(d_waiting, d_pending);
    return true;
}

SnapshotContext::Requests SnapshotContext::answer(bool isFirstFragment, bool isLastFragment) {
    qormt::LockGuard guard(d_mutex);
    if (isFirstFragment) moveToEnd(&d_waiting, &d_pending);
    return isLastFragment ? release(std::exchange(d_pending, {})) : d_pending;
}

SnapshotContext::Requests SnapshotContext::takeWaitingRequests() {
    qormt::LockGuard guard(d_mutex);
    return release(std::exchange(d_waiting, {}));
}

SnapshotContext::Requests SnapshotContext::terminate() {
    qormt::LockGuard guard(d_mutex);
    d_state = TERMINATED;
    moveToEnd(&d_pending, &d_waiting);
    return release(std::exchange(d_waiting, {}));
}

void SnapshotContext::markReleased() {
    qormt::LockGuard guard(d_mutex);
    d_isReleased = true;
}

bool SnapshotContext::isIdle() const {
    qormt::LockGuard guard(d_mutex);
    return d_isReleased && d_state != TERMINATED && d_waiting.empty() && d_pending.empty();
}

SnapshotContext::Requests SnapshotContext::release(Requests ids) const {
    if (const auto registry = d_registry.lock()) {
        for (const OwnedCorrelationId& id : ids) registry->release(id);
    }
    return ids;
}

}  // namespace Tarnwell
