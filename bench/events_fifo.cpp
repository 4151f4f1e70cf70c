// Events from one thread to another, and a burst of them, beside oneTBB's queue.
#include <benchmark/benchmark.h>
#include <tbb/concurrent_queue.h>

#include <thread>

#include "zrkapi_eventfifo.h"
#include "zrkapi_simpleeventlist.h"

using namespace Tarnwell;

namespace {

constexpr int NUM_EVENTS = 100'000, BURST = 1000;

// Both queue types offer the same push and pop, which is all that pull and burst ask of their
// template argument.
struct Ours {
    void push(Ref<EventImpl> event) { queue.pushBack(std::move(event)); }
    Ref<EventImpl> pop() { return queue.popFront(); }
    EventFifo queue;
};

struct Tbb {
    void push(Ref<EventImpl> event) { queue.push(std::move(event)); }
    Ref<EventImpl> pop() {
        Ref<EventImpl> event;
        // This blocks while the queue is empty, so the reader needs no loop of its own.
        queue.pop(event);
        return event;
    }
    tbb::concurrent_bounded_queue<Ref<EventImpl>> queue;
};

Ref<EventImpl> makeEvent() { return make<SimpleEventList>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA); }

// One thread publishes, this one reads.
template <class Queue>
void pull(benchmark::State& state) {
    Queue queue;
    // The loop advances by 100,000 at a time, which makes the result a time per event, with the
    // start and join of the thread included.
    while (state.KeepRunningBatch(NUM_EVENTS)) {
        std::thread publisher([&] {
            for (int i = 0; i < NUM_EVENTS; ++i) queue.push(makeEvent());
        });
        for (int i = 0; i < NUM_EVENTS; ++i) benchmark::DoNotOptimize(queue.pop()->eventType());
        // Joining also ends the use of queue by the publisher before the next batch starts another
        // thread.
        publisher.join();
    }
}

template <class Queue>
void burst(benchmark::State& state) {
    Queue queue;
    while (state.KeepRunningBatch(BURST)) {
        // The queue grows to 1000 events and is then emptied by the same thread, so neither side
        // waits for another.
        for (int i = 0; i < BURST; ++i) queue.push(makeEvent());
        for (int i = 0; i < BURST; ++i) benchmark::DoNotOptimize(queue.pop()->eventType());
    }
}

// The pulls are measured in real time because their work is split between two threads; the bursts
// keep the default CPU time.
BENCHMARK(pull<Ours>)->Name("events/pull/ours")->UseRealTime();
BENCHMARK(pull<Tbb>)->Name("events/pull/oneTBB")->UseRealTime();
BENCHMARK(burst<Ours>)->Name("events/burst/ours");
BENCHMARK(burst<Tbb>)->Name("events/burst/oneTBB");

}  // namespace
