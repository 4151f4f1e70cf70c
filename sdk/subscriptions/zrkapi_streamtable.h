// The data sets that have a stream, by its id and by its handle. Several may share either. This is what the
// subscription manager knows now; the delivery table follows as the application is told. It has no lock.
#pragma once

#include <map>
#include <unordered_set>

#include "zrkapi_subscriptioninfo.h"

namespace Tarnwell {

class StreamTable {
public:
    // It has its connection and its stream from before the one call until after the other.
    void insertDataSet(const DataSetPtr& dataSet);
    void removeDataSet(const DataSetPtr& dataSet);

    // The oldest first.
    DataSets findByStreamId(const SubscriptionRegistryStreamId& stream) const;
    DataSets findByStreamHandle(int64_t handle, const ConnectionContext& connection) const;

    bool hasStreamId(const SubscriptionRegistryStreamId& stream) const;
    bool hasStreamHandle(int64_t handle, const ConnectionContext& connection) const;
    bool hasStreamsOn(const ConnectionContext& connection) const { return d_numOnConnection.contains(connection); }
    bool hasSecureLoggers() const { return d_numLogged > 0; }  // for ticks that are delivered

    TickDeliveryListPtr deliveryListOf(const SubscriptionRegistryStreamId& stream) const;  // null for none

private:
    using Key = SubscriptionRegistryStreamId;

    // The hash and the equality of an index. Its entries need no keys: the data sets have them.
    template <int64_t DataSetInfo::Stream::*number>
    struct By {
        using is_transparent = void;

        static Key keyOf(const Key& key) { return key; }
        static Key keyOf(const DataSetPtr& dataSet) { return {*dataSet->stream.*number, *dataSet->connection}; }

        size_t operator()(const auto& entry) const noexcept {
            return SubscriptionRegistryStreamIdHashFunc()(keyOf(entry));
        }
        bool operator()(const auto& a, const auto& b) const { return keyOf(a) == keyOf(b); }
    };
    template <class Function>
    using Index = std::unordered_multiset<DataSetPtr, Function, Function>;

    Index<By<&DataSetInfo::Stream::id>> d_byId;
    Index<By<&DataSetInfo::Stream::handle>> d_byHandle;
    std::map<ConnectionContext, size_t> d_numOnConnection;
    size_t d_numLogged = 0;
};

}  // namespace Tarnwell
