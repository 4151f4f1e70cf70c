// Market data in the classic format: the payload of TICKDATA messages is a count and so many ticks. A plain tick has 20
// bytes; an extended one has 24 and up to 255 words of fields. The slot where a plain tick holds its value and size can
// hold one small field instead.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "qenbb_blob.h"
#include "qenbb_blobstreambuf.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

// A view of a tick's bytes.
class ClassicTick {
public:
    static constexpr int PLAIN_LENGTH = 20;
    static constexpr int HEAD_LENGTH = 24;  // of an extended one
    static constexpr int MAX_LENGTH = HEAD_LENGTH + 4 * 255;
    static constexpr uint32_t EXTENDED = 1 << 27;  // in the first word, beside the monitor id

    struct Field {
        int format;
        int type;
        int id;
        std::string_view data;
    };

    explicit ClassicTick(std::string_view bytes = {}) : d_bytes(bytes) {}

    std::string_view bytes() const { return d_bytes; }
    bool isExtended() const { return word(0) & EXTENDED; }
    uint32_t monitorId() const { return word(0) & ~EXTENDED; }
    int tickType() const { return static_cast<unsigned char>(d_bytes[14]); }
    int32_t time() const { return static_cast<int32_t>(word(16)); }
    float value() const;
    int32_t size() const { return static_cast<int32_t>(word(8)); }
    int extensionLength() const { return isExtended() ? 4 * static_cast<unsigned char>(d_bytes[21]) : 0; }
    uint32_t word(int offset) const { return qors::loadBigEndian<uint32_t>(&d_bytes[offset]); }

    // Calls visit(const Field&) for each field, up to a damaged one.
    template <class Visitor>
    void visitFields(Visitor&& visit) const;

private:
    static Field field(std::string_view head, std::string_view data);

    std::string_view d_bytes;
};

// Builds one extended tick after another.
class ClassicTickWriter {
public:
    void begin(uint32_t monitorId, int tickType, int32_t time, int tickAttribute);

    // Leaves out fields that the tick has no room for, and those whose length is no multiple of 4 bytes unless they fit
    // the slot.
    void addField(const ClassicTick::Field& field);
    void addField(int format, int type, int id, std::string_view data) { addField({format, type, id, data}); }

    std::string_view tick() const { return {d_bytes.data(), static_cast<size_t>(d_length)}; }

private:
    std::array<char, ClassicTick::MAX_LENGTH> d_bytes{};
    int d_length = 0;
};

// Collects ticks in a payload.
class ClassicTickBlobWriter {
public:
    explicit ClassicTickBlobWriter(qenbb::BlobBufferFactory* factory);

    void append(std::string_view tick);
    const qenbb::Blob& blob() const { return d_blob; }

private:
    qenbb::Blob d_blob;
    int32_t d_count = 0;
};

// Reads the ticks of a payload, up to one that is cut off.
class ClassicTickIterator {
public:
    explicit ClassicTickIterator(const qenbb::Blob& payload);
    ClassicTickIterator(const ClassicTickIterator&) = delete;
    ClassicTickIterator& operator=(const ClassicTickIterator&) = delete;

    int tickCount() const { return d_tickCount; }  // as announced; -1 for a payload without a count
    bool next();
    const ClassicTick& tick() const { return d_tick; }  // until the next call

private:
    bool read(int offset, int length) { return d_source.sgetn(&d_bytes[offset], length) == length; }

    qenbb::Blob d_payload;
    qenbb::InBlobStreamBuf d_source;
    std::array<char, ClassicTick::MAX_LENGTH> d_bytes;
    ClassicTick d_tick;
    int d_tickCount = -1;
    int d_numRead = 0;
};

template <class Visitor>
void ClassicTick::visitFields(Visitor&& visit) const {
    const Field inSlot = field(d_bytes.substr(4, 4), d_bytes.substr(8, 4));
    const size_t lengthInSlot = static_cast<unsigned char>(d_bytes[5]);
    if (inSlot.id != 0 && lengthInSlot <= 4) visit(inSlot);

    std::string_view rest = d_bytes.substr(isExtended() ? HEAD_LENGTH : PLAIN_LENGTH);
    while (rest.size() >= 4) {
        const size_t length = static_cast<unsigned char>(rest[1]);
        if (length % 4 != 0 || length > rest.size() - 4) return;
        visit(field(rest.substr(0, 4), rest.substr(4)));
        rest.remove_prefix(4 + length);
    }
}

}  // namespace Tarnwell::apimsg
