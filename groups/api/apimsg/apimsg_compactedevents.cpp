/*
 * Compacts events into flags and numbers and rebuilds them. The compactor and the iterator each
 * keep a CompactionState that changes in step: a number is written only if it differs from the
 * last one, and whatever is left out is taken from the state. So events must be read from the
 * start of the message and in order, and both sides must handle the numbers of an event in the
 * same sequence. The compactor gathers these in a Head, because the flags that precede them are
 * known only at the end.
 */
#include "apimsg_compactedevents.h"

#include <cmath>

#include "apimsg_selfdescevent.h"
#include "qenbb_blobutil.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {
namespace {

using Event = SubscriptionDataEvent;

constexpr uint32_t MORE = 0x80;  // another byte follows: of a number, and of the flags but for byte 1

// Byte 0. An event id from 1 to 3 stands in it.
constexpr uint32_t EVENT_ID_SHIFT = 5, HAS_STREAM_ID = 0x10, HAS_TIME = 8, HAS_DOUBLE = 4, HAS_SINGLE = 2, HAS_SIZE = 1;

// Byte 1, beside the format. The rest of it is a position in this table.
constexpr uint32_t HAS_BYTE2 = 8;
// SAME means that the word is there but equals the one before, so no number follows. The values
// are written as they are in byte 2.
enum Presence : uint32_t { ABSENT, SAME, NEW };
using FlagsWords = std::pair<Presence, Presence>;  // short, long
// The position is what the message holds, so the order is part of the form. Position 7 has no
// entry, and the reader takes it for damage.
constexpr FlagsWords flagsCodes[] = {{ABSENT, ABSENT}, {SAME, SAME}, {SAME, ABSENT}, {SAME, NEW},
                                     {NEW, ABSENT},    {NEW, NEW},   {NEW, SAME}};

// Byte 2 has the Presence of each id, in the order of CompactionState::ids. Byte 3 has subtype and paint.
constexpr uint32_t HAS_SEQNO = 1;
// Both addExtension() and readExtension() go through this table, which keeps the order of the
// numbers and their bits alike. Each Presence takes two bits: 5 and 6, 3 and 4, 1 and 2. Bit 0 is
// left for HAS_SEQNO and bit 7 for MORE.
constexpr struct {
    std::optional<uint32_t> SubscriptionDataEventHeader::*member;
    int shift;
} ids[] = {{&SubscriptionDataEventHeader::groupId, 5},
           {&SubscriptionDataEventHeader::dataSourceId, 3},
           {&SubscriptionDataEventHeader::publisherId, 1}};

// A format that isn't named in these functions has data but neither value nor fields, and its
// bytes pass through as they stand.
bool hasData(int format) { return format != Event::CLASSIC && format != Event::CLASSIC64; }
bool isHybrid(int format) { return format == Event::CLASSIC_HYBRID || format == Event::CLASSIC64_HYBRID; }
bool hasValue(int format) { return !hasData(format) || isHybrid(format); }
bool hasFields(int format) { return format == Event::SELF_DESCRIBING || isHybrid(format); }

// New long flags of an event without data announce words that follow them, and that say nothing.
size_t extraLength(uint32_t longFlags) { return 4 * (longFlags >> 16 & 0xFF); }

void appendTo(qenbb::Blob* blob, std::string_view bytes) {
    qenbb::BlobUtil::append(blob, bytes.data(), 0, static_cast<int>(bytes.size()));
}

}  // namespace

// The bytes of flags, and the numbers behind them.
class EventCompactor::Head {
public:
    void addBytes(std::string_view bytes) { d_length += bytes.copy(&d_numbers[d_length], bytes.size()); }

    // In groups of 7 bits, the most significant first.
    void addNumber(uint64_t number) {
        // Starts at the group of the highest bit set. 300 has 9 bits, so shift is 7, then 0, which
        // gives 82 2C. The | 1 makes 0 come out as one byte.
        for (int shift = (static_cast<int>(std::bit_width(number | 1)) - 1) / 7 * 7; shift >= 0; shift -= 7) {
            d_numbers[d_length++] = static_cast<char>((number >> shift & 0x7F) | (shift ? MORE : 0));
        }
    }
    // type_identity_t leaves Number to be deduced from previous alone, so that a plain number
    // converts to the optional.
    template <class Number>
    Presence addIfNew(std::type_identity_t<std::optional<Number>> number, Number* previous) {
        if (!number) return ABSENT;
        if (*number == *previous) return SAME;
        addNumber(*previous = *number);
        return NEW;
    }

    void appendTo(qenbb::Blob* message) const {
        char bytes[5] = {};
        std::ranges::transform(flags, bytes, [](uint32_t byte) { return static_cast<char>(byte); });
        // Each byte tells whether the next one is there, so the count follows from the first byte
        // that doesn't.
        size_t count = !(flags[0] & MORE) ? 1 : !(flags[1] & HAS_BYTE2) ? 2 : !(flags[2] & MORE) ? 3 : 4;
        if (count == 2 && flags[1] & MORE) ++count;  // readers take the top bit of the format for that of more flags
        apimsg::appendTo(message, {bytes, count});
        apimsg::appendTo(message, {d_numbers.data(), d_length});
        apimsg::appendTo(message, std::string(numExtraBytes, '\0'));
    }

    std::array<uint32_t, 4> flags{};
    size_t numExtraBytes = 0;

private:
    // The ten are event id, time, size, short and long flags, three ids, sequence number and data
    // length. A further number in the form needs 5 more bytes here.
    std::array<char, 10 + 8 + 10 * 5> d_numbers;  // stream id, value, and ten numbers of 32 bits
    size_t d_length = 0;
};

// NaN is unequal to everything, so the first value is written whatever it is. For the same reason
// a NaN is written each time.
EventCompactor::EventCompactor() : d_previous{.singleValue = NAN, .doubleValue = NAN} {}

void EventCompactor::append(qenbb::Blob* message, uint64_t streamId, uint32_t eventId, const Event& event,
                            bool emitFlags, bool emitExtension, const std::set<int>& excludedFieldIds) {
    const int format = event.format();
    Head head;
    head.flags[1] = format << Event::FORMAT_SHIFT;
    // Other ids leave 0 in these bits, which tells the reader that the id follows as the first
    // number.
    if (eventId >= 1 && eventId <= 3) {
        head.flags[0] = eventId << EVENT_ID_SHIFT;
    } else {
        head.addNumber(eventId);
    }
    if (head.addIfNew(streamId, &d_previous.streamId) == NEW) head.flags[0] |= HAS_STREAM_ID;
    if (head.addIfNew(event.eventTime(), &d_previous.eventTime) == NEW) head.flags[0] |= HAS_TIME;
    if (hasValue(format)) addValueAndSize(&head, event);
    if (emitFlags && event.hasFlags()) addFlagsWords(&head, event);
    if (emitExtension && event.hasExtended2() && !hasValue(format)) addExtension(&head, event);
    // Without byte 1 the reader assumes CLASSIC without flags words, so it is left out in just
    // that case.
    if (head.flags[1] != Event::CLASSIC << Event::FORMAT_SHIFT) head.flags[0] |= MORE;
    if (!hasData(format)) return head.appendTo(message);

    // Runs twice, since the length precedes the data: once to add up the pieces and once to append
    // them. Without excluded ids the fields are a single piece.
    const auto forEachPiece = [&](auto take) {
        if (!hasFields(format)) return take(event.body());
        if (excludedFieldIds.empty()) return take(SelfDescEventIterator::fieldsOf(event));
        for (SelfDescEventIterator fields(event); fields.next();) {
            if (!excludedFieldIds.contains(fields.field().id())) take(fields.field().bytes());
        }
    };
    size_t length = 0;
    forEachPiece([&](std::string_view piece) { length += piece.size(); });
    // Data is counted in words, rounded up: 6 bytes count as 2 words and get 2 bytes of padding
    // below.
    head.addNumber((length + 3) / 4);
    head.appendTo(message);
    forEachPiece([&](std::string_view piece) { appendTo(message, piece); });
    appendTo(message, {"\0\0\0", -length % 4});
}

void EventCompactor::addValueAndSize(Head* head, const Event& event) {
    const bool isSingle = event.valueLength() == 4;
    // Single and double values are remembered apart, so an event is compared with the last one of
    // its own width.
    double& previous = isSingle ? d_previous.singleValue : d_previous.doubleValue;
    if (const std::optional<double> value = event.value(); value && *value != previous) {
        previous = *value;
        head->addBytes(event.body().substr(0, event.valueLength()));
        head->flags[0] |= isSingle ? HAS_SINGLE : HAS_DOUBLE;
    }
    if (head->addIfNew(event.size(), &d_previous.size) == NEW) head->flags[0] |= HAS_SIZE;
}

void EventCompactor::addFlagsWords(Head* head, const Event& event) {
    std::optional<uint32_t> shortFlags = event.shortFlags();
    if (!hasValue(event.format())) {
        ZRK_LOG_CATEGORY("SubscriptionDataMsgFormatter::appendEventCompacted");
        ZRK_LOG(WARN) << "formatCode:" << event.format() << " flags not allowed";
        // The table has no entry for long flags beside absent short ones. This is also the value
        // the state starts with, so it counts as SAME unless other short flags came before.
        shortFlags = UINT32_MAX;
    }
    const FlagsWords words{head->addIfNew(shortFlags, &d_previous.shortFlags),
                           head->addIfNew(event.longFlags(), &d_previous.longFlags)};
    head->flags[1] |= static_cast<uint32_t>(std::ranges::find(flagsCodes, words) - flagsCodes);
    // addIfNew() has already stored the event's long flags here. 0x00020003 announces 2 words,
    // thus 8 bytes of zeros.
    if (words.second == NEW && !hasData(event.format())) head->numExtraBytes = extraLength(d_previous.longFlags);
}

void EventCompactor::addExtension(Head* head, const Event& event) {
    const SubscriptionDataEventHeader header = event.header();
    head->flags[1] |= HAS_BYTE2;
    head->flags[3] = header.eventSubType | header.initpaintType << 2;
    // This assigns, so it has to come before the loop adds its bits.
    if (head->flags[3]) head->flags[2] = MORE;
    for (size_t i = 0; i < std::size(ids); ++i) {
        head->flags[2] |= head->addIfNew(header.*ids[i].member, &d_previous.ids[i]) << ids[i].shift;
    }
    // The sequence number isn't compared with the one before; it is written whenever there is one.
    if (header.seqno) {
        head->addNumber(*header.seqno);
        head->flags[2] |= HAS_SEQNO;
    }
}

CompactedMsgIterator::CompactedMsgIterator(std::string_view payload)
    : d_rest(payload), d_previous{.singleValue = -1, .doubleValue = -1} {
    if (payload.size() >= 4) d_numEvents = qors::loadBigEndian<int32_t>(readBytes(4).data());
}

bool CompactedMsgIterator::nextCompactedEvent() {
    // A payload that announces more events than it has ends with its bytes. As each event takes at
    // least one byte, a huge count can't keep the loop going.
    if (d_numRead >= d_numEvents || d_rest.empty() || d_isDamaged) return false;
    ++d_numRead;
    try {
        readEvent();
    } catch (const std::length_error&) {
        d_isDamaged = true;
    }
    if (!d_isDamaged) d_event = d_builder->event();
    return !d_isDamaged;
}

std::string_view CompactedMsgIterator::readBytes(uint64_t length) {
    if (length > d_rest.size()) {
        d_isDamaged = true;
        // Eight bytes, counting the literal's terminator, are enough for the largest value a
        // caller loads before anyone looks at d_isDamaged.
        return {"\0\0\0\0\0\0\0", 8};
    }
    const std::string_view bytes = d_rest.substr(0, static_cast<size_t>(length));
    d_rest.remove_prefix(bytes.size());
    return bytes;
}

uint32_t CompactedMsgIterator::readByte() { return static_cast<unsigned char>(readBytes(1)[0]); }

uint64_t CompactedMsgIterator::readNumber() {
    uint64_t number = 0;
    // At the end of the payload readByte() gives 0, which has no MORE bit and so ends the loop.
    for (uint32_t byte = MORE; byte & MORE;) {
        byte = readByte();
        number = number << 7 | (byte & 0x7F);
    }
    return number;
}

void CompactedMsgIterator::readNumberIf(bool isThere, uint32_t* number) {
    if (isThere) *number = static_cast<uint32_t>(readNumber());
}

void CompactedMsgIterator::readEvent() {
    ZRK_LOG_CATEGORY("SubscriptionDataMsgIterator::nextCompactedEvent");
    const uint32_t byte0 = readByte();
    // The default matches what EventCompactor::append() leaves out.
    const uint32_t byte1 = byte0 & MORE ? readByte() : Event::CLASSIC << Event::FORMAT_SHIFT;
    const uint32_t byte2 = byte1 & HAS_BYTE2 ? readByte() : 0;
    const uint32_t byte3 = byte2 & MORE ? readByte() : 0;
    for (uint32_t last = byte1 & HAS_BYTE2 ? byte3 : byte1; last & MORE;) last = readByte();  // flags of the future

    SubscriptionDataEventHeader header{.eventId = byte0 >> EVENT_ID_SHIFT & 3};
    header.format = static_cast<int>(byte1 >> Event::FORMAT_SHIFT);
    ZRK_LOG(TRACE) << "Format code is:" << header.format;
    // This must come before flagsCodes is indexed below.
    if ((byte0 & HAS_SINGLE && byte0 & HAS_DOUBLE) || (byte1 & 7) >= std::size(flagsCodes)) {
        d_isDamaged = true;
        return;
    }
    // A double without byte 1 means CLASSIC64. The compactor doesn't use this short form, since it
    // writes byte 1 for that format.
    if (!(byte0 & MORE) && byte0 & HAS_DOUBLE) header.format = Event::CLASSIC64;

    readNumberIf(header.eventId == 0, &header.eventId);
    if (byte0 & HAS_STREAM_ID) d_previous.streamId = readNumber();
    readNumberIf(byte0 & HAS_TIME, &d_previous.eventTime);
    if (byte0 & HAS_SINGLE) {
        d_previous.singleValue = std::bit_cast<float>(qors::loadBigEndian<uint32_t>(readBytes(4).data()));
    } else if (byte0 & HAS_DOUBLE) {
        d_previous.doubleValue = std::bit_cast<double>(qors::loadBigEndian<uint64_t>(readBytes(8).data()));
    }
    readNumberIf(byte0 & HAS_SIZE, &d_previous.size);
    const auto [shortFlags, longFlags] = flagsCodes[byte1 & 7];
    readNumberIf(shortFlags == NEW, &d_previous.shortFlags);
    readNumberIf(longFlags == NEW, &d_previous.longFlags);

    header.streamId = d_previous.streamId;
    header.eventTime = d_previous.eventTime;
    if (!hasData(header.format)) {
        // Only the low 16 bits of the id are kept for an event without data: 70000 becomes 4464.
        header.eventId &= 0xFFFF;
        if (longFlags == NEW) readBytes(extraLength(d_previous.longFlags));
    } else if (byte1 & HAS_BYTE2) {
        // The numbers of a hybrid's extension are still read, to get past them and to keep
        // d_previous in step, but its header stays without them.
        SubscriptionDataEventHeader unused;
        readExtension(hasValue(header.format) ? &unused : &header, byte2, byte3);
    }

    d_builder.emplace(header);
    if (hasValue(header.format)) {
        const bool isSingle = header.format == Event::CLASSIC || header.format == Event::CLASSIC_HYBRID;
        d_builder->appendValueAndSize(isSingle ? d_previous.singleValue : d_previous.doubleValue,
                                      static_cast<int32_t>(d_previous.size));
    }
    if (hasData(header.format)) readData(header.format);
    // The flags words were read before the data but are appended after it. A hybrid gets both: if
    // its long flags are absent, the last ones known stand in.
    if (hasValue(header.format) && shortFlags != ABSENT) {
        const bool hasBoth = longFlags != ABSENT || isHybrid(header.format);
        d_builder->appendFlags(d_previous.shortFlags, hasBoth ? std::optional(d_previous.longFlags) : std::nullopt);
    }
}

void CompactedMsgIterator::readExtension(SubscriptionDataEventHeader* header, uint32_t byte2, uint32_t byte3) {
    header->hasExtended2 = true;
    header->eventSubType = byte3 & 3;
    header->initpaintType = byte3 >> 2 & 3;
    for (size_t i = 0; i < std::size(ids); ++i) {
        const uint32_t presence = byte2 >> ids[i].shift & 3;
        readNumberIf(presence == NEW, &d_previous.ids[i]);
        if (presence != ABSENT) header->*ids[i].member = d_previous.ids[i];
    }
    if (byte2 & HAS_SEQNO) header->seqno = static_cast<uint32_t>(readNumber());
}

void CompactedMsgIterator::readData(int format) {
    // Multiplied in 64 bits, 0x40000001 words are 4294967300 bytes and exceed the payload; in 32
    // bits they would wrap to 4.
    std::string_view data = readBytes(uint64_t{4} * static_cast<uint32_t>(readNumber()));
    // The padding stays in, as the message gives the length in words only.
    if (!hasFields(format)) return d_builder->appendBytes(data);
    for (SelfDescEventIterator fields(data); fields.next();) {
        const SelfDescField& field = fields.field();
        d_builder->appendField(field.id(), field.dataType(), field.data(), field.isNull());
        data.remove_prefix(field.bytes().size());
    }
    if (data.size() >= 4) d_isDamaged = true;  // less is padding
}

}  // namespace Tarnwell::apimsg
