// One tick at a time, with a pause of 100 µs after each: from the call that publishes it until the other end has it.
#include <benchmark/benchmark.h>
#include <zmq.h>

#include <thread>

#include "publishing_provider.h"

using namespace bench;

namespace {

constexpr int PACKET_LENGTH = TICK_LENGTH + PACKET_OVERHEAD;

// send() returns the time at which it began to publish. The reader counts PACKET_LENGTH for each tick.
void measure(benchmark::State& state, int percentile, const Intake& intake, auto send) {
    std::vector<int64_t> timesNs(5'000);
    intake.await(0);
    for (auto _ : state) {
        for (int64_t& timeNs : timesNs) {
            usleep(100);
            const int64_t numBytes = intake.numBytes, sentAtNs = send();
            intake.await(numBytes + PACKET_LENGTH);
            timeNs = intake.lastReadAtNs - sentAtNs;
        }
        std::ranges::sort(timesNs);
        state.SetIterationTime(timesNs[timesNs.size() * percentile / 100] * 1e-9);
    }
}

int64_t publishOne(const Provider& provider) {
    zrkapi_Event* const event = provider.makeEvent(0, 1, 0);
    const int64_t sentAtNs = nowNs();
    provider.publish(event);
    zrkapi_Event_release(event);
    return sentAtNs;
}

void count(Intake* intake) {
    intake->lastReadAtNs = nowNs();
    intake->numBytes += PACKET_LENGTH;
}

// ---- To a process that only reads

void oursToReader(benchmark::State& state) {
    const Sink sink(1);
    const Provider provider({sink.port()}, 1);
    measure(state, 50, *sink.intake.get(), [&] { return publishOne(provider); });
}

void sendToReader(benchmark::State& state) {
    Listener listener;
    const Shared<Intake> intake;
    const Process reader([&] { intake->readAll(listener.accept()); });
    const int socket = listener.connect(), isOn = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
    const std::string packet(PACKET_LENGTH, 'x');
    measure(state, 50, *intake.get(), [&] {
        const int64_t sentAtNs = nowNs();
        sendAll(socket, packet);
        return sentAtNs;
    });
    close(socket);
}

// ---- Through a process that relays, to a subscriber's handler

// A provider with one topic, and a consumer that counts its ticks.
class Relayed {
public:
    Relayed() {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        check(zrkapi_SessionOptions_setServerPort(options, d_server.port()));
        zrkapi_SessionOptions_setMaxEventQueueSize(options, 1'000'000);
        d_consumer = zrkapi_Session_create(options, handle, nullptr, &intake);
        zrkapi_SessionOptions_destroy(options);
        check(zrkapi_Session_start(d_consumer));
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        const zrkapi_CorrelationId unset{};
        check(zrkapi_SubscriptionList_add(list, quoteTopic(0).c_str(), &unset, nullptr, nullptr, 0, 0));
        check(zrkapi_Session_subscribe(d_consumer, list, nullptr, nullptr, 0));
        zrkapi_SubscriptionList_destroy(list);
    }
    ~Relayed() { zrkapi_Session_destroy(d_consumer); }

private:
    static void handle(zrkapi_Event* event, zrkapi_Session*, void* userData) {
        Intake* const intake = static_cast<Intake*>(userData);
        const bool isData = zrkapi_Event_eventType(event) == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA;
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            if (isData)
                count(intake);
            else if (zrkapi_Message_typeString(message) == std::string_view("SubscriptionStarted"))
                intake->isReading = true;
        }
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

    const StandIn d_server{defineQuotes};
    zrkapi_Session* d_consumer;

public:
    const Provider provider{{d_server.port()}, 1};
    Intake intake{};
};

void oursRelayed(benchmark::State& state, int percentile) {
    const Relayed relayed;
    measure(state, percentile, relayed.intake, [&] { return publishOne(relayed.provider); });
}

void libzmqRelayed(benchmark::State& state, int percentile) {
    const Shared<std::array<std::atomic<int>, 2>> ports;
    const Process proxy([&] {
        void *const context = zmq_ctx_new(), *const in = zmq_socket(context, ZMQ_XSUB),
                    *const out = zmq_socket(context, ZMQ_XPUB);
        ports->at(0) = bindToAnyPort(in);
        ports->at(1) = bindToAnyPort(out);
        zmq_proxy(in, out, nullptr);
    });
    while (ports->at(1) == 0) usleep(1000);

    // Each end has its own threads, as each of our sessions has.
    void *const publishing = zmq_ctx_new(), *const subscribing = zmq_ctx_new();
    Intake intake{};
    std::thread subscriber([&] {
        void* const socket = zmq_socket(subscribing, ZMQ_SUB);
        zmq_setsockopt(socket, ZMQ_SUBSCRIBE, "", 0);
        connectToPort(socket, ports->at(1));
        for (char packet[PACKET_LENGTH]; zmq_recv(socket, packet, sizeof packet, 0) >= 0;) count(&intake);
        zmq_close(socket);
    });
    void* const socket = zmq_socket(publishing, ZMQ_XPUB);
    connectToPort(socket, ports->at(0));
    char packet[PACKET_LENGTH] = {};
    intake.isReading = zmq_recv(socket, packet, 1, 0) >= 0;  // the subscription
    measure(state, percentile, intake, [&] {
        const int64_t sentAtNs = nowNs();
        zmq_send(socket, packet, sizeof packet, 0);
        return sentAtNs;
    });
    zmq_close(socket);
    for (void* context : {publishing, subscribing}) zmq_ctx_term(context);
    subscriber.join();
}

void oursRelayedFlatOut(benchmark::State& state) {
    constexpr int NUM_TICKS = 200'000, TICKS_PER_EVENT = 100;
    const Relayed relayed;
    relayed.intake.await(0);
    for (int64_t numSent = 0; state.KeepRunningBatch(NUM_TICKS);) {
        for (int i = 0; i < NUM_TICKS; i += TICKS_PER_EVENT) relayed.provider.publishNew(0, TICKS_PER_EVENT, i);
        relayed.intake.await((numSent += NUM_TICKS) * PACKET_LENGTH);
    }
    state.SetItemsProcessed(state.iterations());
}

void once(benchmark::internal::Benchmark* benchmark) { benchmark->UseManualTime()->Iterations(1); }

BENCHMARK(oursToReader)->Name("One tick to a reader, median/ours")->Apply(once);
BENCHMARK(sendToReader)->Name("One tick to a reader, median/send")->Apply(once);
BENCHMARK_CAPTURE(oursRelayed, , 50)->Name("One tick relayed, median/ours")->Apply(once);
BENCHMARK_CAPTURE(libzmqRelayed, , 50)->Name("One tick relayed, median/libzmq")->Apply(once);
BENCHMARK_CAPTURE(oursRelayed, , 99)->Name("One tick relayed, 99th percentile/ours")->Apply(once);
BENCHMARK_CAPTURE(libzmqRelayed, , 99)->Name("One tick relayed, 99th percentile/libzmq")->Apply(once);
BENCHMARK(oursRelayedFlatOut)->Name("Ticks relayed flat out/ours")->UseRealTime();

}  // namespace
