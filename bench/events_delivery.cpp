// Events from one thread to another through a bare queue, and from a session to its application, which reads them or
// has them handed to its handler. The peers neither count what is pending nor warn anybody.
#include <benchmark/benchmark.h>
#include <tbb/concurrent_queue.h>

#include <boost/asio.hpp>
#include <thread>

#include "qormt_latch.h"
#include "zrkapi_eventfifo.h"
#include "zrkapi_sessioneventmanager.h"

using namespace Tarnwell;

namespace {

// NUM_EVENTS is also the batch size given to KeepRunningBatch, so a reported time is per event,
// and the cost of starting a thread is spread over 100,000 of them.
constexpr int NUM_EVENTS = 100'000, BURST = 1000;

Ref<EventImpl> makeEvent() { return make<SimpleEventList>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA); }

SessionEventManager::Settings makeSettings() {
    SessionEventManager::Settings settings;
    // This makes 1,000,000 places. No benchmark here has more than one batch of 100,000 events
    // pending, since each batch is drained before the next begins.
    settings.queueSize = 10 * NUM_EVENTS;
    return settings;
}

struct Fifo {
    void push(Ref<EventImpl> event) { queue.pushBack(std::move(event)); }
    Ref<EventImpl> pop() { return queue.popFront(); }
    EventFifo queue;
};

struct Session {
    void push(Ref<EventImpl> event) { publish(std::move(event)); }
    Ref<EventImpl> pop() { return manager.nextEvent(0); }
    // The manager must be declared before publish, whose initializer calls it; members are built
    // in the order of their declaration.
    SessionEventManager manager{makeSettings(), {}};
    EventPublisher publish = manager.eventPublisher();
};

struct Tbb {
    void push(Ref<EventImpl> event) { queue.push(std::move(event)); }
    Ref<EventImpl> pop() {
        Ref<EventImpl> event;
        // The pop of a bounded queue blocks until there is an item, so event is filled when it
        // returns.
        queue.pop(event);
        return event;
    }
    tbb::concurrent_bounded_queue<Ref<EventImpl>> queue;
};

template <class Queue>
void pull(benchmark::State& state) {
    Queue queue;
    while (state.KeepRunningBatch(NUM_EVENTS)) {
        std::thread publisher([&] {
            for (int i = 0; i < NUM_EVENTS; ++i) queue.push(makeEvent());
        });
        // The reader takes exactly as many events as the publisher pushes, so the queue is empty
        // again after the batch. Each event is made on one thread and released on this one, at the
        // end of the full expression.
        for (int i = 0; i < NUM_EVENTS; ++i) benchmark::DoNotOptimize(queue.pop()->eventType());
        publisher.join();
    }
}

template <class Queue>
void burst(benchmark::State& state) {
    Queue queue;
    while (state.KeepRunningBatch(BURST)) {
        // All pushes come before the first pop, so the one thread never has to wait in pop for
        // another to publish.
        for (int i = 0; i < BURST; ++i) queue.push(makeEvent());
        for (int i = 0; i < BURST; ++i) benchmark::DoNotOptimize(queue.pop()->eventType());
    }
}

// This thread publishes, and one of a dispatcher calls the handler.
template <class Publish>
void publishAll(benchmark::State& state, std::atomic<int>& numHandled, const Publish& publish) {
    while (state.KeepRunningBatch(NUM_EVENTS)) {
        // The count can restart here because the previous batch ended only after all its events
        // had been counted.
        numHandled = 0;
        for (int i = 0; i < NUM_EVENTS; ++i) publish(makeEvent());
        // wait(n) blocks only while the count still equals n. If the last event is counted between
        // the load and the wait, it returns at once; otherwise the notification from count() ends
        // it.
        for (int n = numHandled; n < NUM_EVENTS; n = numHandled) numHandled.wait(n);
    }
}

void count(std::atomic<int>& numHandled, const Ref<EventImpl>& event) {
    benchmark::DoNotOptimize(event->eventType());
    // The increment is atomic and yields the new value, so just one call per batch sees 100,000
    // and wakes the publisher. The earlier ones skip the notification.
    if (++numHandled == NUM_EVENTS) numHandled.notify_one();
}

void handleOurs(benchmark::State& state) {
    // Declared before the manager, and so destroyed after it, because the handler keeps a
    // reference to it.
    std::atomic<int> numHandled{0};
    SessionEventManager manager(makeSettings(), {}, [&](Ref<EventImpl> event) { count(numHandled, event); });
    if (manager.start() != 0) return state.SkipWithError("no dispatcher");
    publishAll(state, numHandled, manager.eventPublisher());
}

void handleAsio(benchmark::State& state) {
    std::atomic<int> numHandled{0};
    boost::asio::thread_pool pool(1);
    auto strand = boost::asio::make_strand(pool);
    publishAll(state, numHandled, [&](Ref<EventImpl> event) {
        // The event is moved into the posted function, which owns it until it has run; numHandled
        // is captured by reference and outlives the pool's work through the join below.
        boost::asio::post(strand, [&, event = std::move(event)] { count(numHandled, event); });
    });
    pool.join();
}

// Real time is used where a second thread takes part, as the CPU time of this thread would leave
// out its waiting.
BENCHMARK(pull<Fifo>)->Name("queue/pull/ours")->UseRealTime();
BENCHMARK(pull<Tbb>)->Name("queue/pull/oneTBB")->UseRealTime();
BENCHMARK(burst<Fifo>)->Name("queue/burst/ours");
BENCHMARK(burst<Tbb>)->Name("queue/burst/oneTBB");

BENCHMARK(pull<Session>)->Name("session/pull/ours")->UseRealTime();
// The same function as in queue/pull, registered again so that the session scenario has a peer
// under its own name.
BENCHMARK(pull<Tbb>)->Name("session/pull/oneTBB")->UseRealTime();
BENCHMARK(burst<Session>)->Name("session/burst/ours");
BENCHMARK(burst<Tbb>)->Name("session/burst/oneTBB");
BENCHMARK(handleOurs)->Name("session/handler/ours")->UseRealTime();
BENCHMARK(handleAsio)->Name("session/handler/Boost.Asio")->UseRealTime();

}  // namespace
