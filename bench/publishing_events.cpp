// Quotes of ten fields from nothing to their bytes in a buffer, without a socket; the time is that of one quote. The
// peer is code that protobuf has generated for this very message.
#include <benchmark/benchmark.h>

#include "publishing_provider.h"
#include "zrkapi_publishevent.h"

using namespace bench;

// The header of the messages has some names of its own, and the library exports no C++.
Tarnwell::Name::Name(std::string_view text) : d_handle(zrkapi_Name_create(std::string(text).c_str())) {}

namespace {

// No exported function encodes without sending: so this asks the messages, as the session does.
void ours(benchmark::State& state, int numTicks) {
    const StandIn server(defineQuotes);
    const Provider provider({server.port()}, 1);
    std::string packet;
    for (int64_t number = 0; state.KeepRunningBatch(numTicks); number += numTicks) {
        zrkapi_Event* const event = provider.makeEvent(0, numTicks, number);
        packet.clear();
        for (auto* const message : static_cast<Tarnwell::PublishEventImpl*>(event)->messages()) {
            if (message->prepare()) packet += message->encode(message->metadata.eventId, static_cast<int>(number));
        }
        zrkapi_Event_release(event);
    }
    if (packet.size() != size_t{TICK_LENGTH} * numTicks) state.SkipWithError("The ticks have another length");
}

void protobuf(benchmark::State& state, int numTicks) {
    std::string packet;
    for (int64_t number = 0; state.KeepRunningBatch(numTicks);) {
        packet.clear();
        for (int i = 0; i < numTicks; ++i) appendPeerQuote(&packet, number++);
    }
}

BENCHMARK_CAPTURE(ours, , 1)->Name("Fill and encode, 1 to an event/ours");
BENCHMARK_CAPTURE(protobuf, , 1)->Name("Fill and encode, 1 to an event/protobuf");
BENCHMARK_CAPTURE(ours, , 100)->Name("Fill and encode, 100 to an event/ours");
BENCHMARK_CAPTURE(protobuf, , 100)->Name("Fill and encode, 100 to an event/protobuf");

}  // namespace
