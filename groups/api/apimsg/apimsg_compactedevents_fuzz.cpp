// Whatever the compacted reader rebuilds is a sound event, and comes back when it is compacted again.
#include <cstdlib>

#include "apimsg_compactedevents.h"
#include "apimsg_subscriptiondata.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;

// Reads the input as a compacted message, compacts each event again and reads the result. Only
// headers are compared in the second pass, and any mismatch aborts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    qenbb::PooledBlobBufferFactory factory(64);
    SubscriptionDataMsgFormatter again(&factory, SubscriptionDataMsgFormatter::COMPACTED);
    // These are copies, because an event lasts only until the reader moves on.
    std::vector<SubscriptionDataEventHeader> headers;
    for (CompactedMsgIterator reader({reinterpret_cast<const char*>(data), size}); reader.nextCompactedEvent();) {
        if (SubscriptionDataEvent::validateEventSize(reader.event().bytes()) != 0) std::abort();
        headers.push_back(reader.event().header());
        again.appendEvent(reader.event());
    }
    // Each event uses up at least one byte, so more events than bytes would mean that the reader
    // made some up.
    if (headers.size() > size) std::abort();

    const SubscriptionDataPayload payload(again.blob());
    CompactedMsgIterator reader(payload.bytes());
    for (const SubscriptionDataEventHeader& header : headers) {
        if (!reader.nextCompactedEvent() || reader.event().header() != header) std::abort();
    }
    return 0;
}
