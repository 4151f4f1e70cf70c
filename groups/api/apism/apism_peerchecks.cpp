/*
 * Keeps the open checks in a catalog, and whoever removes an entry from it ends the check: an
 * answer, the time-out, withdraw() or the destructor. A handle can be removed only once, so of two
 * that race the later one finds nothing and makes no callback. The time-out shares the catalog and
 * doesn't refer to this object, so it may still run after the destructor.
 */
#include "apism_peerchecks.h"

#include <utility>
#include <vector>

#include "qutl_log.h"

namespace Tarnwell::apism {

PeerChecks::~PeerChecks() {
    std::vector<RequestContext> open;
    d_open->removeAll(&open);
    for (const RequestContext& check : open) {
        if (check.cancelTimeout) check.cancelTimeout(false);
        check.callback(SESSION_DESTROYED);
    }
}

int PeerChecks::add(Callback callback, const Scheduler& scheduler, std::chrono::milliseconds timeout) {
    ZRK_LOG_CATEGORY("apisession.checkPeer");
    // The entry comes first, since the time-out needs its handle and may run before schedule()
    // returns. Until replace() brings the cancel function an answer finds none, hence the tests
    // for it.
    const int handle = d_open->add({callback, nullptr});
    if (handle == 0) {
        ZRK_LOG(ERROR) << "Failed to add RequestContext to catalog";
        return 0;
    }
    Scheduler::Cancel cancel = scheduler.schedule(timeout, [open = d_open, handle] {
        ZRK_LOG_CATEGORY("apisession.checkPeerResponseTimeoutCb");
        RequestContext check;
        if (open->remove(handle, &check) != 0) {
            ZRK_LOG(ERROR) << "Unable to find request context with handle: " << handle;
            return;
        }
        ZRK_LOG(DEBUG) << "checkPeer timedout! No Alive response received within the timeout";
        check.callback(TIMED_OUT);
    });
    // The check stays open without a timer, until an answer, withdraw() or the destructor ends it.
    if (!cancel) ZRK_LOG(WARN) << "Error scheduling request timeout event";
    d_open->replace(handle, {std::move(callback), std::move(cancel)});
    return handle;
}

void PeerChecks::onAnswer(int handle) {
    ZRK_LOG_CATEGORY("ApiSession::validatePacket");
    ZRK_LOG(DEBUG) << "AliveResponse for ContextId: " << handle;
    RequestContext check;
    if (d_open->remove(handle, &check) != 0) {
        ZRK_LOG(ERROR) << "Unable to remove request context for handle: " << handle;
        return;
    }
    if (check.cancelTimeout) {
        const int rc = check.cancelTimeout(false);
        ZRK_LOG(DEBUG) << "Removing timerEvent: " << handle << " ret: " << rc;
    }
    check.callback(ANSWERED);
}

bool PeerChecks::withdraw(int handle) {
    RequestContext check;
    if (d_open->remove(handle, &check) != 0) return false;
    if (check.cancelTimeout) check.cancelTimeout(false);
    return true;
}

}  // namespace Tarnwell::apism
