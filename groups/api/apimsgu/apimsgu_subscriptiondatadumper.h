// Subscription data as text, for people who look for a fault: a line for each event, and one for each of its fields.
// What an event or a field has no room for is left out.
#pragma once

#include <iosfwd>

#include "apimsg_subscriptiondataevent.h"
#include "apimsgu_messageutil.h"

namespace Tarnwell::apimsgu {

// The payload of a SUBSCRIPTION_DATA message.
class MessageUtil::SubscriptionDataDumper {
public:
    explicit SubscriptionDataDumper(const qenbb::Blob* payload) : d_payload(*payload) {}

    friend std::ostream& operator<<(std::ostream& stream, const SubscriptionDataDumper& dumper);

private:
    const qenbb::Blob& d_payload;
};

class MessageUtil::SubscriptionDataEventDumper {
public:
    explicit SubscriptionDataEventDumper(const apimsg::SubscriptionDataEvent* event) : d_event(event) {}

    friend std::ostream& operator<<(std::ostream& stream, const SubscriptionDataEventDumper& dumper);

private:
    const apimsg::SubscriptionDataEvent* d_event;  // null prints nothing
};

}  // namespace Tarnwell::apimsgu
