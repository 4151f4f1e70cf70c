// Those who receive the ticks of a market: a session of the shared library with a handler, and nats.c, whose callback
// picks the fields out of the same bytes. A run counts only if every tick has arrived and the sum of what was read is
// right.
#pragma once

#include <benchmark/benchmark.h>
#include <nats/nats.h>
#include <zrkapi.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <list>
#include <semaphore>

#include "market.h"

namespace bench {

// Measures what it costs to receive ticks, through sessions of the shared library or through a
// callback of nats.c. Both kinds of receiver hand the sum they read from a tick to add() of their
// common base, which counts, times and checks. receive() creates the receivers, prepares them,
// starts a run on all and only then gathers the results. A run is one warm-up round and numRounds
// measured ones, asked for and acknowledged through the Pace shared with the sender. The counters
// are plain fields, so a run may start only when the ticks of the last one have been read.
constexpr auto PATIENCE = std::chrono::seconds(120);
constexpr int NUM_REPETITIONS = 5;

enum Access { BY_NAME, BY_TEXT, BY_POSITION };
// The first two give processor nanoseconds per tick, of the reading thread or of the whole
// process. The other two give the 50th and the 99th percentile of the nanoseconds from sending to
// reading.
enum Measure { THREAD_TIME, PROCESS_TIME, MEDIAN_DELAY, HIGH_DELAY };

struct Scenario {
    Market market;
    Access access;
    Measure measure;
    int numRounds;  // of the market's packets, behind one that warms up

    // A delay is taken from the one lastSentAtNs, which fits the tick being read only while no
    // later packet is under way.
    bool isOneAtATime() const { return measure == MEDIAN_DELAY || measure == HIGH_DELAY; }
};

// Counts and times the ticks of a run, on the thread that reads them.
class Tally {
public:
    explicit Tally(const Scenario& scenario)
        : d_scenario(scenario),
          d_ticksPerRound(int64_t{scenario.market.numPackets} * scenario.market.ticksPerPacket),
          d_leftInPacket(scenario.market.ticksPerPacket) {}

    Pace* pace() const { return d_pace.get(); }

    void prepare() {}  // once, when the senders of all receivers have been forked

    // Of each run.
    void start() {
        // The first mark falls at the end of the warm-up. With 1000 ticks to a round and 4 rounds,
        // mark() runs at tick 1000 and again at tick 5000.
        d_nextMark = d_ticksPerRound;
        d_numTicks = d_processorNs = d_wallNs = 0;
        d_sum = 0;
        d_delays.clear();
        // Room for every delay, warm-up included, so that add() doesn't have to allocate while it
        // is being timed.
        d_delays.reserve(d_scenario.isOneAtATime() ? d_ticksPerRound * (1 + d_scenario.numRounds) : 0);
        d_pace->maxUnderWay = d_scenario.isOneAtATime() ? 1 : 5000;
        // Added to, not set, because numHandled also runs on from run to run. This comes last:
        // once more packets are wanted, ticks may reach add() on another thread, which needs the
        // fields above already reset.
        d_pace->numWanted += int64_t{d_scenario.market.numPackets} * (1 + d_scenario.numRounds);
    }

    void add(double sum) {
        // The clock is read before any bookkeeping, and before numHandled tells the sender that
        // this packet is done, after which lastSentAtNs may change.
        if (d_scenario.isOneAtATime()) d_delays.push_back(nowNs() - d_pace->lastSentAtNs);
        d_sum += sum;
        if (--d_leftInPacket == 0) {
            d_leftInPacket = d_scenario.market.ticksPerPacket;
            d_pace->numHandled.store(++d_numPackets, std::memory_order_relaxed);
        }
        if (++d_numTicks == d_nextMark) mark();
    }

    // Waits for the end. Nanoseconds a tick; NaN for a run that doesn't count.
    double result() {
        // Acquiring what mark() released also makes the sum, times and delays written by the
        // reading thread visible here.
        if (!d_isDone.try_acquire_for(PATIENCE)) return NAN;
        double expected = 0;
        for (const int stream : d_scenario.market.streamsOfTicks()) expected += d_scenario.market.sumRead(stream);
        // The warm-up is part of the sum, hence 1 + numRounds. A NaN from a misread tick makes
        // d_sum NaN, which is unequal to every number, so that run fails here too.
        if (d_sum != expected * (1 + d_scenario.numRounds)) return NAN;
        if (!d_scenario.isOneAtATime()) return perTick(d_processorNs);
        // Drops the delays of the warm-up, which must happen before sorting mixes them with the
        // others. Of 1000 that remain, the median is element 500 and the high delay element 990.
        d_delays.erase(d_delays.begin(), d_delays.begin() + d_ticksPerRound);
        std::ranges::sort(d_delays);
        return static_cast<double>(d_delays[d_delays.size() * (d_scenario.measure == MEDIAN_DELAY ? 50 : 99) / 100]);
    }
    double ticksPerSecond() const { return 1e9 / perTick(d_wallNs); }

private:
    // At the start of what is measured, and at its end.
    void mark() {
        // The thread's clock fits because add(), and so mark(), runs on the thread that reads.
        const clockid_t clock = d_scenario.measure == THREAD_TIME ? CLOCK_THREAD_CPUTIME_ID : CLOCK_PROCESS_CPUTIME_ID;
        // Both fields are 0 at the first call, which thus stores the clock itself; the second call
        // turns that into the difference. Readings of 700 and 950 leave 250.
        d_processorNs = nowNs(clock) - d_processorNs;
        d_wallNs = nowNs() - d_wallNs;
        if (d_numTicks > d_ticksPerRound) return d_isDone.release();
        d_nextMark += d_ticksPerRound * d_scenario.numRounds;
    }
    double perTick(int64_t total) const { return double(total) / double(d_ticksPerRound * d_scenario.numRounds); }

    const Scenario d_scenario;
    const Shared<Pace> d_pace;
    const int64_t d_ticksPerRound;
    int64_t d_nextMark = 0, d_leftInPacket, d_numTicks = 0, d_numPackets = 0, d_processorNs = 0, d_wallNs = 0;
    double d_sum = 0;
    std::vector<int64_t> d_delays;
    std::binary_semaphore d_isDone{0};
};

// ---- Ours

// A session that has opened the service, and calls onTick(the sum of what it has read) for each tick.
template <class OnTick>
class Subscriber {
public:
    Subscriber(const Market& market, Access access, const std::vector<unsigned short>& ports, OnTick onTick,
               size_t queueSize = 10'000)
        : d_market(market), d_access(access), d_onTick(onTick) {
        // Names are made before the session exists, so that looking them up by text isn't part of
        // reading a tick.
        for (int i = 0; i < market.numRead; ++i) {
            d_texts.push_back(market.nameOf(market.idOf(market.fieldRead(i))));
            d_names.push_back(zrkapi_Name_create(d_texts.back().c_str()));
        }
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        for (size_t i = 0; i < ports.size(); ++i)
            zrkapi_SessionOptions_setServerAddress(options, "127.0.0.1", ports[i], i);
        zrkapi_SessionOptions_setMaxEventQueueSize(options, queueSize);
        const auto handle = [](zrkapi_Event* event, zrkapi_Session*, void* self) {
            static_cast<Subscriber*>(self)->handle(event);
        };
        // The handler may run on another thread from here on. It uses the semaphores and d_onTick,
        // which are initialized before this body, but not d_session, which is assigned only when
        // this call returns.
        d_session = zrkapi_Session_create(options, handle, nullptr, this);
        zrkapi_SessionOptions_destroy(options);
        if (zrkapi_Session_start(d_session) != 0 || zrkapi_Session_openService(d_session, Market::SERVICE) != 0) {
            std::abort();
        }
        // One SessionConnectionUp for each port, so all connections stand before anyone
        // subscribes.
        for (size_t i = 0; i < ports.size(); ++i) d_connections.acquire();
    }
    ~Subscriber() { zrkapi_Session_destroy(d_session); }

    // Returns when all have started.
    void subscribe() {
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        for (int stream = 0; stream < d_market.numStreams; ++stream) {
            zrkapi_CorrelationId id{};
            id.valueType = ZRKAPI_CORRELATION_INT;
            // The stream's number comes back with each of its ticks, where read() checks it
            // against the first field.
            id.value.intValue = stream;
            zrkapi_SubscriptionList_add(list, Market::topicOf(stream).c_str(), &id, nullptr, nullptr, 0, 0);
        }
        if (zrkapi_Session_subscribe(d_session, list, nullptr, nullptr, 0) != 0) std::abort();
        zrkapi_SubscriptionList_destroy(list);
        if (!d_haveStarted.try_acquire_for(PATIENCE)) std::abort();
    }

private:
    void handle(zrkapi_Event* event) {
        const bool isData = zrkapi_Event_eventType(event) == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA;
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            if (isData) {
                d_onTick(read(message));
            } else if (zrkapi_Name_equalsStr(zrkapi_Message_messageType(message), "SubscriptionStarted")) {
                // Released once, by the last stream to start; subscribe() waits for that.
                if (++d_numStarted == d_market.numStreams) d_haveStarted.release();
            } else if (zrkapi_Name_equalsStr(zrkapi_Message_messageType(message), "SessionConnectionUp")) {
                d_connections.release();
            }
        }
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

    double read(zrkapi_Message* message) const {
        const auto stream = static_cast<double>(zrkapi_Message_correlationId(message, 0).value.intValue);
        zrkapi_Element* const fields = zrkapi_Message_elements(message);
        double sum = 0;
        for (int i = 0; i < d_market.numRead; ++i) {
            zrkapi_Element* field = nullptr;
            double value = 0;
            // A name is passed as a handle or as a text, with null for the other; by position, the
            // element's index is enough.
            const int rc = d_access == BY_NAME ? zrkapi_Element_getElement(fields, &field, nullptr, d_names[i])
                           : d_access == BY_TEXT
                               ? zrkapi_Element_getElement(fields, &field, d_texts[i].c_str(), nullptr)
                               : zrkapi_Element_getElementAt(fields, &field, i);
            if (rc != 0 || zrkapi_Element_getValueAsFloat64(field, &value, 0) != 0) return NAN;
            // The first field read must hold the number of the stream. NaN for a mismatch spoils
            // the total, so result() rejects the run.
            if (i == 0 && value != stream) return NAN;
            sum += value;
        }
        return sum;
    }

    const Market d_market;
    const Access d_access;
    OnTick d_onTick;
    std::vector<std::string> d_texts;
    std::vector<zrkapi_Name*> d_names;
    int d_numStarted = 0;
    std::binary_semaphore d_haveStarted{0};
    std::counting_semaphore<> d_connections{0};
    zrkapi_Session* d_session;
};

class Ours : public Tally {
public:
    explicit Ours(const Scenario& scenario)
        : Tally(scenario),
          d_server(scenario.market.serveFeed(pace())),
          d_subscriber(scenario.market, scenario.access, {d_server->port()}, Add{this}) {}

    void prepare() { d_subscriber.subscribe(); }

private:
    struct Add {
        void operator()(double sum) const { tally->add(sum); }
        Tally* tally;
    };

    // Declared before the subscriber, which needs its port, and so destroyed after it.
    const std::unique_ptr<StandIn> d_server;
    Subscriber<Add> d_subscriber;
};

// ---- nats.c

inline double readPayload(const Market& market, const char* payload) {
    // Value i begins at byte 28 + 12 * i: 28, 40, 52. It needn't be aligned for a double, hence
    // the memcpy; its bytes are in big-endian order.
    constexpr int firstValue = 8 + 16 + 4, fieldLength = 12;
    double sum = 0;
    for (int i = 0; i < market.numRead; ++i) {
        uint64_t bits;
        std::memcpy(&bits, payload + firstValue + fieldLength * i, sizeof bits);
        sum += std::bit_cast<double>(be64toh(bits));
    }
    return sum;
}

class Nats : public Tally {
public:
    // The sender starts as a process of its own once the listener exists, and before nats.c is
    // first used here. It then accepts the connection made below.
    explicit Nats(const Scenario& scenario) : Tally(scenario), d_market(scenario.market), d_sender([this] { send(); }) {
        const auto receive = [](natsConnection*, natsSubscription*, natsMsg* message, void* self) {
            static_cast<Nats*>(self)->receive(natsMsg_GetData(message));
            natsMsg_Destroy(message);
        };
        const std::string url = "nats://127.0.0.1:" + std::to_string(d_listener.port());
        if (natsConnection_ConnectTo(&d_connection, url.c_str()) != NATS_OK ||
            natsConnection_Subscribe(&d_subscription, d_connection, "x", receive, this) != NATS_OK) {
            std::abort();
        }
    }
    // Ends the callbacks while the Tally they add to still exists, since members and base are
    // destroyed only after this body.
    ~Nats() {
        natsSubscription_Destroy(d_subscription);
        natsConnection_Destroy(d_connection);
        nats_CloseAndWait(0);
    }

private:
    void send() const {
        std::string packets;
        // By reference, because payload() takes an address, which should point into the sequence
        // and not at a copy of one element.
        for (const int& stream : d_market.streamsOfTicks()) packets += natsMessage(d_market.payload(&stream));
        sendPaced(acceptNatsSubscriber(d_listener), packets, d_market.numPackets, pace());
    }

    void receive(const char* payload) { add(readPayload(d_market, payload)); }

    const Market d_market;
    const Listener d_listener;
    const Process d_sender;
    natsConnection* d_connection = nullptr;
    natsSubscription* d_subscription = nullptr;
};

// ---- Runs

inline void report(benchmark::State& state, double nanoseconds) {
    // One NaN among several receivers makes their sum NaN, so a single bad receiver fails the
    // whole run.
    if (std::isnan(nanoseconds)) return state.SkipWithError("ticks are missing or wrong");
    for (auto _ : state) state.SetIterationTime(nanoseconds * 1e-9);
}

// The repetitions share their receivers: subscribing takes longer than all of them.
template <class Receiver, int numAtOnce = 1>
void receive(benchmark::State& state, const Scenario& scenario) {
    // A list, as receivers hand out their own address to callbacks and must not move. Each
    // instantiation has its own list and counter.
    static std::list<Receiver> receivers;
    static int numRuns = 0;
    if (receivers.empty()) {
        for (int i = 0; i < numAtOnce; ++i) receivers.emplace_back(scenario);
        for (Receiver& receiver : receivers) receiver.prepare();
    }
    // All are started before any is waited for, so that they run at the same time.
    for (Receiver& receiver : receivers) receiver.start();
    double sum = 0;
    for (Receiver& receiver : receivers) sum += receiver.result();
    state.counters["ticks/s"] = receivers.front().ticksPerSecond();
    report(state, sum / numAtOnce);
    // After the fifth run the receivers go, and the next scenario with this instantiation creates
    // its own. This relies on each scenario running all its repetitions.
    if (++numRuns % NUM_REPETITIONS == 0) receivers.clear();
}

inline void add(const std::string& name, void (*run)(benchmark::State&, const Scenario&), const Scenario& scenario) {
    // With a fixed iteration count the library calls the function once per repetition, which the
    // counting in receive() depends on.
    benchmark::RegisterBenchmark(name.c_str(), run, scenario)
        ->Iterations(1)
        ->Repetitions(NUM_REPETITIONS)
        ->UseManualTime();
}

}  // namespace bench
