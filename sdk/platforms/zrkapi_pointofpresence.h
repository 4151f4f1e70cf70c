// The routers (or cluster instances) that a session's connections reach, as far as they carry subscriptions. The
// platform controller registers and removes them; whoever routes subscriptions reads them, on any thread.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_connectioncontext.h"

namespace Tarnwell {

// The bytes by which a router names itself.
using PointOfPresenceId = std::string;

// Snapshots stay as they are while the list changes.
class PointOfPresenceIdList {
public:
    using Snapshot = std::shared_ptr<const std::vector<PointOfPresenceId>>;

    void add(const PointOfPresenceId& id);     // again, if it is there already
    void remove(const PointOfPresenceId& id);  // every occurrence

    Snapshot list() const;
    bool isEmpty() const { return list()->empty(); }

private:
    mutable qormt::Mutex d_mutex;
    Snapshot d_list GUARDED_BY(d_mutex) = std::make_shared<std::vector<PointOfPresenceId>>();
};

// Each direction keeps its first entry: a second connection to the same router finds the router's id, while the id goes
// on leading to the first connection.
class PointOfPresenceIdMap {
public:
    void add(const PointOfPresenceId& id, const ConnectionContext& context);
    void remove(const PointOfPresenceId& id, const ConnectionContext& context);

    std::optional<ConnectionContext> findConnection(const PointOfPresenceId& id) const;
    std::optional<PointOfPresenceId> findId(const ConnectionContext& context) const;
    int numIds() const;

private:
    mutable qormt::Mutex d_mutex;
    std::map<PointOfPresenceId, ConnectionContext> d_contexts GUARDED_BY(d_mutex);
    std::map<ConnectionContext, PointOfPresenceId> d_ids GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
