// The correlation ids under which a provider's application is asked for recaps. They are POINTER ids with a manager, so
// the library learns when the last copy has gone: then the recap will never come, and a plain copy that the application
// still has stands for nothing. Any thread may copy and drop them, also when their session has gone.
#pragma once

#include <functional>
#include <memory>

#include "zrkapi_correlationid.h"
#include "zrkapi_pendingrecaprequestsmap.h"

namespace Tarnwell {

struct RecapCorrelationIdUtil {
    // The callback runs once, on the thread that drops the last copy, but not in a forked child. No other id of the
    // process has the key.
    static OwnedCorrelationId create(std::function<void(uint64_t key)> onLastCopyGone,
                                     std::weak_ptr<const PendingRecapRequestsMap> pendingRequests);

    static uint64_t key(const zrkapi_CorrelationId& id);  // 0 unless it is a POINTER id

    // Null for an id that wasn't made here, and when its last copy or the map has gone.
    static std::shared_ptr<const PendingRecapRequestsMap> pendingRequests(const zrkapi_CorrelationId& id);
};

}  // namespace Tarnwell
