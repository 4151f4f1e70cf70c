// Writes the payload of a SUBSCRIPTION_DATA message, event by event. The count in its head is kept up to date: so hand
// the blob on only when the last event is in it.
#pragma once

#include <memory>
#include <set>

#include "apimsg_subscriptiondataevent.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsg {

class EventCompactor;

class SubscriptionDataMsgFormatter {
public:
    enum Mode { PLAIN, COMPACTED };

    // The offset is room before the payload, for a header that the caller writes. It lies in one buffer with the head.
    explicit SubscriptionDataMsgFormatter(qenbb::BlobBufferFactory* factory, Mode mode = PLAIN, int headerOffset = 0);
    // Into the caller's blob, which gives up the buffers that it has, as others may share them, and needs a factory.
    explicit SubscriptionDataMsgFormatter(qenbb::Blob* blob, Mode mode = PLAIN, int headerOffset = 0);
    ~SubscriptionDataMsgFormatter();
    SubscriptionDataMsgFormatter(const SubscriptionDataMsgFormatter&) = delete;
    SubscriptionDataMsgFormatter& operator=(const SubscriptionDataMsgFormatter&) = delete;

    // Copies the event; the second as one of another stream.
    void appendEvent(const SubscriptionDataEvent& event);
    void appendEvent(uint64_t streamId, const SubscriptionDataEvent& event, bool keepExtended2 = true);
    void appendEventWithoutExtended2(const SubscriptionDataEvent& event) {
        appendEvent(event.streamId(), event, false);
    }
    // A blob that holds one event. A plain message shares its bytes where nothing is to be left out; only a compacted
    // one leaves out flags words.
    void appendEvent(const qenbb::Blob& event, bool emitFlags = true, bool emitExtension = true);
    // To a compacted message.
    void appendEventCompacted(uint64_t streamId, uint32_t eventId, const SubscriptionDataEvent& event, bool emitFlags,
                              bool emitExtension, const std::set<int>& excludedFieldIds = {});

    int numEvents() const { return d_numEvents; }
    const qenbb::Blob& blob() const { return d_blob; }

private:
    void writeHead(Mode mode, int headerOffset);
    void append(std::string_view bytes);
    void countEvent() { qors::storeBigEndian<int32_t>(d_count, ++d_numEvents); }

    qenbb::Blob d_ownBlob;
    qenbb::Blob& d_blob;
    char* d_count = nullptr;  // in the head
    int d_numEvents = 0;
    std::unique_ptr<EventCompactor> d_compactor;  // null for a plain message
};

}  // namespace Tarnwell::apimsg
