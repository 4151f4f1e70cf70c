// A snapshot request template as the application holds it. When that lets go, the template ends: at once, or with the
// answer to its last request. Not when a forked child lets go of it. It may outlive its session.
#pragma once

#include <memory>

#include "qens_processutil.h"
#include "zrkapi_correlationregistry.h"
#include "zrkapi_handles.h"

namespace Tarnwell {

class SnapshotContext;
class SubscriptionManager;

class RequestTemplateImpl : public zrkapi_RequestTemplate {
public:
    RequestTemplateImpl(std::shared_ptr<SnapshotContext> context, std::weak_ptr<SubscriptionManager> manager);
    ~RequestTemplateImpl() override;

    // Enters the id into the session's registry, and has the next recap answer it. 0; or a code and the last error, for
    // an id in use or a template that has ended. Any thread may call it.
    [[nodiscard]] int sendRequest(const OwnedCorrelationId& id);
    bool hasEnded() const;

private:
    const qens::Process d_process;
    const std::shared_ptr<SnapshotContext> d_context;
    const std::weak_ptr<SubscriptionManager> d_manager;
    const std::shared_ptr<const Canceller> d_canceller;  // of its requests
};

}  // namespace Tarnwell
