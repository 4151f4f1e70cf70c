// A message on its way out: a payload between the bytes that a protocol puts around it. It only refers to the three, so
// that nothing is allocated for a message which is copied anyway.
#pragma once

#include <string_view>

#include "qenbb_blobutil.h"

namespace Tarnwell::qavmt {

// What it means when the connection ends before a message has arrived.
enum class Loss {
    UNNOTICED,  // nothing, and nobody waits for its arrival: a sign of life
    HARMLESS,   // it is sent again, or says nothing without this connection
    FINAL       // nobody sends it again
};

struct FramedBlob {
    FramedBlob(const qenbb::Blob& payload, Loss loss = Loss::UNNOTICED) : payload(payload), loss(loss) {}
    FramedBlob(std::string_view header, const qenbb::Blob& payload, std::string_view trailer,
               Loss loss = Loss::UNNOTICED)
        : header(header), payload(payload), trailer(trailer), loss(loss) {}

    int length() const { return static_cast<int>(header.size() + trailer.size()) + payload.length(); }

    // Shares the payload, and copies the rest.
    qenbb::Blob toBlob() const {
        qenbb::Blob whole = qenbb::BlobUtil::copyOf(header), end = qenbb::BlobUtil::copyOf(trailer);
        qenbb::BlobUtil::append(&whole, payload, 0, payload.length());
        whole.appendDataBuffersFrom(&end);
        return whole;
    }

    std::string_view header;
    const qenbb::Blob& payload;
    std::string_view trailer;
    Loss loss;
};

}  // namespace Tarnwell::qavmt
