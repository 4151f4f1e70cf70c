// ADMIN_DATA packets: ticks by which the network tells the subscribers of a stream about its state.
#pragma once

#include <vector>

#include "zrkapi_subscriptiondataeventimpl.h"

namespace Tarnwell {

struct AdminDataUtil {
    // A status event for each message, of the type that the administrative service names for it. The data event has
    // taken its lists. Call it with no lock held.
    static std::vector<Ref<EventImpl>> createEvents(SubscriptionDataEventImpl* data);
};

}  // namespace Tarnwell
