// Ticks as fast as they go, from the first call until the other ends have read the last byte; the time is that of one
// tick. We fill a new event for every call, unless the scenario says otherwise. "libzmq" sends as many bytes that are
// ready; "libzmq+protobuf" first fills and encodes the same quote.
#include <benchmark/benchmark.h>
#include <zmq.h>

#include <deque>
#include <thread>

#include "publishing_provider.h"

using namespace bench;

namespace {

constexpr int NUM_TICKS = 400'000;

struct Load {
    int numThreads, ticksPerEvent, numConnections;
    Provider::Naming naming = Provider::BY_HANDLE;
    bool isEventReady = false;

    int ticksPerThread() const { return NUM_TICKS / numThreads; }
};

// Each thread calls send(its number); then awaitArrival() waits for all that were sent so far.
void measure(benchmark::State& state, const Load& load, auto send, auto awaitArrival) {
    for (int64_t numSent = 0; state.KeepRunningBatch(NUM_TICKS);) {
        std::vector<std::jthread> threads;
        for (int i = 0; i < load.numThreads; ++i) threads.emplace_back(send, i);
        threads.clear();
        awaitArrival(numSent += NUM_TICKS);
    }
}

void ours(benchmark::State& state, const Load& load) {
    std::deque<Sink> sinks;
    std::vector<unsigned short> ports;
    for (int i = 0; i < load.numConnections; ++i) ports.push_back(sinks.emplace_back(load.numThreads).port());
    const Provider provider(ports, load.numThreads);
    const auto send = [&](int topic) {
        zrkapi_Event* const ready = provider.makeEvent(topic, load.ticksPerEvent, 0);
        for (int i = 0; i < load.ticksPerThread(); i += load.ticksPerEvent) {
            load.isEventReady ? provider.publish(ready)
                              : provider.publishNew(topic, load.ticksPerEvent, i, load.naming);
        }
        zrkapi_Event_release(ready);
    };
    const auto awaitArrival = [&](int64_t numTicks) {
        for (const Sink& sink : sinks)
            sink.intake->await(numTicks * TICK_LENGTH + numTicks / load.ticksPerEvent * PACKET_OVERHEAD);
    };
    awaitArrival(0);
    measure(state, load, send, awaitArrival);
}

// Events of one tick go by PUSH, from a socket for each thread; others by PUB, which here waits for room as we do.
void libzmq(benchmark::State& state, const Load& load, bool encodes) {
    const bool isPush = load.ticksPerEvent == 1;
    struct Reader {
        std::atomic<int> port;
        std::atomic<int64_t> numMessages;
    };
    std::deque<Shared<Reader>> readers(load.numConnections);
    std::deque<Process> processes;
    for (const Shared<Reader>& reader : readers) {
        processes.emplace_back([&] {
            void* const socket = zmq_socket(zmq_ctx_new(), isPush ? ZMQ_PULL : ZMQ_SUB);
            if (!isPush) zmq_setsockopt(socket, ZMQ_SUBSCRIBE, "", 0);
            reader->port = bindToAnyPort(socket);
            char message[TICK_LENGTH + PACKET_OVERHEAD];
            for (int64_t count = 0; zmq_recv(socket, message, sizeof message, 0) >= 0;) {
                reader->numMessages.store(++count, std::memory_order_relaxed);
            }
        });
        while (reader->port == 0) usleep(1000);
    }

    void* const context = zmq_ctx_new();
    std::vector<void*> sockets;
    for (int i = 0; i < load.numThreads; ++i) {
        void* const socket = sockets.emplace_back(zmq_socket(context, isPush ? ZMQ_PUSH : ZMQ_XPUB));
        const int isOn = 1;
        if (!isPush) zmq_setsockopt(socket, ZMQ_XPUB_NODROP, &isOn, sizeof isOn);
        if (!isPush) zmq_setsockopt(socket, ZMQ_XPUB_VERBOSE, &isOn, sizeof isOn);
        for (const Shared<Reader>& reader : readers) {
            connectToPort(socket, reader->port);
            if (char subscription; !isPush) zmq_recv(socket, &subscription, 1, 0);
        }
    }
    const auto send = [&](int thread) {
        std::string message(TICK_LENGTH + (isPush ? PACKET_OVERHEAD : 0), 'x');
        for (int i = 0; i < load.ticksPerThread(); ++i) {
            if (encodes) message.clear(), appendPeerQuote(&message, i);
            zmq_send(sockets[thread], message.data(), message.size(), 0);
        }
    };
    measure(state, load, send, [&](int64_t numTicks) {
        for (const Shared<Reader>& reader : readers) {
            while (reader->numMessages < numTicks) usleep(20);
        }
    });
    for (void* socket : sockets) zmq_close(socket);
    zmq_ctx_term(context);
}

const bool isRegistered = [] {
    const std::pair<std::string, Load> scenarios[] = {
        {"1 thread, 1 to an event", {1, 1, 1}},
        {"1 thread, the same event again", {1, 1, 1, Provider::BY_HANDLE, true}},
        {"4 threads, 1 to an event", {4, 1, 1}},
        {"4 threads, names as texts", {4, 1, 1, Provider::BY_TEXT}},
        {"100 to an event", {1, 100, 1}},
        {"100 to an event, 8 connections", {1, 100, 8}}};
    for (const auto& [name, load] : scenarios) {
        const auto add = [&, scenario = "Publish, " + name + '/'](const char* who, auto... call) {
            benchmark::RegisterBenchmark((scenario + who).c_str(), call...)->UseRealTime();
        };
        add("ours", ours, load);
        if (load.naming == Provider::BY_TEXT) continue;
        add("libzmq", libzmq, load, false);
        if (!load.isEventReady) add("libzmq+protobuf", libzmq, load, true);
    }
    return true;
}();

}  // namespace
