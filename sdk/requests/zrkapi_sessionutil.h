// Functions of the session that need no session.
#pragma once

#include "qenbb_blobstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_messageimpl.h"
#include "zrkapi_requestimpl.h"

namespace Tarnwell {

struct SessionUtil {
    // Seconds after which a silent peer counts as dead, from ZRKAPI_DEAD_PEER_TIMEOUT; 0 when not set. Read once.
    static int getDeadPeerTimeout();

    // A message type or a FieldImpl in BER: appended to the blob, and read from its start. 0; or 4, and what the codec
    // says is in the log.
    template <class T>
    [[nodiscard]] static int berEncode(qenbb::Blob* blob, const T& value);
    template <class T>
    [[nodiscard]] static int berDecode(T* value, const qenbb::Blob& blob);
    // Into a message that has just been made: its arrays keep the room that they were given.
    template <class T>
    [[nodiscard]] static int berDecodeNew(T* message, const qenbb::Blob& blob);

    // One record for the service's secure log, with ids and elements. They do nothing where it has none.
    static void logCorrelationIds(const ServiceImpl& service, EventImpl& event);
    static void logCorrelationId(const RequestImpl& request, const zrkapi_CorrelationId& id);
    static void logHeldCorrelationId(const ServiceImpl& service, const MessageImpl& message, bool withTopic);
    static void logCancellation(const ServiceImpl& service, const zrkapi_CorrelationId& id);

private:
    template <class... Target>
    static int decode(const qenbb::Blob& blob, const Target&... target);
    static int logFailure(const qutber::BerEncoder& encoder, int rc);
    static int logFailure(const qutber::BerDecoder& decoder, int rc);
};

template <class T>
int SessionUtil::berEncode(qenbb::Blob* blob, const T& value) {
    qenbb::OutBlobStreamBuf stream(blob);
    qutber::BerEncoder encoder;
    const int rc = encoder.encode(&stream, value);
    return rc == 0 ? 0 : logFailure(encoder, rc);
}

template <class T>
int SessionUtil::berDecode(T* value, const qenbb::Blob& blob) {
    return decode(blob, value);
}

template <class T>
int SessionUtil::berDecodeNew(T* message, const qenbb::Blob& blob) {
    return decode(blob, qenat::typeOf<T>, message);
}

template <class... Target>
int SessionUtil::decode(const qenbb::Blob& blob, const Target&... target) {
    qenbb::InBlobStreamBuf stream(&blob);
    qutber::BerDecoder decoder;
    const int rc = decoder.decode(&stream, target...);
    return rc == 0 ? 0 : logFailure(decoder, rc);
}

}  // namespace Tarnwell
