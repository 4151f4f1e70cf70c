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
    // One of its two sides. Data sets that share a stream have the places 0, 1, 2 and so on in it, so that each is
    // found by itself. Entries need no keys: the data sets have them.
    template <int64_t DataSetInfo::Stream::*number, uint32_t DataSetInfo::*place>
    class Index {
    public:
        void insert(const DataSetPtr& dataSet);
        void remove(const DataSetPtr& dataSet);
        DataSets find(const SubscriptionRegistryStreamId& stream) const;
        bool contains(const SubscriptionRegistryStreamId& stream) const { return d_entries.contains(Key{stream}); }

    private:
        struct Key {
            SubscriptionRegistryStreamId stream;
            uint32_t inPlace = 0;

            bool operator==(const Key&) const = default;
        };
        struct Function {  // the hash and the equality
            using is_transparent = void;

            static Key keyOf(const Key& key) { return key; }
            static Key keyOf(const DataSetPtr& dataSet) {
                return {{*dataSet->stream.*number, *dataSet->connection}, (*dataSet).*place};
            }

            size_t operator()(const auto& entry) const noexcept {
                const auto [stream, inPlace] = keyOf(entry);
                return SubscriptionRegistryStreamIdHashFunc()({stream.streamId + inPlace, stream.connection});
            }
            bool operator()(const auto& a, const auto& b) const { return keyOf(a) == keyOf(b); }
        };

        uint32_t count(const SubscriptionRegistryStreamId& stream) const;  // of which there is one

        std::unordered_set<DataSetPtr, Function, Function> d_entries;
    };

    Index<&DataSetInfo::Stream::id, &DataSetInfo::placeById> d_byId;
    Index<&DataSetInfo::Stream::handle, &DataSetInfo::placeByHandle> d_byHandle;
    std::map<ConnectionContext, size_t> d_numOnConnection;
    size_t d_numLogged = 0;
};

}  // namespace Tarnwell
