// Messages that lie one behind the other in a blob. Not used by sessions.
#pragma once

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsgu {

// Reads the message at the front of the data. The payload, where it is wanted, is appended and shares the bytes. 0, or
// -1 for bytes that are no message or only a part of one; then the length may tell how much is needed.
[[nodiscard]] int loadApiMessage(apimsg::MessageProlog* prolog, qenbb::Blob* payload, int* messageLength,
                                 const qenbb::Blob& data);

//     for (ApiMessageIterator message(data); ++message;) use(message.prolog(), message.payload());
class ApiMessageIterator {
public:
    explicit ApiMessageIterator(const qenbb::Blob& data) : d_rest(data) {}

    // Goes to the next message, if there is a whole one. What follows the last one is never consumed.
    bool operator++();
    bool hasMoreMessages() const;

    const apimsg::MessageProlog& prolog() const { return d_prolog; }
    const qenbb::Blob& payload() const { return d_payload; }
    int numBytesConsumed() const { return d_numBytesConsumed; }  // before the current message
    const qenbb::Blob& rest() const { return d_rest; }           // behind it

private:
    qenbb::Blob d_rest;
    apimsg::MessageProlog d_prolog;
    qenbb::Blob d_payload;
    int d_messageLength = 0;
    int d_numBytesConsumed = 0;
    bool d_isDone = false;
};

}  // namespace Tarnwell::apimsgu
