// What the flat and the generic message have in common, beyond what the formatter and the managers see of them.
#pragma once

#include "apimsg_selfdesceventformatter.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_publishevent.h"

namespace Tarnwell {

class MessageBuilder : public PublishMessageInfo {
public:
    // For the application to read what it has set.
    virtual std::shared_ptr<FieldImpl> rootElement() const = 0;

protected:
    using PublishMessageInfo::PublishMessageInfo;

    // A publisher's events have all four optional words. The network knows better than it what three of them are.
    void fillHeader(apimsg::SubscriptionDataEventHeader* header) const {
        using Event = apimsg::SubscriptionDataEvent;
        header->streamId = static_cast<uint64_t>(metadata.topic->id);
        for (auto* word : {&header->seqno, &header->publisherId, &header->dataSourceId, &header->groupId}) *word = 0;
        header->eventSubType = metadata.fragmentType;
        header->initpaintType = metadata.recapType == ZRKAPI_RECAPTYPE_NONE        ? Event::NO_PAINT
                                : metadata.recapType == ZRKAPI_RECAPTYPE_SOLICITED ? Event::SOLICITED_PAINT
                                                                                   : Event::UNSOLICITED_PAINT;
    }

    static std::string_view finish(apimsg::SelfDescEventFormatter* event, int eventId, int sequenceNumber) {
        event->setEventId(static_cast<uint32_t>(eventId));
        event->header().seqno = static_cast<uint32_t>(sequenceNumber);
        return event->event().bytes();
    }
};

}  // namespace Tarnwell
