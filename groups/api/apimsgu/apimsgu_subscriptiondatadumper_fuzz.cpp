// Any payload of subscription data can be walked, event by event and field by field, within its bytes; and dumped.
#include <cstdlib>
#include <sstream>

#include "apimsg_selfdescevent.h"
#include "apimsg_subscriptiondata.h"
#include "apimsgu_subscriptiondatadumper.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view payload(reinterpret_cast<const char*>(data), size);
    std::ostringstream text;
    size_t numSteps = 0;
    for (apimsg::SubscriptionDataMsgIterator events(payload); events.nextEvent(); ++numSteps) {
        const apimsg::SubscriptionDataEvent& event = events.event();
        const int code = event.validateEventSize(payload.substr(events.offset()));
        if (code != 0 && code != 8) std::abort();
        // Writing the data to a stream reads each of their bytes, so a view that leaves the
        // payload shows up under a memory checker.
        for (apimsg::SelfDescEventIterator fields(event); fields.next(); ++numSteps) text << fields.field().data();
        text << apimsg::SchemaBasedEventReader(event).schemaPart() << event.longFlags().value_or(0)
             << apimsgu::MessageUtil::SubscriptionDataEventDumper(&event);
    }
    // An event or a field takes at least one word of 4 bytes, so 40 bytes allow 10 steps at most;
    // more would mean that the walk doesn't advance properly.
    if (numSteps > size / 4) std::abort();
    return 0;
}
