// Ticks from the socket to the code that reads their fields: through a session of the shared library with a handler;
// through protobuf in a bare loop, each tick with its length in front; and through nats.c, whose callback picks the
// fields out of the same bytes. A sender in another process holds back so that nothing is dropped. A run counts only if
// every tick has arrived and the sum of what was read is right.
//
// The handler's thread doesn't read the socket, which the one thread of a bare loop does: the rows of the whole process
// compare the same work.
#include <benchmark/benchmark.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <nats/nats.h>
#include <zrkapi.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <list>
#include <semaphore>
#include <thread>

#include "ticks.pb.h"
#include "ticks_market.h"

namespace {

using namespace bench;
namespace pb = google::protobuf;

constexpr auto PATIENCE = std::chrono::seconds(120);

enum Access { BY_NAME, BY_TEXT, BY_POSITION };
enum Measure { THREAD_TIME, PROCESS_TIME, MEDIAN_DELAY, HIGH_DELAY };

struct Scenario {
    Market market;
    Access access;
    Measure measure;
    int numRounds;  // of the market's packets, behind one that warms up

    bool isOneAtATime() const { return measure == MEDIAN_DELAY || measure == HIGH_DELAY; }
};

// Counts and times the ticks of a run, on the thread that reads them.
class Tally {
public:
    explicit Tally(const Scenario& scenario)
        : d_scenario(scenario),
          d_ticksPerRound(int64_t{scenario.market.numPackets} * scenario.market.ticksPerPacket),
          d_nextMark(d_ticksPerRound),
          d_leftInPacket(scenario.market.ticksPerPacket) {}

    Pace* pace() const { return d_pace.get(); }

    void start() {
        d_delays.reserve(d_scenario.isOneAtATime() ? d_ticksPerRound * (1 + d_scenario.numRounds) : 0);
        d_pace->maxUnderWay = d_scenario.isOneAtATime() ? 1 : 5000;
        d_pace->numWanted = int64_t{d_scenario.market.numPackets} * (1 + d_scenario.numRounds);
    }

    void add(double sum) {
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
        if (!d_isDone.try_acquire_for(PATIENCE)) return NAN;
        double expected = 0;
        for (const int stream : d_scenario.market.streamsOfTicks()) expected += d_scenario.market.sumRead(stream);
        if (d_sum != expected * (1 + d_scenario.numRounds)) return NAN;
        if (!d_scenario.isOneAtATime()) return perTick(d_processorNs);
        d_delays.erase(d_delays.begin(), d_delays.begin() + d_ticksPerRound);
        std::ranges::sort(d_delays);
        return static_cast<double>(d_delays[d_delays.size() * (d_scenario.measure == MEDIAN_DELAY ? 50 : 99) / 100]);
    }
    double ticksPerSecond() const { return 1e9 / perTick(d_wallNs); }

private:
    // At the start of what is measured, and at its end.
    void mark() {
        const clockid_t clock = d_scenario.measure == THREAD_TIME ? CLOCK_THREAD_CPUTIME_ID : CLOCK_PROCESS_CPUTIME_ID;
        d_processorNs = nowNs(clock) - d_processorNs;
        d_wallNs = nowNs() - d_wallNs;
        if (d_numTicks > d_ticksPerRound) return d_isDone.release();
        d_nextMark += d_ticksPerRound * d_scenario.numRounds;
    }
    double perTick(int64_t total) const { return double(total) / double(d_ticksPerRound * d_scenario.numRounds); }

    const Scenario d_scenario;
    const Shared<Pace> d_pace;
    const int64_t d_ticksPerRound;
    int64_t d_nextMark, d_leftInPacket, d_numTicks = 0, d_numPackets = 0, d_processorNs = 0, d_wallNs = 0;
    double d_sum = 0;
    std::vector<int64_t> d_delays;
    std::binary_semaphore d_isDone{0};
};

// ---- Ours

// A session that has opened the service, and calls onTick(the sum of what it has read) for each tick.
template <class OnTick>
class Subscriber {
public:
    Subscriber(const Market& market, Access access, unsigned short port, OnTick onTick, size_t queueSize = 10'000)
        : d_market(market), d_access(access), d_onTick(onTick) {
        for (int i = 0; i < market.numRead; ++i) {
            d_texts.push_back(market.nameOf(market.idOf(market.fieldRead(i))));
            d_names.push_back(zrkapi_Name_create(d_texts.back().c_str()));
        }
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, port);
        zrkapi_SessionOptions_setMaxEventQueueSize(options, queueSize);
        const auto handle = [](zrkapi_Event* event, zrkapi_Session*, void* self) {
            static_cast<Subscriber*>(self)->handle(event);
        };
        d_session = zrkapi_Session_create(options, handle, nullptr, this);
        zrkapi_SessionOptions_destroy(options);
        if (zrkapi_Session_start(d_session) != 0 || zrkapi_Session_openService(d_session, Market::SERVICE) != 0) {
            std::abort();
        }
    }
    ~Subscriber() { zrkapi_Session_destroy(d_session); }

    // Returns when all have started.
    void subscribe() {
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        for (int stream = 0; stream < d_market.numStreams; ++stream) {
            zrkapi_CorrelationId id{};
            id.valueType = ZRKAPI_CORRELATION_INT;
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
                if (++d_numStarted == d_market.numStreams) d_haveStarted.release();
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
            const int rc = d_access == BY_NAME ? zrkapi_Element_getElement(fields, &field, nullptr, d_names[i])
                           : d_access == BY_TEXT
                               ? zrkapi_Element_getElement(fields, &field, d_texts[i].c_str(), nullptr)
                               : zrkapi_Element_getElementAt(fields, &field, i);
            if (rc != 0 || zrkapi_Element_getValueAsFloat64(field, &value, 0) != 0) return NAN;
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
    zrkapi_Session* d_session;
};

class Ours : public Tally {
public:
    explicit Ours(const Scenario& scenario)
        : Tally(scenario),
          d_server(scenario.market.serveFeed(pace())),
          d_subscriber(scenario.market, scenario.access, d_server->port(), Add{this}) {
        d_subscriber.subscribe();
    }

private:
    struct Add {
        void operator()(double sum) const { tally->add(sum); }
        Tally* tally;
    };

    const std::unique_ptr<StandIn> d_server;
    Subscriber<Add> d_subscriber;
};

// ---- Protobuf. Its message has just the fields of the tick, and is used again and again, which is its best.

class Dynamic {
public:
    explicit Dynamic(const Scenario& scenario) : d_access(scenario.access) {
        const Market& market = scenario.market;
        pb::FileDescriptorProto file;
        file.set_name("prices");
        pb::DescriptorProto& description = *file.add_message_type();
        description.set_name("Prices");
        for (int i = 0; i < market.numFields; ++i) {
            pb::FieldDescriptorProto& field = *description.add_field();
            field.set_name(market.nameOf(market.idOf(i)));
            field.set_number(1 + i);
            field.set_type(pb::FieldDescriptorProto::TYPE_DOUBLE);
            field.set_label(pb::FieldDescriptorProto::LABEL_OPTIONAL);
        }
        d_type = d_pool.BuildFile(file)->message_type(0);
        d_message.reset(d_factory.GetPrototype(d_type)->New());
        d_reflection = d_message->GetReflection();
        for (int i = 0; i < market.numRead; ++i) d_fields.push_back(d_type->field(market.fieldRead(i)));
    }

    std::string write(int stream) const {
        for (int i = 0; i < d_type->field_count(); ++i) {
            d_reflection->SetDouble(d_message.get(), d_type->field(i), Market::valueOf(stream, i));
        }
        return d_message->SerializeAsString();
    }

    double read(const char* bytes, int length) {
        if (!d_message->ParseFromArray(bytes, length)) return NAN;
        double sum = 0;
        for (const pb::FieldDescriptor* const field : d_fields) {
            sum += d_reflection->GetDouble(*d_message,
                                           d_access == BY_TEXT ? d_type->FindFieldByName(field->name()) : field);
        }
        return sum;
    }

private:
    const Access d_access;
    pb::DescriptorPool d_pool;
    pb::DynamicMessageFactory d_factory;
    const pb::Descriptor* d_type;
    std::unique_ptr<pb::Message> d_message;
    const pb::Reflection* d_reflection;
    std::vector<const pb::FieldDescriptor*> d_fields;
};

class Generated {
public:
    explicit Generated(const Scenario&) {}

    double read(const char* bytes, int length) {
        if (!d_prices.ParseFromArray(bytes, length)) return NAN;
        return d_prices.price0() + d_prices.price4() + d_prices.price8() + d_prices.price12() + d_prices.price16();
    }

private:
    Prices d_prices;
};

template <class Reader>
class Protobuf : public Tally {
public:
    explicit Protobuf(const Scenario& scenario)
        : Tally(scenario), d_reader(scenario), d_sender([&] { send(scenario); }), d_thread([this] { receive(); }) {}
    ~Protobuf() {
        shutdown(d_socket, SHUT_RDWR);
        d_thread.join();
        close(d_socket);
    }

private:
    void send(const Scenario& scenario) const {
        const Dynamic writer(scenario);
        std::string packets;
        for (const int stream : scenario.market.streamsOfTicks()) {
            const std::string tick = writer.write(stream);
            const int length = static_cast<int>(tick.size());
            packets.append(reinterpret_cast<const char*>(&length), sizeof length).append(tick);
        }
        sendPaced(d_listener.accept(), packets, scenario.market.numPackets, pace());
    }

    void receive() {
        std::vector<char> buffer(128 * 1024);
        size_t end = 0;
        for (ssize_t count; (count = ::read(d_socket, &buffer[end], buffer.size() - end)) > 0;) {
            end += count;
            size_t start = 0;
            for (int length; end - start >= sizeof length; start += sizeof length + length) {
                std::memcpy(&length, &buffer[start], sizeof length);
                if (end - start < sizeof length + length) break;
                add(d_reader.read(&buffer[start + sizeof length], length));
            }
            std::memmove(buffer.data(), buffer.data() + start, end -= start);
        }
    }

    Reader d_reader;
    Listener d_listener;
    const Process d_sender;
    const int d_socket = d_listener.connect();
    std::thread d_thread;
};

// ---- nats.c

class Nats : public Tally {
public:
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
    ~Nats() {
        natsSubscription_Destroy(d_subscription);
        natsConnection_Destroy(d_connection);
        nats_CloseAndWait(0);
    }

private:
    void send() const {
        std::string packets;
        for (const int& stream : d_market.streamsOfTicks()) packets += natsMessage(d_market.payload(&stream));
        sendPaced(acceptNatsSubscriber(d_listener), packets, d_market.numPackets, pace());
    }

    void receive(const char* payload) {
        constexpr int firstValue = 8 + 16 + 4, fieldLength = 12;
        double sum = 0;
        for (int i = 0; i < d_market.numRead; ++i) {
            uint64_t bits;
            std::memcpy(&bits, payload + firstValue + fieldLength * i, sizeof bits);
            sum += std::bit_cast<double>(be64toh(bits));
        }
        add(sum);
    }

    const Market d_market;
    const Listener d_listener;
    const Process d_sender;
    natsConnection* d_connection = nullptr;
    natsSubscription* d_subscription = nullptr;
};

// ---- Runs

void report(benchmark::State& state, double nanoseconds) {
    if (std::isnan(nanoseconds)) return state.SkipWithError("ticks are missing or wrong");
    for (auto _ : state) state.SetIterationTime(nanoseconds * 1e-9);
}

template <class Receiver, int numAtOnce = 1>
void receive(benchmark::State& state, const Scenario& scenario) {
    std::list<Receiver> receivers;
    for (int i = 0; i < numAtOnce; ++i) receivers.emplace_back(scenario);
    for (Receiver& receiver : receivers) receiver.start();
    double sum = 0;
    for (Receiver& receiver : receivers) sum += receiver.result();
    state.counters["ticks/s"] = receivers.front().ticksPerSecond();
    report(state, sum / numAtOnce);
}

// From the call that subscribes to the first tick of the last stream; for each subscription.
void subscribeOneByOne(benchmark::State& state, const Scenario& scenario) {
    const Market& market = scenario.market;
    const std::unique_ptr<StandIn> server = market.serveOneByOne();
    std::binary_semaphore isDone(0);
    double missing = 0;
    for (int stream = 0; stream < market.numStreams; ++stream) missing += market.sumRead(stream);
    const auto onTick = [&, numTicks = 0](double sum) mutable {
        missing -= sum;
        if (++numTicks == market.numStreams) isDone.release();
    };
    Subscriber subscriber(market, scenario.access, server->port(), onTick, 4 * market.numStreams);
    const int64_t start = nowNs();
    subscriber.subscribe();
    const bool isRight = isDone.try_acquire_for(PATIENCE) && missing == 0;
    report(state, isRight ? static_cast<double>(nowNs() - start) / market.numStreams : NAN);
}

const bool s_isRegistered = [] {
    const auto add = [](const std::string& name, void (*run)(benchmark::State&, const Scenario&),
                        const Scenario& scenario) {
        benchmark::RegisterBenchmark(name.c_str(), run, scenario)->Iterations(1)->Repetitions(5)->UseManualTime();
    };
    constexpr Market quotes{50'000, 10, 20, 5, 10'000}, images{100, 1, 1000, 1000, 200}, trades{100, 1, 4, 3, 100'000};

    for (const auto& [name, scenario] :
         {std::pair<std::string, Scenario>("5 of 20 fields by name", {quotes, BY_NAME, THREAD_TIME, 10}),
          {"5 of 20 fields by name, whole process", {quotes, BY_NAME, PROCESS_TIME, 10}},
          {"5 of 20 fields by text", {quotes, BY_TEXT, THREAD_TIME, 10}},
          {"1,000 fields by position", {images, BY_POSITION, THREAD_TIME, 25}}}) {
        add(name + "/ours", receive<Ours>, scenario);
        add(name + "/DynamicMessage", receive<Protobuf<Dynamic>>, scenario);
        if (scenario.access == BY_NAME) add(name + "/generated", receive<Protobuf<Generated>>, scenario);
    }

    Market fewTrades = trades;
    fewTrades.numPackets = 500;
    for (const auto& [name, scenario] :
         {std::pair<std::string, Scenario>("a tick a packet, whole process", {trades, BY_NAME, PROCESS_TIME, 10}),
          {"one tick at a time, median", {fewTrades, BY_NAME, MEDIAN_DELAY, 6}},
          {"one tick at a time, 99th percentile", {fewTrades, BY_NAME, HIGH_DELAY, 6}}}) {
        add(name + "/ours", receive<Ours>, scenario);
        add(name + "/nats.c", receive<Nats>, scenario);
    }

    for (const auto& [name, access] :
         {std::pair<std::string, Access>("4 sessions by name", BY_NAME), {"4 sessions by text", BY_TEXT}}) {
        add(name + "/ours", receive<Ours, 4>, {quotes, access, THREAD_TIME, 10});
        add(name + "/1 session", receive<Ours>, {quotes, access, THREAD_TIME, 10});
    }

    add("each of 50,000 subscriptions/ours", subscribeOneByOne, {{50'000, 1, 4, 3, 0}, BY_NAME, {}, 0});
    add("each of 50,000 subscriptions/of 25,000", subscribeOneByOne, {{25'000, 1, 4, 3, 0}, BY_NAME, {}, 0});
    return true;
}();

}  // namespace
