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

DataSets find(const auto& index, const SubscriptionRegistryStreamId& key) {
    const auto [begin, end] = index.equal_range(key);
    DataSets found(begin, end);
    std::ranges::sort(found, {}, &DataSetInfo::dataSetId);
    return found;
}

void remove(auto* index, const DataSetPtr& dataSet) {
    const auto [begin, end] = index->equal_range(dataSet);
    index->erase(std::find(begin, end, dataSet));
}

}  // namespace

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
    remove(&d_byId, dataSet);
    remove(&d_byHandle, dataSet);
    if (--d_numOnConnection[connection] == 0) d_numOnConnection.erase(connection);
    d_numLogged -= isLogged(*dataSet);
}

DataSets StreamTable::findByStreamId(const SubscriptionRegistryStreamId& stream) const { return find(d_byId, stream); }

DataSets StreamTable::findByStreamHandle(int64_t handle, const ConnectionContext& connection) const {
    return find(d_byHandle, {handle, connection});
}

bool StreamTable::hasStreamId(const SubscriptionRegistryStreamId& stream) const { return d_byId.contains(stream); }

bool StreamTable::hasStreamHandle(int64_t handle, const ConnectionContext& connection) const {
    return d_byHandle.contains(Key(handle, connection));
}

TickDeliveryListPtr StreamTable::deliveryListOf(const SubscriptionRegistryStreamId& stream) const {
    TickDeliveryList::Records records;
    for (const DataSetPtr& dataSet : findByStreamId(stream)) {
        if (dataSet->isDelivered) records.push_back(dataSet->tickDeliveryInfo());
    }
    return TickDeliveryList::create(stream.connection, records);
}

}  // namespace Tarnwell
