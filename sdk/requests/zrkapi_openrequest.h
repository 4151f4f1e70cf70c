// One of the application's requests while it is open: its id, and where its events go. That is the queue that it has
// named, or the session's.
#pragma once

#include <atomic>

#include "zrkapi_eventqueueimpl.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

class OpenRequest : public std::enable_shared_from_this<OpenRequest> {
public:
    OpenRequest(const OwnedCorrelationId& id, Ref<EventQueueImpl> queue) : id(id), d_queue(std::move(queue)) {}
    ~OpenRequest();

    // Before its first event. A purge of its queue calls the function, and no event of the request comes after that.
    void cancelOnPurge(std::function<void()> cancel);

    // Sends it through the provider, to wait for a connection as long as it takes; 0, or -1 and no callback. The
    // callback must hold this object. A purge cancels the request, releases its id, and then calls onPurged, while it
    // holds this object.
    [[nodiscard]] int send(const SessionContext& context, std::span<const RequestPart> parts, RequestSettings settings,
                           RequestProvider::ResponseCallback callback, std::function<void()> onPurged);
    static std::shared_ptr<const Canceller> makeCanceller(const SessionContext& context);  // of those sent so

    void publish(const SessionContext& context, Ref<EventImpl> event, bool isLast) const;
    bool hasOwnQueue() const { return d_queue != nullptr; }

    const OwnedCorrelationId id;

private:
    const Ref<EventQueueImpl> d_queue;
    bool d_isKnownToQueue = false;
    std::atomic<bool> d_isPurged{false};
};

}  // namespace Tarnwell
