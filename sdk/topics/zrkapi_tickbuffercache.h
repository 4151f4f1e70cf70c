// The payloads that a provider has lately published, by topic and by the topic's sequence numbers, for subscribers who
// have missed them. Payloads leave in the order of their coming, and only when another is added.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

#include "qenbb_blob.h"
#include "qormt_mutex.h"

namespace Tarnwell {

// Any thread may call it.
class TickBufferCache {
public:
    using Clock = std::chrono::steady_clock;

    struct Tick {
        int64_t topicId;
        uint32_t sequenceNumber;  // wraps
    };

    // Runs under the cache's mutex, and says whether it wants the next payload.
    using Visitor = std::function<bool(int messageType, const qenbb::Blob& payload)>;

    // The budget is for the buffers of the payloads; 0: none. Once it is reached, their number stops growing.
    TickBufferCache(Clock::duration window, uint64_t budgetBytes) : d_window(window), d_budgetBytes(budgetBytes) {}

    // A tick takes the place of one with its number. One before the topic's oldest is not kept. Nobody appends to the
    // payload any more.
    void add(std::vector<Tick> ticks, int messageType, qenbb::Blob payload, Clock::time_point now);

    struct FindResult {
        std::optional<uint32_t> payloadNumber;  // the cache's own: 0, 1, 2 and so on
        std::optional<uint32_t> sequenceNumber;
    };
    // The tick with this number, else the topic's oldest. Of its payload and that of the hint, the earlier counts: so
    // several topics find the payload from which on all of them are served.
    FindResult find(int64_t topicId, uint32_t sequenceNumber, const FindResult& hint = {}) const;

    // The topic's ticks from this number on, or all payloads from this one on. Both return how many were visited.
    size_t iterate(int64_t topicId, uint32_t firstSequenceNumber, const Visitor& visitor) const;
    size_t iteratePayloads(uint32_t firstPayloadNumber, const Visitor& visitor) const;

    size_t numTopics() const;
    size_t topicBufferSize(int64_t topicId) const;
    size_t payloadBufferSize() const;
    uint64_t totalBytes() const;

private:
    struct Payload {
        uint32_t number;
        Clock::time_point time;
        int messageType;
        qenbb::Blob blob;
        std::vector<Tick> ticks;
    };
    struct Entry {
        uint32_t sequenceNumber;
        const Payload* payload;
    };
    using History = std::deque<Entry>;  // never empty; in the order of the distances from its first number

    static History::const_iterator lowerBound(const History& history, uint32_t sequenceNumber);
    size_t store(const Tick& tick, const Payload& payload) REQUIRES(d_mutex);
    void removeOldestPayload() REQUIRES(d_mutex);

    const Clock::duration d_window;
    const uint64_t d_budgetBytes;

    mutable qormt::Mutex d_mutex;
    std::deque<Payload> d_payloads GUARDED_BY(d_mutex);
    std::unordered_map<int64_t, History> d_histories GUARDED_BY(d_mutex);
    uint32_t d_nextPayloadNumber GUARDED_BY(d_mutex) = 0;
    uint64_t d_totalBytes GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell
