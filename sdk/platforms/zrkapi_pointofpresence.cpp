/*
 * Keeps router ids in a copy-on-write list and in a two-way map to connections, each object behind
 * its own mutex. A change to the list replaces the whole vector, so readers hold the lock only to
 * take a pointer and then iterate without it.
 */
#include "zrkapi_pointofpresence.h"

namespace Tarnwell {

using qormt::LockGuard;

void PointOfPresenceIdList::add(const PointOfPresenceId& id) {
    LockGuard guard(d_mutex);
    // Copies before changing, because the snapshots handed out by list() share the old vector.
    auto changed = std::make_shared<std::vector<PointOfPresenceId>>(*d_list);
    changed->push_back(id);
    d_list = std::move(changed);
}

void PointOfPresenceIdList::remove(const PointOfPresenceId& id) {
    LockGuard guard(d_mutex);
    auto changed = std::make_shared<std::vector<PointOfPresenceId>>(*d_list);
    std::erase(*changed, id);
    d_list = std::move(changed);
}

PointOfPresenceIdList::Snapshot PointOfPresenceIdList::list() const {
    LockGuard guard(d_mutex);
    return d_list;
}

void PointOfPresenceIdMap::add(const PointOfPresenceId& id, const ConnectionContext& context) {
    LockGuard guard(d_mutex);
    // emplace leaves an existing key alone, so a repeated id or context keeps its first partner
    // and the two maps need not mirror each other.
    d_contexts.emplace(id, context);
    d_ids.emplace(context, id);
}

void PointOfPresenceIdMap::remove(const PointOfPresenceId& id, const ConnectionContext& context) {
    LockGuard guard(d_mutex);
    // Erases each key on its own, without checking that the two were paired.
    d_contexts.erase(id);
    d_ids.erase(context);
}

std::optional<ConnectionContext> PointOfPresenceIdMap::findConnection(const PointOfPresenceId& id) const {
    LockGuard guard(d_mutex);
    const auto entry = d_contexts.find(id);
    return entry == d_contexts.end() ? std::nullopt : std::optional(entry->second);
}

std::optional<PointOfPresenceId> PointOfPresenceIdMap::findId(const ConnectionContext& context) const {
    LockGuard guard(d_mutex);
    const auto entry = d_ids.find(context);
    return entry == d_ids.end() ? std::nullopt : std::optional(entry->second);
}

int PointOfPresenceIdMap::numIds() const {
    LockGuard guard(d_mutex);
    return int(d_contexts.size());
}

}  // namespace Tarnwell
