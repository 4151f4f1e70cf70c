// Fills a tree of elements from one event of subscription data. Nothing fails as a whole: what is damaged, or has no
// place in the schema, is left out and logged, at most once a minute for each kind of fault. Any thread may call it.
#pragma once

#include "apimsg_selfdescevent.h"
#include "apimsg_subscriptiondata.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell {

struct SubscriptionEventParser {
    // Gives the message a read-only tree of that definition with what the event says. The message's private data
    // point into the event: see createMessage().
    static void parse(MessageImpl* message, SchemaFieldDefImpl& definition, const apimsg::SubscriptionDataEvent& event);

    // A message that is filled so, and keeps the payload in which the event lies. The caller gives it its correlation
    // id, and its service, which owns the definition.
    static Ref<MessageImpl> createMessage(SchemaFieldDefImpl& definition, const apimsg::SubscriptionDataEvent& event,
                                          apimsg::SubscriptionDataPayload payload);

    // The steps for the formats.
    static void parseClassic(FieldImpl* root, const apimsg::SubscriptionDataEvent& event);
    static void parseSchemaBased(MessageImpl* message, FieldImpl* root, const apimsg::SubscriptionDataEvent& event);
    static void parseSelfDescribingFields(FieldImpl* root, apimsg::SelfDescEventIterator fields);
    static void parseSelfDescribingFields(FieldImpl* root, const apimsg::SubscriptionDataEvent& event) {
        parseSelfDescribingFields(root, apimsg::SelfDescEventIterator(event));
    }

    static void decodeField(FieldImpl* parent, const apimsg::SelfDescField& field);
};

}  // namespace Tarnwell
