// Decides whether the recap messages of an event may be published: each answers a pending request for its topic, and
// fragments come in their order, also over several events.
#pragma once

#include <vector>

#include "qutl_log.h"
#include "zrkapi_pendingrecaprequestsmap.h"
#include "zrkapi_publication.h"

namespace Tarnwell {

struct RecapValidator {
    using Requests = std::vector<PendingRecapRequestsMap::Request>;  // for each message; null where it answers none

    // The caller of both holds the subscriber manager's mutex.

    // 0, or a code and the last error. Notes at the requests whether their recaps can be encoded.
    [[nodiscard]] static int check(Requests* requests, const PublishMessageList& messages,
                                   const PendingRecapRequestsMap& pending, const qutl::ObjectCategory& category);
    // After the sending: the requests whose recaps have left are started, or no longer pending.
    static void settle(const Requests& requests, const PublishMessageList& messages, const Publication& publication,
                       PendingRecapRequestsMap* pending);
};

}  // namespace Tarnwell
