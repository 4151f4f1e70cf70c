// What each correlation id of a session belongs to.
#pragma once

#include <memory>
#include <unordered_map>

#include "qormt_mutex.h"
#include "zrkapi_correlationid.h"

namespace Tarnwell {

template <class Entry>
class CorrelationRegistry {
public:
    // Returns 1, and changes nothing, when the id is registered already.
    [[nodiscard]] int add(const zrkapi_CorrelationId& id, std::shared_ptr<Entry> entry) {
        Registration registration{id, std::move(entry)};
        qormt::LockGuard guard(d_mutex);
        return d_registrations.try_emplace(id, std::move(registration)).second ? 0 : 1;
    }

    // Both return null when the id is not registered.
    std::shared_ptr<Entry> find(const zrkapi_CorrelationId& id) const {
        qormt::LockGuard guard(d_mutex);
        const auto found = d_registrations.find(id);
        return found == d_registrations.end() ? nullptr : found->second.entry;
    }
    std::shared_ptr<Entry> remove(const zrkapi_CorrelationId& id) {
        typename Registrations::node_type removed;  // outlives the guard: its id may call the application
        qormt::LockGuard guard(d_mutex);
        removed = d_registrations.extract(id);
        return removed ? std::move(removed.mapped().entry) : nullptr;
    }

private:
    struct Registration {
        OwnedCorrelationId id;
        std::shared_ptr<Entry> entry;
    };
    using Registrations = std::unordered_map<CorrelationKey, Registration, CorrelationKey::Hash>;

    mutable qormt::Mutex d_mutex;
    Registrations d_registrations GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
