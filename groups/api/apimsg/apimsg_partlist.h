// Payloads of several parts, each with a head that says what its data are. Responses about authorization are such.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "qenbb_blob.h"

namespace Tarnwell::apimsg {

class PartListBuilder {
public:
    // The factory provides the buffers of the heads and of copied data.
    explicit PartListBuilder(qenbb::BlobBufferFactory* factory) : d_blob(factory) {}

    void addPart(std::string_view data, uint32_t type, uint32_t attribute);
    void addPart(const qenbb::Blob& data, uint32_t type, uint32_t attribute);  // shares the data

    const qenbb::Blob& blob() const { return d_blob; }
    int numParts() const { return d_numParts; }

private:
    void addHead(int dataLength, uint32_t type, uint32_t attribute);

    qenbb::Blob d_blob;
    int d_numParts = 0;
};

// The parts share the buffers of the payload. One that claims more data than there are is the last, and holds the rest.
class PartList {
public:
    explicit PartList(const qenbb::Blob& payload);

    auto begin() const { return d_parts.begin(); }
    auto end() const { return d_parts.end(); }
    size_t size() const { return d_parts.size(); }

    // What a part's head says. Missing bytes read as 0.
    static uint32_t partDataLength(const qenbb::Blob& part);
    static uint32_t partAttribute(const qenbb::Blob& part);
    static uint32_t partType(const qenbb::Blob& part);

    static qenbb::Blob partData(const qenbb::Blob& part);

private:
    std::vector<qenbb::Blob> d_parts;
};

}  // namespace Tarnwell::apimsg
