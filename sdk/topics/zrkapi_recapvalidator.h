// Decides whether the recap messages of an event may be published: each answers a pending request for its topic, and
// fragments come in their order, also over several events.
#pragma once

#include <vector>

#include "qutl_log.h"
#include "zrkapi_pendingrecaprequestsmap.h"
#include "zrkapi_publishevent.h"

namespace Tarnwell {

struct RecapValidator {
    using Requests = std::vector<PendingRecapRequestsMap::Request>;  // for each message; null where it answers none

    // 0, and the requests are started, or are no longer pending; or a code and the last error, and nothing has changed.
    // The caller holds the subscriber manager's mutex.
    [[nodiscard]] static int accept(Requests* requests, const PublishMessageList& messages,
                                    PendingRecapRequestsMap* pending, const qutl::ObjectCategory& category);
};

}  // namespace Tarnwell
