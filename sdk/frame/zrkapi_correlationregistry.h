// The correlation ids that are in use in a session, each with the way to cancel what it stands for. Any thread may call
// it, under any lock.
#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "qormt_mutex.h"
#include "zrkapi_correlationid.h"

namespace Tarnwell {

// Cancels operations of one part of the session, which has one canceller for all of them. The ids have left the
// registry by then. The session calls it under its mutex, so that none of them gets into new use meanwhile.
using Canceller = std::function<void(std::span<const OwnedCorrelationId> ids)>;

class CorrelationRegistry {
public:
    struct Entry {
        OwnedCorrelationId id;
        std::shared_ptr<const Canceller> canceller;
    };

    // False, and no change, when the id is in use.
    [[nodiscard]] bool add(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller);
    // 0, or the code and the last error that tell the application so.
    [[nodiscard]] int enter(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller);

    // For an operation that has ended, with a copy of the id that was added. Does nothing when that has been taken out,
    // even if the application uses the same id again. So it may come late, or twice.
    void release(const OwnedCorrelationId& id);

    // For the application's cancel: whatever the id stands for now.
    std::optional<Entry> take(const CorrelationKey& id);

    bool contains(const CorrelationKey& id) const;
    size_t size() const;

private:
    using Entries = std::unordered_map<CorrelationKey, Entry, CorrelationKey::Hash>;

    mutable qormt::Mutex d_mutex;
    Entries d_entries GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
