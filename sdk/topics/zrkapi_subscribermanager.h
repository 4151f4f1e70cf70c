// Knows which connection subscribes to which topic of a provider: answers the network's subscription requests, tells
// the application of them, and carries ticks and recaps to the connections that want them.
#pragma once

#include <memory>

#include "apimsg_subscription.h"
#include "zrkapi_providercontext.h"
#include "zrkapi_publishevent.h"
#include "zrkapi_requester.h"

namespace Tarnwell {

// Any thread may call it. Only publish may wait. It has the session's tick cache and pending recaps.
class SubscriberManager : public std::enable_shared_from_this<SubscriberManager> {
public:
    explicit SubscriberManager(const ProviderContext& context);

    // ---- From the network. Each topic of a request gets a reply of its own.

    void handleSubscriptionRequest(const apimsg::SubscriptionRequest& request, const Requester& requester);
    void handleResubscriptionRequest(const apimsg::ResubscriptionRequest& request, const Requester& requester);
    void handleUnsubscriptionRequest(const apimsg::DesubscriptionRequest& request, const Requester& requester);
    void handleConnectionDown(const ConnectionContext& connection);

    // ---- From the application

    // Sends one packet to each connection that a message is for, then waits while too much output waits on these. 0; 1
    // with the last error, and nothing sent, when a recap is refused; or the code of a packet that is too large.
    [[nodiscard]] int publish(const PublishEventImpl& event);

    void handleServiceDeregistered(const Ref<ServiceImpl>& service);
};

}  // namespace Tarnwell
