// What the managers of a provider session are given. Each keeps its own copy.
#pragma once

#include "zrkapi_deferredrequestmanager.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_topicimplregistry.h"

namespace Tarnwell {

struct ProviderContext : SessionContext {
    std::shared_ptr<ServiceManager> serviceManager;
    std::shared_ptr<ServiceRegistrar> serviceRegistrar;
    std::shared_ptr<DeferredRequestManager> deferredRequestManager;
    std::shared_ptr<TopicImplRegistry> topicRegistry;
};

}  // namespace Tarnwell
