#include "zrkapi_streamtable.h"

#include <algorithm>

#include "qutl_log.h"
#include "zrkapi_labelutil.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.session.subscriptionmanager.datasetregistry");

void trace(const char* action, const DataSetInfo::Stream& stream) {
    ZRK_LOG(TRACE)
        << (LogMessage() << action << " stream id registry").addAttribute(LabelUtil::streamIdLabel(stream.id));
    ZRK_LOG(TRACE) << (LogMessage() << action << " stream handle registry")
                          .addAttribute(LabelUtil::streamHandleLabel(stream.handle));
}

bool isLogged(const DataSetInfo& dataSet) { return dataSet.isDelivered && dataSet.service->secureLogger; }

}  // namespace

// ---- One side

template <int64_t DataSetInfo::Stream::*number, uint32_t DataSetInfo::*place>
uint32_t StreamTable::Index<number, place>::count(const SubscriptionRegistryStreamId& stream) const {
    uint32_t taken = 0, free = 1;
    while (d_entries.contains(Key{stream, free})) taken = std::exchange(free, 2 * free);
    while (free - taken > 1) {
        const uint32_t middle = taken + (free - taken) / 2;
        (d_entries.contains(Key{stream, middle}) ? taken : free) = middle;
    }
    return free;
}

template <int64_t DataSetInfo::Stream::*number, uint32_t DataSetInfo::*place>
void StreamTable::Index<number, place>::insert(const DataSetPtr& dataSet) {
    uint32_t& ownPlace = (*dataSet).*place = 0;
    if (d_entries.insert(dataSet).second) return;  // most streams have one data set
    ownPlace = count(Function::keyOf(dataSet).stream);
    d_entries.insert(dataSet);
}

template <int64_t DataSetInfo::Stream::*number, uint32_t DataSetInfo::*place>
void StreamTable::Index<number, place>::remove(const DataSetPtr& dataSet) {
    const Key key = Function::keyOf(dataSet);
    const uint32_t last = count(key.stream) - 1;
    d_entries.erase(d_entries.find(key));
    if (key.inPlace == last) return;
    auto moved = d_entries.extract(d_entries.find(Key{key.stream, last}));
    (*moved.value()).*place = key.inPlace;
    d_entries.insert(std::move(moved));
}

template <int64_t DataSetInfo::Stream::*number, uint32_t DataSetInfo::*place>
DataSets StreamTable::Index<number, place>::find(const SubscriptionRegistryStreamId& stream) const {
    DataSets found;
    for (Key key{stream};; ++key.inPlace) {
        const auto entry = d_entries.find(key);
        if (entry == d_entries.end()) break;
        found.push_back(*entry);
    }
    std::ranges::sort(found, {}, &DataSetInfo::dataSetId);
    return found;
}

// ---- Both

void StreamTable::insertDataSet(const DataSetPtr& dataSet) {
    trace("Insert data set into", *dataSet->stream);
    d_byId.insert(dataSet);
    d_byHandle.insert(dataSet);
    ++d_numOnConnection[*dataSet->connection];
    d_numLogged += isLogged(*dataSet);
}

void StreamTable::removeDataSet(const DataSetPtr& dataSet) {
    const ConnectionContext& connection = *dataSet->connection;
    trace("Remove data set from", *dataSet->stream);
    d_byId.remove(dataSet);
    d_byHandle.remove(dataSet);
    if (--d_numOnConnection[connection] == 0) d_numOnConnection.erase(connection);
    d_numLogged -= isLogged(*dataSet);
}

DataSets StreamTable::findByStreamId(const SubscriptionRegistryStreamId& stream) const { return d_byId.find(stream); }

DataSets StreamTable::findByStreamHandle(int64_t handle, const ConnectionContext& connection) const {
    return d_byHandle.find({handle, connection});
}

bool StreamTable::hasStreamId(const SubscriptionRegistryStreamId& stream) const { return d_byId.contains(stream); }

bool StreamTable::hasStreamHandle(int64_t handle, const ConnectionContext& connection) const {
    return d_byHandle.contains({handle, connection});
}

TickDeliveryListPtr StreamTable::deliveryListOf(const SubscriptionRegistryStreamId& stream) const {
    TickDeliveryList::Records records;
    for (const DataSetPtr& dataSet : findByStreamId(stream)) {
        if (dataSet->isDelivered) records.push_back(dataSet->tickDeliveryInfo());
    }
    return TickDeliveryList::create(stream.connection, records);
}

}  // namespace Tarnwell
