#include "apimsgu_apimessageiterator.h"

#include <algorithm>

#include "apimsgu_messagedumper.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "qutl_log.h"

namespace Tarnwell::apimsgu {

int loadApiMessage(apimsg::MessageProlog* prolog, qenbb::Blob* payload, int* messageLength, const qenbb::Blob& data) {
    ZRK_LOG_CATEGORY("apimsgu.loadApiMessage");
    qenbb::InBlobStreamBuf stream(&data);
    const int prologLength = prolog->load(&stream);
    if (prologLength < 0) {
        constexpr int fixedLength = apimsg::MessageProlog::HEADER_LENGTH;  // what follows it may be secret
        ZRK_LOG(DEBUG) << "Prolog parsing failed!!! Current Blob: " << BufferChainDumper(&data, 0, fixedLength);
        return -1;
    }
    // A header in short form is shorter here than in the object.
    const int64_t length = int64_t{prolog->packetNumBytes()} + prologLength - prolog->prologNumBytes();
    *messageLength = static_cast<int>(std::min<int64_t>(length, INT32_MAX));
    if (length > data.length()) {
        ZRK_LOG(DEBUG) << "Not enough bytes in blob. Required Length: " << length
                       << "Current length: " << data.length();
        return -1;
    }
    if (payload) {
        qenbb::BlobUtil::append(payload, data, prologLength, static_cast<int>(prolog->payloadNumBytes()));
    }
    return 0;
}

bool ApiMessageIterator::operator++() {
    if (d_isDone) return false;
    d_numBytesConsumed += d_messageLength;
    d_messageLength = 0;
    d_payload.removeAll();
    int length = 0;
    if (loadApiMessage(&d_prolog, &d_payload, &length, d_rest) != 0) {
        d_isDone = true;
        return false;
    }
    d_messageLength = length;
    qenbb::BlobUtil::erase(&d_rest, 0, length);
    return true;
}

bool ApiMessageIterator::hasMoreMessages() const {
    apimsg::MessageProlog prolog;
    int length = 0;
    return !d_isDone && loadApiMessage(&prolog, nullptr, &length, d_rest) == 0;
}

}  // namespace Tarnwell::apimsgu
