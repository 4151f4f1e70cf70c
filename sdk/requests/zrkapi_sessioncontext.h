// What all parts of a session are given. A part keeps its own copy.
#pragma once

#include <memory>

#include "qenbb_blob.h"
#include "qenmt_timereventscheduler.h"
#include "zrkapi_adminserviceholder.h"
#include "zrkapi_correlationregistry.h"
#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_eventpublisher.h"
#include "zrkapi_platformproxy.h"
#include "zrkapi_requestprovider.h"
#include "zrkapi_serviceconnectionview.h"

namespace Tarnwell {

struct SessionContext {
    int sessionId = 0;  // no other session in the process has it
    std::shared_ptr<const AdminServiceHolder> adminServiceHolder;
    std::shared_ptr<qenbb::BlobBufferFactory> blobBufferFactory;
    std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler;
    Ref<EventDispatcherImpl> internalDispatcher;  // one thread, which never waits for the application
    EventPublisher statusPublisher;               // never drops; safe to call when the session is gone

    // The session enters an operation's id. The part that carries the operation out releases it, before the event that
    // ends it is published.
    std::shared_ptr<CorrelationRegistry> correlationRegistry;

    std::shared_ptr<PlatformProxy> platformProxy;
    std::shared_ptr<ServiceConnectionView> serviceConnectionView;
    std::shared_ptr<RequestProvider> requestProvider;
};

}  // namespace Tarnwell
