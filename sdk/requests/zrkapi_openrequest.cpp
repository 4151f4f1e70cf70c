#include "zrkapi_openrequest.h"

namespace Tarnwell {

OpenRequest::~OpenRequest() {
    if (d_isKnownToQueue) d_queue->removePendingRequest(this);
}

void OpenRequest::cancelOnPurge(std::function<void()> cancel) {
    if (!d_queue) return;
    d_isKnownToQueue = true;
    d_queue->addPendingRequest(this, std::move(cancel));
}

int OpenRequest::send(const SessionContext& context, std::span<const RequestPart> parts, RequestSettings settings,
                      RequestProvider::ResponseCallback callback, std::function<void()> onPurged) {
    if (d_queue) {
        cancelOnPurge([weakSelf = weak_from_this(), weakProvider = std::weak_ptr(context.requestProvider),
                       registry = context.correlationRegistry, onPurged = std::move(onPurged)] {
            const auto self = weakSelf.lock();
            if (!self) return;
            self->d_isPurged = true;
            if (const auto provider = weakProvider.lock()) provider->cancelRequest(self->id);
            registry->release(self->id);
            onPurged();
        });
    }
    settings.retryOnFailover = true;
    if (context.requestProvider->send(parts, id, std::move(callback), settings) != 0) return -1;
    if (d_isPurged) context.requestProvider->cancelRequest(id);  // maybe before the provider knew it
    return 0;
}

std::shared_ptr<const Canceller> OpenRequest::makeCanceller(const SessionContext& context) {
    return std::make_shared<Canceller>(
        [weakProvider = std::weak_ptr(context.requestProvider)](std::span<const OwnedCorrelationId> ids) {
            const auto provider = weakProvider.lock();
            if (!provider) return;
            for (const OwnedCorrelationId& id : ids) provider->cancelRequest(id);
        });
}

void OpenRequest::publish(const SessionContext& context, Ref<EventImpl> event, bool isLast) const {
    if (d_isKnownToQueue) {
        d_queue->pushBackFor(this, std::move(event), isLast);
    } else if (d_queue) {
        d_queue->pushBack(std::move(event));
    } else {
        context.statusPublisher(std::move(event));
    }
}

}  // namespace Tarnwell
