// The compacted form of subscription data: a count of 4 bytes, and events whose headers are a few bytes of flags and
// numbers of variable length. What equals the value of the event before it in the message is left out. The form has no
// trace flag, and the classic formats have no extended2 section in it.
#pragma once

#include <array>
#include <set>
#include <string>

#include "apimsg_selfdesceventformatter.h"

namespace Tarnwell::apimsg {

// What the events of a message have said so far.
struct CompactionState {
    uint64_t streamId = UINT64_MAX;
    uint32_t eventTime = UINT32_MAX, size = UINT32_MAX;
    double singleValue, doubleValue;
    uint32_t shortFlags = UINT32_MAX, longFlags = UINT32_MAX;
    std::array<uint32_t, 3> ids{UINT32_MAX, UINT32_MAX, UINT32_MAX};  // of group, data source and publisher
};

// Writes the events of one message; SubscriptionDataMsgFormatter has one.
class EventCompactor {
public:
    EventCompactor();

    void append(qenbb::Blob* message, uint64_t streamId, uint32_t eventId, const SubscriptionDataEvent& event,
                bool emitFlags, bool emitExtension, const std::set<int>& excludedFieldIds);

private:
    class Head;

    void addValueAndSize(Head* head, const SubscriptionDataEvent& event);
    void addFlagsWords(Head* head, const SubscriptionDataEvent& event);
    void addExtension(Head* head, const SubscriptionDataEvent& event);

    CompactionState d_previous;
};

// Rebuilds ordinary events from a payload, which must outlive it.
class CompactedMsgIterator {
public:
    explicit CompactedMsgIterator(std::string_view payload);

    int numEvents() const { return d_numEvents; }  // as announced; -1 for a payload without a count

    // False at the end, which comes before an event that is cut off or undefined, and ever after.
    bool nextCompactedEvent();
    const SubscriptionDataEvent& event() const { return d_event; }  // until the next call

private:
    // Where the bytes don't suffice these give zeros, and the event counts as damaged.
    std::string_view readBytes(uint64_t length);
    uint32_t readByte();
    uint64_t readNumber();
    void readNumberIf(bool isThere, uint32_t* number);

    void readEvent();
    void readExtension(SubscriptionDataEventHeader* header, uint32_t byte2, uint32_t byte3);
    void readData(int format);

    std::string_view d_rest;
    bool d_isDamaged = false;
    int d_numEvents = -1;
    int d_numRead = 0;
    CompactionState d_previous;
    std::optional<SelfDescEventFormatter> d_builder;
    SubscriptionDataEvent d_event;
};

}  // namespace Tarnwell::apimsg
