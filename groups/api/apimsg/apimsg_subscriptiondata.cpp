/*
 * Gathers a payload into one contiguous piece and walks its events, with optional checks that log
 * why a walk ends. The payload object comes first and has to outlive the iterator, which only
 * points into its bytes. Both validating paths meet in one method, which takes the caller's log
 * category.
 */
#include "apimsg_subscriptiondata.h"

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {

SubscriptionDataPayload::SubscriptionDataPayload(const qenbb::Blob& blob) {
    if (blob.length() == 0) return;
    if (blob.numDataBuffers() == 1) {
        d_buffer = blob.buffer(0).slice(0, blob.length());
        return;
    }
    // A copy ends on another thread as a rule, which a pool takes better than the heap: that of the receive buffers.
    constexpr int pooledSize = 4032;
    // Never destroyed, so a buffer released late in the program's exit still finds its pool.
    static auto& pool = *new qenbb::PooledBlobBufferFactory(pooledSize);
    if (blob.length() <= pooledSize) {
        pool.allocate(&d_buffer);
        // The pool hands out 4032 bytes, but bytes() reports the buffer's size, so it has to
        // shrink to the payload.
        d_buffer.trim(0, blob.length());
    } else {
        d_buffer.reset(blob.length(), nullptr);
    }
    qenbb::BlobUtil::copy(d_buffer.data(), blob, 0, blob.length());
}

bool SubscriptionDataMsgIterator::nextValidatedEvent() {
    ZRK_LOG_CATEGORY("SubscriptionDataMsgIterator::nextEvent");
    return nextValidatedEvent(zrkLogScope);
}

bool SubscriptionDataMsgIterator::nextValidatedEvent(const qutl::CategoryScope& category) {
    // Must come before rest(), which would read past the end of an offset table.
    if (d_numRead >= d_numEvents) return false;
    const int code = SubscriptionDataEvent::validateEventSize(rest());
    // Not virtual: this is the base's nextEvent(), so the derived one that calls here isn't
    // entered again.
    if (code == 0) return nextEvent();
    ZRK_LOG_TO(category, INFO) << "validateEventSize failed with error: " << code;
    return false;
}

BufferBasedSubscriptionDataMsgIterator::BufferBasedSubscriptionDataMsgIterator(std::string_view payload, bool validate)
    : SubscriptionDataMsgIterator(payload), d_isValidating(validate) {
    ZRK_LOG_CATEGORY("BufferBasedSubscriptionDataMsgIterato::ctor");
    // An upper bound, as an event takes at least 16 bytes: 24 bytes allow 24 / 16 = 1 event, so a
    // count of 2 is refused.
    const size_t maxEvents = payload.size() / SubscriptionDataEvent::SHORT_HEADER_LENGTH;
    if (d_numEvents >= 0 && static_cast<size_t>(d_numEvents) <= maxEvents) return;
    if (payload.size() >= HEAD_LENGTH) {
        ZRK_LOG(WARN) << "Invalid 'Number of Events' :" << d_numEvents << " Payload : " << payload[0]
                      << " Payload Length (bytes)" << payload.size();
    }
    d_numEvents = 0;
}

bool BufferBasedSubscriptionDataMsgIterator::nextEvent() {
    ZRK_LOG_CATEGORY("BufferBasedSubscriptionDataMsgIterator::nextEvent");
    return d_isValidating ? nextValidatedEvent(zrkLogScope) : SubscriptionDataMsgIterator::nextEvent();
}

}  // namespace Tarnwell::apimsg
