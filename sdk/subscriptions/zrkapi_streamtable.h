// The data sets that have a stream, by its id and by its handle. Several may share either. This is what the
// subscription manager knows now; the delivery table follows as the application is told. It has no lock.
#pragma once

#include <map>
#include <span>
#include <unordered_map>

#include "zrkapi_subscriptioninfo.h"

namespace Tarnwell {

class StreamTable {
public:
    // It has its connection and its stream from before the one call until after the other.
    void insertDataSet(const DataSetPtr& dataSet);
    void removeDataSet(const DataSetPtr& dataSet);

    // In the order of their coming; valid until the next change.
    std::span<const DataSetPtr> findByStreamId(const SubscriptionRegistryStreamId& stream) const;
    std::span<const DataSetPtr> findByStreamHandle(int64_t handle, const ConnectionContext& connection) const;

    bool hasStreamsOn(const ConnectionContext& connection) const { return d_numOnConnection.contains(connection); }
    bool hasSecureLoggers() const { return d_numLogged > 0; }  // for ticks that are delivered

    TickDeliveryListPtr deliveryListOf(const SubscriptionRegistryStreamId& stream) const;  // null for none

private:
    using Index = std::unordered_map<SubscriptionRegistryStreamId, DataSets, SubscriptionRegistryStreamIdHashFunc>;

    Index d_byId, d_byHandle;
    std::map<ConnectionContext, size_t> d_numOnConnection;
    size_t d_numLogged = 0;
};

}  // namespace Tarnwell
