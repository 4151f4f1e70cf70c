#include "apimsg_subscriptiondatamsgformatter.h"

#include "apimsg_compactedevents.h"
#include "apimsg_subscriptiondata.h"
#include "qenbb_blobutil.h"
#include "qors_assert.h"

namespace Tarnwell::apimsg {

SubscriptionDataMsgFormatter::SubscriptionDataMsgFormatter(qenbb::BlobBufferFactory* factory, Mode mode,
                                                           int headerOffset)
    : d_ownBlob(factory), d_blob(d_ownBlob) {
    writeHead(mode, headerOffset);
}

SubscriptionDataMsgFormatter::SubscriptionDataMsgFormatter(qenbb::Blob* blob, Mode mode, int headerOffset)
    : d_blob(*blob) {
    d_blob.removeAll();
    writeHead(mode, headerOffset);
}

SubscriptionDataMsgFormatter::~SubscriptionDataMsgFormatter() = default;

void SubscriptionDataMsgFormatter::writeHead(Mode mode, int headerOffset) {
    const int length = headerOffset + (mode == PLAIN ? 8 : 4);
    d_blob.setLength(length);
    QORS_ASSERT_OPT(d_blob.numDataBuffers() == 1);
    std::memset(d_blob.buffer(0).data(), 0, length);
    d_count = d_blob.buffer(0).data() + length - 4;
    if (mode == COMPACTED) d_compactor = std::make_unique<EventCompactor>();
}

void SubscriptionDataMsgFormatter::append(std::string_view bytes) {
    qenbb::BlobUtil::append(&d_blob, bytes.data(), 0, static_cast<int>(bytes.size()));
}

void SubscriptionDataMsgFormatter::appendEvent(const SubscriptionDataEvent& event) {
    if (d_compactor) return appendEventCompacted(event.streamId(), event.eventId(), event, true, true);
    append(event.bytes());
    countEvent();
}

void SubscriptionDataMsgFormatter::appendEvent(uint64_t streamId, const SubscriptionDataEvent& event,
                                               bool keepExtended2) {
    if (d_compactor) return appendEventCompacted(streamId, event.eventId(), event, true, keepExtended2);
    char header[SubscriptionDataEvent::EXTENDED_HEADER_LENGTH];
    const size_t headerLength = event.bytes().copy(header, event.extended2Offset());
    qors::storeBigEndian<uint64_t>(header, streamId);
    if (!keepExtended2) {
        const size_t numWords = (event.length() - event.extended2Length()) / 4;
        header[12] = static_cast<char>(header[12] & ~SubscriptionDataEvent::EXTENSION2_BIT);
        header[13] = static_cast<char>(numWords);
        qors::storeBigEndian<uint16_t>(header + 16, static_cast<uint16_t>(numWords >> 8));
    }
    append({header, headerLength});
    append(keepExtended2 ? event.bytes().substr(headerLength) : event.body());
    countEvent();
}

void SubscriptionDataMsgFormatter::appendEvent(const qenbb::Blob& event, bool emitFlags, bool emitExtension) {
    if (!d_compactor && emitFlags && emitExtension) {
        qenbb::BlobUtil::append(&d_blob, event, 0, event.length());
        return countEvent();
    }
    const SubscriptionDataPayload piece(event);
    QORS_ASSERT_OPT(SubscriptionDataEvent::holdsEvent(piece.bytes()));
    const SubscriptionDataEvent whole(piece.bytes().data());
    if (d_compactor) return appendEventCompacted(whole.streamId(), whole.eventId(), whole, emitFlags, emitExtension);
    appendEvent(whole.streamId(), whole, emitExtension);
}

void SubscriptionDataMsgFormatter::appendEventCompacted(uint64_t streamId, uint32_t eventId,
                                                        const SubscriptionDataEvent& event, bool emitFlags,
                                                        bool emitExtension, const std::set<int>& excludedFieldIds) {
    QORS_ASSERT_OPT(d_compactor);
    d_compactor->append(&d_blob, streamId, eventId, event, emitFlags, emitExtension, excludedFieldIds);
    countEvent();
}

}  // namespace Tarnwell::apimsg
