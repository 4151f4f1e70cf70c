// Ticks from the socket to the code that reads their fields: through a session of the shared library with a handler;
// through protobuf in a bare loop, each tick with its length in front; and through nats.c, whose callback picks the
// fields out of the same bytes. A sender in another process holds back so that nothing is dropped. A run counts only if
// every tick has arrived and the sum of what was read is right.
//
// The handler's thread doesn't read the socket, which the one thread of a bare loop does: the rows of the whole process
// compare the same work.
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>

#include <cstring>
#include <thread>

#include "receivers.h"
#include "ticks.pb.h"

namespace {

using namespace bench;
namespace pb = google::protobuf;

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

// ---- Runs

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
    Subscriber subscriber(market, scenario.access, {server->port()}, onTick, 4 * market.numStreams);
    const int64_t start = nowNs();
    subscriber.subscribe();
    const bool isRight = isDone.try_acquire_for(PATIENCE) && missing == 0;
    report(state, isRight ? static_cast<double>(nowNs() - start) / market.numStreams : NAN);
}

const bool s_isRegistered = [] {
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
