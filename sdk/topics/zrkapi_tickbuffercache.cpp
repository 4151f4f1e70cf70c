#include "zrkapi_tickbuffercache.h"

#include <algorithm>

#include "qutl_log.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.TickBufferCache");

bool precedes(uint32_t a, uint32_t b) { return b - a >= 1 && b - a <= 0x7ffffffe; }

std::string printed(std::optional<uint32_t> number) { return number ? std::to_string(*number) : "NULL"; }

}  // namespace

TickBufferCache::History::const_iterator TickBufferCache::lowerBound(const History& history, uint32_t sequenceNumber) {
    const auto distance = [oldest = history.front().sequenceNumber](uint32_t number) { return number - oldest; };
    // As a rule the oldest tick leaves, and one behind the newest comes.
    if (distance(sequenceNumber) == 0) return history.begin();
    if (distance(sequenceNumber) > distance(history.back().sequenceNumber)) return history.end();
    return std::ranges::lower_bound(history, distance(sequenceNumber), {},
                                    [&](const Entry& entry) { return distance(entry.sequenceNumber); });
}

void TickBufferCache::add(std::vector<Tick> ticks, int messageType, qenbb::Blob blob, Clock::time_point now) {
    if (ticks.empty()) return;
    qormt::LockGuard guard(d_mutex);
    d_totalBytes += blob.totalSize();
    bool needsRoom = d_budgetBytes != 0 && d_totalBytes >= d_budgetBytes;
    while (!d_payloads.empty() && (needsRoom || now - d_payloads.front().time >= d_window)) {
        removeOldestPayload();
        needsRoom = false;
    }

    d_payloads.push_back({d_nextPayloadNumber++, now, messageType, std::move(blob), std::move(ticks)});
    const Payload& payload = d_payloads.back();
    const auto timestamp = now.time_since_epoch().count();
    ZRK_LOG(TRACE) << "add new payload with payloadSeqNo=" << payload.number << ", timestamp=" << timestamp
                   << ", new payload buffer size " << d_payloads.size();
    for (const Tick& tick : payload.ticks) {
        const size_t size = store(tick, payload);
        ZRK_LOG(TRACE) << "add topic=" << tick.topicId << ", topicSeqNo=" << tick.sequenceNumber
                       << ", payloadSeqNo=" << payload.number << ", timestamp=" << timestamp
                       << ", new topic buffer size " << size;
    }
}

// Returns the size of the topic's history.
size_t TickBufferCache::store(const Tick& tick, const Payload& payload) {
    History& history = d_histories[tick.topicId];
    const Entry entry{tick.sequenceNumber, &payload};
    if (history.empty()) {
        history.push_back(entry);
    } else if (!precedes(tick.sequenceNumber, history.front().sequenceNumber)) {
        const auto place = lowerBound(history, tick.sequenceNumber);
        if (place != history.end() && place->sequenceNumber == tick.sequenceNumber) {
            history[place - history.begin()] = entry;
        } else {
            history.insert(place, entry);
        }
    }
    return history.size();
}

void TickBufferCache::removeOldestPayload() {
    const Payload& payload = d_payloads.front();
    for (const Tick& tick : payload.ticks) {
        const auto found = d_histories.find(tick.topicId);
        if (found == d_histories.end()) continue;
        History& history = found->second;
        const auto entry = lowerBound(history, tick.sequenceNumber);
        if (entry != history.end() && entry->payload == &payload) history.erase(entry);
        if (history.empty()) d_histories.erase(found);
    }
    d_totalBytes -= payload.blob.totalSize();
    d_payloads.pop_front();
}

TickBufferCache::FindResult TickBufferCache::find(int64_t topicId, uint32_t sequenceNumber,
                                                  const FindResult& hint) const {
    const auto call = [&] {
        return "find(topic=" + std::to_string(topicId) + ", seqNo=" + std::to_string(sequenceNumber) +
               ", hint=" + printed(hint.payloadNumber) + ")";
    };
    qormt::LockGuard guard(d_mutex);
    const auto found = d_histories.find(topicId);
    if (found == d_histories.end()) {
        ZRK_LOG(TRACE) << call() << " : unknown topic";
        return {hint.payloadNumber, std::nullopt};
    }
    const History& history = found->second;
    auto entry = lowerBound(history, sequenceNumber);
    if (entry == history.end() || entry->sequenceNumber != sequenceNumber) entry = history.begin();
    ZRK_LOG(TRACE) << call() << ": found the matching payload with payloadSeqNo " << entry->payload->number
                   << " topic Sequence Number " << entry->sequenceNumber;
    return {std::min(entry->payload->number, hint.payloadNumber.value_or(UINT32_MAX)), entry->sequenceNumber};
}

size_t TickBufferCache::iterate(int64_t topicId, uint32_t firstSequenceNumber, const Visitor& visitor) const {
    qormt::LockGuard guard(d_mutex);
    const auto found = d_histories.find(topicId);
    if (found == d_histories.end()) {
        ZRK_LOG(TRACE) << "iterateLocked(topic=" << topicId << ", topicSeqNo=" << firstSequenceNumber
                       << ") : unknown topic";
        return 0;
    }
    const History& history = found->second;
    auto first = lowerBound(history, firstSequenceNumber);
    if (first == history.end() && firstSequenceNumber < history.front().sequenceNumber) first = history.begin();

    size_t count = 0;
    for (auto entry = first; entry != history.end(); ++entry) {
        ++count;
        if (!visitor(entry->payload->messageType, entry->payload->blob)) break;
    }
    ZRK_LOG(TRACE) << "find(topic=" << topicId << ", topicSeqNo=" << firstSequenceNumber << "): found " << count
                   << " matching payloads starting topic Sequence Number "
                   << printed(count ? std::optional(first->sequenceNumber) : std::nullopt);
    return count;
}

size_t TickBufferCache::iteratePayloads(uint32_t firstPayloadNumber, const Visitor& visitor) const {
    qormt::LockGuard guard(d_mutex);
    size_t count = 0;
    for (const Payload& payload : d_payloads) {
        if (precedes(payload.number, firstPayloadNumber)) continue;
        ++count;
        if (!visitor(payload.messageType, payload.blob)) break;
    }
    return count;
}

size_t TickBufferCache::numTopics() const {
    qormt::LockGuard guard(d_mutex);
    return d_histories.size();
}

size_t TickBufferCache::topicBufferSize(int64_t topicId) const {
    qormt::LockGuard guard(d_mutex);
    const auto found = d_histories.find(topicId);
    return found == d_histories.end() ? 0 : found->second.size();
}

size_t TickBufferCache::payloadBufferSize() const {
    qormt::LockGuard guard(d_mutex);
    return d_payloads.size();
}

uint64_t TickBufferCache::totalBytes() const {
    qormt::LockGuard guard(d_mutex);
    return d_totalBytes;
}

}  // namespace Tarnwell
