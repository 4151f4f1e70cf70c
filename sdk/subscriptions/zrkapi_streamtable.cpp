#include "zrkapi_streamtable.h"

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

bool isLogged(const DataSetInfo& dataSet) { return dataSet.tickDeliveryInfo && dataSet.service->secureLogger; }

std::span<const DataSetPtr> find(const auto& index, const SubscriptionRegistryStreamId& key) {
    const auto found = index.find(key);
    if (found == index.end()) return {};
    return found->second;
}

void remove(auto* index, const SubscriptionRegistryStreamId& key, const DataSetPtr& dataSet) {
    const auto found = index->find(key);
    std::erase(found->second, dataSet);
    if (found->second.empty()) index->erase(found);
}

}  // namespace

void StreamTable::insertDataSet(const DataSetPtr& dataSet) {
    const ConnectionContext& connection = *dataSet->connection;
    trace("Insert data set into", *dataSet->stream);
    d_byId[{dataSet->stream->id, connection}].push_back(dataSet);
    d_byHandle[{dataSet->stream->handle, connection}].push_back(dataSet);
    ++d_numOnConnection[connection];
    d_numLogged += isLogged(*dataSet);
}

void StreamTable::removeDataSet(const DataSetPtr& dataSet) {
    const ConnectionContext& connection = *dataSet->connection;
    trace("Remove data set from", *dataSet->stream);
    remove(&d_byId, {dataSet->stream->id, connection}, dataSet);
    remove(&d_byHandle, {dataSet->stream->handle, connection}, dataSet);
    if (--d_numOnConnection[connection] == 0) d_numOnConnection.erase(connection);
    d_numLogged -= isLogged(*dataSet);
}

std::span<const DataSetPtr> StreamTable::findByStreamId(const SubscriptionRegistryStreamId& stream) const {
    return find(d_byId, stream);
}

std::span<const DataSetPtr> StreamTable::findByStreamHandle(int64_t handle, const ConnectionContext& connection) const {
    return find(d_byHandle, {handle, connection});
}

TickDeliveryListPtr StreamTable::deliveryListOf(const SubscriptionRegistryStreamId& stream) const {
    TickDeliveryList::Records records;
    for (const DataSetPtr& dataSet : findByStreamId(stream)) {
        if (dataSet->tickDeliveryInfo) records.push_back(dataSet->tickDeliveryInfo);
    }
    return TickDeliveryList::create(std::move(records));
}

}  // namespace Tarnwell
