// A message on its way out: a payload between the bytes that a protocol puts around it. It only refers to the three, so
// that nothing is allocated for a message which is copied anyway.
#pragma once

#include <string_view>

#include "qenbb_blobutil.h"

namespace Tarnwell::qavmt {

struct FramedBlob {
    FramedBlob(const qenbb::Blob& payload) : payload(payload) {}
    FramedBlob(std::string_view header, const qenbb::Blob& payload, std::string_view trailer)
        : header(header), payload(payload), trailer(trailer) {}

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
};

}  // namespace Tarnwell::qavmt
