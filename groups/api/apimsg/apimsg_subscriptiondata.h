// Reads the payload of a SUBSCRIPTION_DATA message: a reserved word, a count, and so many events.
//
//     const SubscriptionDataPayload payload(blob);
//     for (SubscriptionDataMsgIterator events(payload.bytes()); events.nextEvent();) use(events.event());
//
// The message ends before an event that doesn't lie within it.
#pragma once

#include <span>

#include "apimsg_subscriptiondataevent.h"
#include "qenbb_blob.h"

namespace Tarnwell::qutl {
struct CategoryScope;
}

namespace Tarnwell::apimsg {

// The bytes of a payload in one piece. Copies share them.
class SubscriptionDataPayload {
public:
    SubscriptionDataPayload() = default;
    explicit SubscriptionDataPayload(const qenbb::Blob& blob);  // shares its bytes where they lie in one buffer

    std::string_view bytes() const { return {d_buffer.data(), static_cast<size_t>(d_buffer.size())}; }

private:
    qenbb::BlobBuffer d_buffer;
};

// The bytes and the table must outlive it.
class SubscriptionDataMsgIterator {
public:
    static constexpr size_t HEAD_LENGTH = 8;

    explicit SubscriptionDataMsgIterator(std::string_view payload) : d_payload(payload) {
        if (payload.size() >= HEAD_LENGTH) d_numEvents = qors::loadBigEndian<int32_t>(payload.data() + 4);
    }
    // Only the events at these offsets.
    SubscriptionDataMsgIterator(std::string_view payload, std::span<const uint32_t> offsets)
        : d_payload(payload), d_offsets(offsets.data()) {
        if (payload.size() >= HEAD_LENGTH) d_numEvents = static_cast<int>(offsets.size());
    }

    int numEvents() const { return d_numEvents; }  // as announced; -1 for a payload without a head
    uint32_t reserved() const {
        return d_payload.size() < HEAD_LENGTH ? 0 : qors::loadBigEndian<uint32_t>(d_payload.data());
    }

    // False at the end, and ever after.
    bool nextEvent() {
        if (d_numRead >= d_numEvents) return false;
        const std::string_view bytes = rest();
        if (!SubscriptionDataEvent::holdsEvent(bytes)) return false;
        d_event = SubscriptionDataEvent(bytes.data());
        d_end += d_event.length();
        ++d_numRead;
        return true;
    }
    // The same, but ends, and logs why, also where validateEventSize() objects.
    bool nextValidatedEvent();

    const SubscriptionDataEvent& event() const { return d_event; }
    uint32_t offset() const { return static_cast<uint32_t>(d_event.bytes().data() - d_payload.data()); }

protected:
    bool nextValidatedEvent(const qutl::CategoryScope& category);

    int d_numEvents = -1;

private:
    std::string_view rest() const {  // from the next event on
        const size_t start = d_offsets ? std::min<size_t>(d_offsets[d_numRead], d_payload.size()) : d_end;
        return {d_payload.data() + start, d_payload.size() - start};
    }

    std::string_view d_payload;
    const uint32_t* d_offsets = nullptr;
    int d_numRead = 0;
    size_t d_end = HEAD_LENGTH;  // of the events read, where there is no table
    SubscriptionDataEvent d_event;
};

// Gives no event at all, and logs that, where the payload can't hold as many as it announces.
class BufferBasedSubscriptionDataMsgIterator : public SubscriptionDataMsgIterator {
public:
    BufferBasedSubscriptionDataMsgIterator(std::string_view payload, bool validate);

    bool nextEvent();

private:
    bool d_isValidating;
};

}  // namespace Tarnwell::apimsg
