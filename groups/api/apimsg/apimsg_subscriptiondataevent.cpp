/*
 * Checks, reads and writes the binary form of one event. Reading works in place on big-endian
 * bytes, and numbers or flags that have no room come back as absent. Writing runs backwards from
 * the body, so the header's length needn't be known beforehand. Both directions rely on the same
 * order of the announced numbers, that of their bits.
 */
#include "apimsg_subscriptiondataevent.h"

#include <bit>

#include "qors_assert.h"

namespace Tarnwell::apimsg {
namespace {

using Event = SubscriptionDataEvent;

constexpr uint32_t NUMBER_BITS =
    Event::SEQNO_BIT | Event::PUBLISHER_ID_BIT | Event::DATA_SOURCE_ID_BIT | Event::GROUP_ID_BIT;

std::optional<uint32_t> wordAt(std::string_view bytes, size_t offset) {
    if (bytes.size() < offset + 4) return {};
    return qors::loadBigEndian<uint32_t>(bytes.data() + offset);
}

}  // namespace

// The order of the checks matters, as each makes the bytes available that a later one reads:
// headerLength() loads the extended2 word, so code 4 has to be ruled out before.
int SubscriptionDataEvent::validateEventSize(std::string_view bytes) {
    if (bytes.size() < SHORT_HEADER_LENGTH) return 1;
    const Event event(bytes.data());
    if (bytes.size() >= event.extended2Offset()) {  // else the length is cut off itself
        if (event.length() < SHORT_HEADER_LENGTH) return 2;
        if (bytes.size() < event.length()) return 3;
    }
    if (event.hasExtended2() && bytes.size() < event.extended2Offset() + 4) return 4;
    if (bytes.size() < event.extended2Offset()) return 5;
    if (bytes.size() < event.headerLength()) return 6;
    if (event.length() < event.headerLength()) return 7;
    const uint32_t word = event.extended2Word();
    const int numWords = word & EXTENDED2_LENGTH_MASK;
    return event.hasExtended2() && numWords < 1 + std::popcount(word & NUMBER_BITS) ? 8 : 0;
}

std::optional<uint32_t> SubscriptionDataEvent::announcedBy(uint32_t bit) const {
    const uint32_t word = extended2Word();
    if (!(word & bit)) return {};
    // Numbers lie in the order of their bits, behind the section's word. In 0x95 the group id, bit
    // 0x80, has the seqno, 0x10, before it: 1 + 1 words, so it lies at byte 8.
    const size_t numBefore = 1 + std::popcount(word & NUMBER_BITS & (bit - 1));
    return wordAt({d_start + extended2Offset(), extended2Length()}, 4 * numBefore);
}

SubscriptionDataEventHeader SubscriptionDataEvent::header() const {
    // Filled by position, so this order must follow the struct's; two swapped bools would still
    // compile.
    return {streamId(), eventId(),      eventTime(),     format(),       seqno(),      publisherId(), dataSourceId(),
            groupId(),  eventSubType(), initpaintType(), hasExtended2(), isExtended(), traceFlag()};
}

std::optional<double> SubscriptionDataEvent::value() const {
    if (valueLength() == 0 || body().size() < valueLength()) return {};
    if (valueLength() == 4) return std::bit_cast<float>(load<uint32_t>(headerLength()));
    return std::bit_cast<double>(load<uint64_t>(headerLength()));
}

std::optional<int32_t> SubscriptionDataEvent::size() const {
    if (valueLength() == 0) return {};
    return wordAt(body(), valueLength());
}

// One or two behind the size; a hybrid event ends with both.
std::string_view SubscriptionDataEvent::flagsWords() const {
    if (!hasFlags() || !size()) return {};
    // A size that is present means the body reaches this far; otherwise substr() would throw.
    const std::string_view rest = body().substr(valueLength() + 4);
    if (!isHybrid()) return rest;
    return rest.size() < 8 ? std::string_view() : rest.substr(rest.size() - 8);
}

std::optional<uint32_t> SubscriptionDataEvent::shortFlags() const { return wordAt(flagsWords(), 0); }

std::optional<uint32_t> SubscriptionDataEvent::longFlags() const { return wordAt(flagsWords(), 4); }

// The caller keeps MAX_LENGTH, 40 bytes, free before the body: 16 + 4 + 4 and four numbers of 4.
// The body's length should be a multiple of 4, as the header counts whole words.
char* SubscriptionDataEventHeader::storeBefore(char* body, size_t bodyLength, bool hasFlags) const {
    QORS_ASSERT(0 <= eventSubType && eventSubType <= 3 && 0 <= initpaintType && initpaintType <= 3);
    char* start = body;
    const auto prepend = [&](uint32_t word) { qors::storeBigEndian<uint32_t>(start -= 4, word); };

    const auto sectionWords = static_cast<uint32_t>(extended2Length() / 4);
    if (sectionWords) {
        uint32_t word = sectionWords | eventSubType << 8 | initpaintType << 10;
        const auto announce = [&](const std::optional<uint32_t>& number, uint32_t bit) {
            if (!number) return;
            prepend(*number);
            word |= bit;
        };
        // Highest bit first, because writing goes backwards; the seqno then ends up next to the
        // word.
        announce(groupId, Event::GROUP_ID_BIT);
        announce(dataSourceId, Event::DATA_SOURCE_ID_BIT);
        announce(publisherId, Event::PUBLISHER_ID_BIT);
        announce(seqno, Event::SEQNO_BIT);
        prepend(word);
    }

    uint32_t numWords = static_cast<uint32_t>((Event::SHORT_HEADER_LENGTH + bodyLength) / 4) + sectionWords;
    const bool isLong = isExtended || eventId > 0xFFFF || numWords > 0xFF;
    // The extension word counts itself. A body of 1008 bytes gives 256 words, too many for one
    // byte, so the length becomes 257: 1 in the upper part here and 1 in the lower byte below,
    // which relies on this increment.
    if (isLong) prepend(++numWords >> 8 << 16 | eventId >> 16);
    const uint32_t bits = format << Event::FORMAT_SHIFT | (isLong ? Event::EXTENSION_BIT : 0) |
                          (hasFlags ? Event::FLAGS_BIT : 0) | (sectionWords ? Event::EXTENSION2_BIT : 0) |
                          (traceFlag ? Event::TRACE_BIT : 0);
    prepend(bits << 24 | (numWords & 0xFF) << 16 | (eventId & 0xFFFF));
    prepend(eventTime);
    qors::storeBigEndian<uint64_t>(start -= 8, streamId);
    return start;
}

}  // namespace Tarnwell::apimsg
