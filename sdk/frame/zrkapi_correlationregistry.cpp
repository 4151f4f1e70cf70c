#include "zrkapi_correlationregistry.h"

#include "qormt_spinninglockguard.h"
#include "zrkapi_errorutil.h"

namespace Tarnwell {

using qormt::LockGuard;
using qormt::SpinningLockGuard;

bool CorrelationRegistry::add(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller) {
    Entry entry{id, std::move(canceller)};
    SpinningLockGuard guard(d_mutex);
    return d_entries.try_emplace(id, std::move(entry)).second;
}

int CorrelationRegistry::enter(const OwnedCorrelationId& id, std::shared_ptr<const Canceller> canceller) {
    if (add(id, std::move(canceller))) return 0;
    return fail(ZRKAPI_ERROR_DUPLICATE_CORRELATIONID, "Duplicate correlation id: %s",
                CorrelationIdUtil::print(id).c_str());
}

void CorrelationRegistry::release(const OwnedCorrelationId& id) {
    Entries::node_type released;  // outlives the guard, with its canceller
    SpinningLockGuard guard(d_mutex);
    const auto found = d_entries.find(id);
    if (found != d_entries.end() && found->second.id.isCopyOf(id)) released = d_entries.extract(found);
}

std::optional<CorrelationRegistry::Entry> CorrelationRegistry::take(const CorrelationKey& id) {
    LockGuard guard(d_mutex);
    auto taken = d_entries.extract(id);
    return taken ? std::optional(std::move(taken.mapped())) : std::nullopt;
}

bool CorrelationRegistry::contains(const CorrelationKey& id) const {
    LockGuard guard(d_mutex);
    return d_entries.contains(id);
}

size_t CorrelationRegistry::size() const {
    LockGuard guard(d_mutex);
    return d_entries.size();
}

}  // namespace Tarnwell
