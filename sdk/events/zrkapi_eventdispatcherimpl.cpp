#include "zrkapi_eventdispatcherimpl.h"

#include <algorithm>
#include <climits>

#include "zrkapi_export.h"

namespace Tarnwell {

EventDispatcherImpl::EventDispatcherImpl(int numThreads)
    : d_maxThreads(std::max(numThreads, 1)), d_threads({}, 0, d_maxThreads, 10'000) {
    (void)d_threads.start();  // needs no thread yet, so it can't fail
}

EventDispatcherImpl::~EventDispatcherImpl() {
    d_queues.stop();
    d_threads.stop();
}

int EventDispatcherImpl::start() {
    if (!d_isStarted) d_process = qens::Process();
    if (d_threads.keepThread() != 0 || d_queues.start() != 0) return -1;
    d_isStarted = true;
    return 0;
}

int EventDispatcherImpl::stop() {
    if (isInherited()) return 0;
    if (isOwnThread()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Event Dispatcher cannot be stopped by one of its own threads");
    }
    if (d_isStarted.exchange(false)) {
        d_queues.stop();
        return 0;
    }
    d_queues.drain();  // another thread may be stopping it just now
    return 1;
}

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_EventDispatcher* zrkapi_EventDispatcher_create(size_t numThreads) {
    return exported([&]() -> zrkapi_EventDispatcher* {
        return make<EventDispatcherImpl>(static_cast<int>(std::min<size_t>(numThreads, INT_MAX))).detach();
    });
}

void zrkapi_EventDispatcher_destroy(zrkapi_EventDispatcher* dispatcher) {
    if (dispatcher && !static_cast<EventDispatcherImpl*>(dispatcher)->isInherited()) dispatcher->release();
}

int zrkapi_EventDispatcher_start(zrkapi_EventDispatcher* dispatcher) {
    if (int rc = nonNull({{dispatcher, "Null Event Dispatcher"}})) return rc;
    return exported([&] { return static_cast<EventDispatcherImpl*>(dispatcher)->start(); });
}

int zrkapi_EventDispatcher_stop(zrkapi_EventDispatcher* dispatcher) {
    if (int rc = nonNull({{dispatcher, "Null Event Dispatcher"}})) return rc;
    return exported([&] { return static_cast<EventDispatcherImpl*>(dispatcher)->stop(); });
}

int zrkapi_EventDispatcher_dispatchEvents(zrkapi_EventDispatcher*) { return 0; }
