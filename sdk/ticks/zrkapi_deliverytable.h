// Which subscriptions each stream serves, as far as the application has been told. The subscription manager changes the
// table when a status event is delivered; a data event reads it when it is delivered itself, and keeps what it found.
// Any thread may use it. Its mutex is a leaf, and no record is let go under it; but a call that changes the table may
// end the last copy of a correlation id, and so call the application.
#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

// What the ticks of one data set need. Its filters aren't among that: the server applies them.
struct TickDeliveryInfo {
    OwnedCorrelationId correlationId;
    Ref<ServiceImpl> service;
    int64_t dataSetId = 0;  // tells it from other records
};

struct SubscriptionRegistryStreamId {
    template <std::integral Integer>  // control messages give it with a sign, events without
    SubscriptionRegistryStreamId(Integer streamId, const ConnectionContext& connection)
        : streamId(static_cast<uint64_t>(streamId)), connection(connection) {}

    auto operator<=>(const SubscriptionRegistryStreamId&) const = default;

    uint64_t streamId;
    ConnectionContext connection;
};

// Mixes: servers choose the ids, and may count in any steps.
struct SubscriptionRegistryStreamIdHashFunc {
    size_t operator()(const SubscriptionRegistryStreamId& stream) const noexcept {
        constexpr uint64_t odd = 0x9E3779B97F4A7C15;
        uint64_t hash = stream.streamId + odd * static_cast<uint32_t>(stream.connection.connectionId());
        hash = (hash ^ hash >> 32) * odd;
        hash = (hash ^ hash >> 32) * odd;
        return static_cast<size_t>(hash ^ hash >> 32);
    }
};

// The records of one stream, at least one, the oldest data set first. Only the table changes it, and only while nobody
// else holds it. It is held by Ref, with a count of its own: among many streams each step through memory is a miss in
// the cache, so what a tick needs lies together.
class TickDeliveryList {
public:
    using Records = std::vector<TickDeliveryInfo>;

    // Null for no records. They come in the order of their data sets.
    static Ref<TickDeliveryList> create(const ConnectionContext& connection, std::span<const TickDeliveryInfo> records);

    void addRef() const { d_numRefs.fetch_add(1, std::memory_order_relaxed); }
    void release() const {
        if (d_numRefs.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    bool isOnlyReference() const { return d_numRefs.load(std::memory_order_acquire) == 1; }

    const ConnectionContext& connection() const { return d_connection; }
    bool contains(int64_t dataSetId) const;
    size_t size() const { return 1 + d_others.size(); }
    const TickDeliveryInfo& operator[](size_t index) const { return index == 0 ? d_first : d_others[index - 1]; }
    ServiceImpl* service() const { return d_first.service.get(); }
    const OwnedCorrelationId& correlationId(size_t index) const { return (*this)[index].correlationId; }

private:
    friend class DeliveryTable;

    TickDeliveryList(const ConnectionContext& connection, std::span<const TickDeliveryInfo> records);
    ~TickDeliveryList() = default;

    Ref<TickDeliveryList> copy() const;
    size_t placeOf(int64_t dataSetId) const;  // or where it would come
    void insert(const TickDeliveryInfo& record);
    TickDeliveryInfo take(int64_t dataSetId);  // not the last one

    mutable std::atomic<int> d_numRefs{1};
    const ConnectionContext d_connection;
    TickDeliveryInfo d_first;  // most streams have one record
    Records d_others;
};

using TickDeliveryListPtr = Ref<const TickDeliveryList>;

class DeliveryTable {
public:
    // These answer whether anything has changed. A record may be on several streams, but only once on each.
    bool add(const SubscriptionRegistryStreamId& stream, const TickDeliveryInfo& record);
    bool remove(const SubscriptionRegistryStreamId& stream, int64_t dataSetId);
    bool removeStream(const SubscriptionRegistryStreamId& stream);
    void clear();

    // Puts a record on this stream alone; false, and no change, where it is on none. It searches the whole table.
    bool update(const SubscriptionRegistryStreamId& stream, const TickDeliveryInfo& record);

    size_t numStreams() const;

    // Null for a stream that serves nobody.
    TickDeliveryListPtr find(const SubscriptionRegistryStreamId& stream) const;

    // The same for several streams of a connection, all at one moment.
    struct Lookup {
        uint64_t streamId;
        TickDeliveryListPtr list{};
    };
    void find(const ConnectionContext& connection, std::span<Lookup> lookups) const;

private:
    struct Slot {
        SubscriptionRegistryStreamId stream() const { return {streamId, list->connection()}; }

        uint64_t streamId = 0;       // so that a search passes the lists of others without touching them
        Ref<TickDeliveryList> list;  // null where the slot is free
    };

    size_t homeOf(const SubscriptionRegistryStreamId& stream) const REQUIRES(d_mutex);
    // Where it is, or would come.
    size_t placeOf(const SubscriptionRegistryStreamId& stream) const REQUIRES(d_mutex) {
        return placeFrom(homeOf(stream), stream);
    }
    size_t placeFrom(size_t home, const SubscriptionRegistryStreamId& stream) const REQUIRES(d_mutex);
    // Returns the former list, for the caller to let go once it has unlocked.
    [[nodiscard]] Ref<TickDeliveryList> replace(const SubscriptionRegistryStreamId& stream, Ref<TickDeliveryList> list)
        REQUIRES(d_mutex);
    void closeGap(size_t gap) REQUIRES(d_mutex);
    void grow() REQUIRES(d_mutex);

    static constexpr size_t MIN_SLOTS = 16;

    mutable qormt::Mutex d_mutex;
    std::vector<Slot> d_slots GUARDED_BY(d_mutex){MIN_SLOTS};  // a power of two, at most half of them in use
    size_t d_numStreams GUARDED_BY(d_mutex) = 0;
};

// What all data events of one subscription manager share.
struct TickDeliveryContext : std::enable_shared_from_this<TickDeliveryContext> {
    TickDeliveryContext(std::shared_ptr<const AdminServiceHolder> holder, bool allowMultipleCorrelatorsPerMsg)
        : holder(std::move(holder)), allowMultipleCorrelatorsPerMsg(allowMultipleCorrelatorsPerMsg) {}
    ~TickDeliveryContext() { exchangeSpareRecord(nullptr); }

    // Where an iterator leaves its record for the next one. Either may be null.
    Ref<zrkapi_Message> exchangeSpareRecord(Ref<zrkapi_Message> record) const {
        return Ref<zrkapi_Message>::adopt(d_spareRecord.exchange(record.detach(), std::memory_order_acq_rel));
    }

    const std::shared_ptr<const AdminServiceHolder> holder;
    const bool allowMultipleCorrelatorsPerMsg;
    DeliveryTable table;

private:
    mutable std::atomic<zrkapi_Message*> d_spareRecord{nullptr};
};

}  // namespace Tarnwell
