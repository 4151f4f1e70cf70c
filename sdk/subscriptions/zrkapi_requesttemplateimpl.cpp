#include "zrkapi_requesttemplateimpl.h"

#include "zrkapi_export.h"
#include "zrkapi_snapshotcontext.h"
#include "zrkapi_subscriptionmanager.h"

namespace Tarnwell {
namespace {

void endIfIdle(const SnapshotContext& context, const std::weak_ptr<SubscriptionManager>& weakManager) {
    if (!context.isIdle()) return;
    if (const auto manager = weakManager.lock()) manager->cancelSubscription({&context.statusCorrelationId(), 1});
}

}  // namespace

RequestTemplateImpl::RequestTemplateImpl(std::shared_ptr<SnapshotContext> context,
                                         std::weak_ptr<SubscriptionManager> manager)
    : d_context(std::move(context)),
      d_manager(std::move(manager)),
      d_canceller(std::make_shared<Canceller>(
          [weakContext = std::weak_ptr(d_context), manager = d_manager](std::span<const OwnedCorrelationId> ids) {
              const auto context = weakContext.lock();
              if (!context) return;
              context->cancelRequests(ids);
              endIfIdle(*context, manager);
          })) {}

RequestTemplateImpl::~RequestTemplateImpl() {
    if (!d_process.isCurrent()) return;
    d_context->markReleased();
    exported([&] { endIfIdle(*d_context, d_manager); });
}

int RequestTemplateImpl::sendRequest(const OwnedCorrelationId& id) {
    try {
        bool needsRecap = false;
        if (const int rc = d_context->addWaitingRequest(&needsRecap, id, d_canceller)) return rc;
        if (const auto manager = needsRecap ? d_manager.lock() : nullptr) {
            manager->requestRecap(d_context->statusCorrelationId());
        }
        return 0;
    } catch (...) {
        d_context->forget(id);
        throw;
    }
}

bool RequestTemplateImpl::hasEnded() const { return d_context->state() == SnapshotContext::TERMINATED; }

}  // namespace Tarnwell

using namespace Tarnwell;

int zrkapi_RequestTemplate_addRef(zrkapi_RequestTemplate* requestTemplate) {
    if (int rc = nonNull({{requestTemplate, "Null Request Template"}})) return rc;
    requestTemplate->addRef();
    return 0;
}

int zrkapi_RequestTemplate_release(zrkapi_RequestTemplate* requestTemplate) {
    if (requestTemplate) requestTemplate->release();
    return 0;
}
