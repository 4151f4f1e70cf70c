// A cursor over an event that an application fills: it adds messages to the event, and passes all else on to the
// message that was added last. For one thread at a time.
#pragma once

#include "zrkapi_publishmessageinfoflat.h"

namespace Tarnwell {

class EventFormatterImpl : public zrkapi_EventFormatter {
public:
    explicit EventFormatterImpl(Ref<EventImpl> event);

    [[nodiscard]] int appendMessage(zrkapi_Topic* topic, Name type, std::optional<int> sequenceNumber);
    // Finds the topic by the id when none is given; when both are, they must agree.
    [[nodiscard]] int appendRecapMessage(PublishEventImpl::Recap recap);
    [[nodiscard]] int appendResponse(Name type);

    // Null before the first message. A message that couldn't be added leaves the one before in place.
    PublishMessageInfo* message() const { return d_message; }
    PublishMessageInfoFlat* flatMessage() const { return d_flatMessage; }  // the same message, if it is one

private:
    bool isInsideMessage() const { return !d_flatMessage && d_message && d_message->depth() > 1; }
    int checkCanPublish() const;
    int noteAppended(int rc);

    const Ref<EventImpl> d_event;
    PublishEventImpl* const d_publishEvent;  // the same event, if it is one
    PublishMessageInfo* d_message = nullptr;
    PublishMessageInfoFlat* d_flatMessage = nullptr;
};

}  // namespace Tarnwell
