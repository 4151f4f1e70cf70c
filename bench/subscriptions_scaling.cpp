// What a live subscription takes of the heap. And whether the time grows with the number of subscriptions, and no
// faster: each scenario beside itself with fewer. A session of the shared library with a handler, and a server in
// another process that answers at once.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <zrkapi.h>

#include <condition_variable>
#include <mutex>
#include <vector>

#include "network_marketdata.h"
#include "network_streams.h"
#include "standin.h"

namespace {

using namespace bench;
using Tarnwell::network::MarketData;
using Tarnwell::network::Server;
using Tarnwell::network::Streams;

enum Road { LEGACY, ROUTED };
const char* instanceIdFor(Road road) { return road == ROUTED ? "bench" : ""; }
std::string suffixFor(Road road) { return road == ROUTED ? ", routed/" : ", legacy/"; }

class List {
public:
    List(int first, int count) {
        for (int number = first; number < first + count; ++number) {
            zrkapi_CorrelationId id{};
            id.valueType = ZRKAPI_CORRELATION_INT;
            id.value.intValue = number;
            zrkapi_SubscriptionList_add(d_list.get(), topic(number).c_str(), &id, nullptr, nullptr, 0, 0);
        }
    }
    static std::string topic(int number) { return MarketData::NAME + ("/bench/" + std::to_string(number)); }
    operator zrkapi_SubscriptionList*() const { return d_list.get(); }

private:
    std::shared_ptr<zrkapi_SubscriptionList> d_list{zrkapi_SubscriptionList_create(), zrkapi_SubscriptionList_destroy};
};

// Counts the messages of each kind, and knows when the last one came.
class Subscriber {
public:
    enum Kind { ACTIVATED, DEACTIVATED, TERMINATED, CONNECTED, TICK, NUM_KINDS };

    explicit Subscriber(const StandIn& server) {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, server.port());
        zrkapi_SessionOptions_setMaxEventQueueSize(options, 1'000'000);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
        const auto handle = [](zrkapi_Event* event, zrkapi_Session*, void* self) {
            static_cast<Subscriber*>(self)->handle(event);
        };
        session = zrkapi_Session_create(options, handle, nullptr, this);
        zrkapi_SessionOptions_destroy(options);
        if (zrkapi_Session_start(session) != 0 || zrkapi_Session_openService(session, MarketData::NAME) != 0)
            std::abort();
    }
    ~Subscriber() { zrkapi_Session_destroy(session); }

    void subscribe(const List& list) {
        if (zrkapi_Session_subscribe(session, list, nullptr, nullptr, 0) != 0) std::abort();
    }

    // Until there have been so many. Returns the time of the last one.
    int64_t await(Kind kind, int count) {
        std::unique_lock lock(d_mutex);
        d_awaited = {kind, count};
        if (!d_changed.wait_for(lock, std::chrono::minutes(5), [&] { return d_counts[kind] >= count; })) std::abort();
        return d_lastNs[kind];
    }

    zrkapi_Session* session;

private:
    void handle(zrkapi_Event* event) {
        static zrkapi_Name* const names[NUM_KINDS] = {
            zrkapi_Name_create("SubscriptionStreamsActivated"), zrkapi_Name_create("SubscriptionStreamsDeactivated"),
            zrkapi_Name_create("SubscriptionTerminated"), zrkapi_Name_create("SessionConnectionUp"),
            zrkapi_Name_create("Quote")};
        const std::lock_guard lock(d_mutex);
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            const auto kind = Kind(std::ranges::find(names, zrkapi_Message_messageType(message)) - names);
            if (kind == NUM_KINDS) continue;
            d_lastNs[kind] = nowNs();
            if (d_awaited == std::pair(kind, ++d_counts[kind])) d_changed.notify_one();
        }
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

    std::mutex d_mutex;
    std::condition_variable d_changed;
    std::pair<Kind, int> d_awaited{NUM_KINDS, 0};
    int d_counts[NUM_KINDS] = {};
    int64_t d_lastNs[NUM_KINDS] = {};
};

double heapInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return double(heap.uordblks + heap.hblkhd);
}

// When all are active, and their list and their events are gone. What the library's pools have kept of the packets
// counts too: so it is measured in a new process, whose pools are empty.
double bytesOfEach(Road road, int count) {
    const Shared<std::atomic<double>> bytes;
    const Process process([&] {
        const StandIn server(nullptr, nullptr, instanceIdFor(road));
        Subscriber subscriber(server);
        const double before = heapInUse();
        subscriber.subscribe(List(0, count));
        subscriber.await(Subscriber::ACTIVATED, count);
        subscriber.subscribe(List(count, 1));  // behind its answer, no thread is busy with the others any more
        subscriber.await(Subscriber::ACTIVATED, count + 1);
        bytes->store((heapInUse() - before) / count);
    });
    while (bytes->load() == 0) usleep(20'000);
    return bytes->load();
}

// These return nanoseconds.

// For each topic, until its stream is active.
double subscribeInOneList(Road road, int count) {
    const StandIn server(nullptr, nullptr, instanceIdFor(road));
    Subscriber subscriber(server);
    subscriber.subscribe(List(count, 1));  // so that the first answer's one-time work doesn't flatter the long list
    subscriber.await(Subscriber::ACTIVATED, 1);
    const List list(0, count);
    const int64_t start = nowNs();
    subscriber.subscribe(list);
    return double(subscriber.await(Subscriber::ACTIVATED, 1 + count) - start) / count;
}

double unsubscribeOneByOne(Road road, int count) {
    const StandIn server([](Server& server) { server.subject<MarketData>().feed(20'000); }, nullptr,
                         instanceIdFor(road));
    Subscriber subscriber(server);
    subscriber.subscribe(List(0, count));
    subscriber.await(Subscriber::ACTIVATED, count);
    std::vector<List> lists;
    for (int number = 0; number < count; ++number) lists.emplace_back(number, 1);

    const int64_t start = nowNs();
    for (const List& list : lists) zrkapi_Session_unsubscribe(subscriber.session, list, nullptr, 0);
    return double(subscriber.await(Subscriber::TERMINATED, count) - start);
}

// Without the pause before the session connects again, which is the same for any number.
double loseConnection(Road road, int count) {
    const Shared<std::atomic<int64_t>> droppedAtNs;  // -1 asks for it
    const auto drop = [&](Server& server) {
        while (droppedAtNs->load() == 0) usleep(1000);
        droppedAtNs->store(nowNs());
        server.drop();
    };
    const StandIn server([](Server& server) { server.subject<MarketData>().tickAtOnce(); }, drop, instanceIdFor(road));
    Subscriber subscriber(server);
    subscriber.subscribe(List(0, count));
    subscriber.await(Subscriber::TICK, count);

    droppedAtNs->store(-1);
    const int64_t end = subscriber.await(Subscriber::TICK, 2 * count);
    const int64_t pause = subscriber.await(Subscriber::CONNECTED, 2) - subscriber.await(Subscriber::DEACTIVATED, count);
    return double(end - droppedAtNs->load() - std::max<int64_t>(pause, 0));
}

// Many users of one topic: subscribed in one list, moved by a lost connection, and cancelled one by one.
double shareOneStream(Road road, int count) {
    const Shared<std::atomic<bool>> isToDrop;
    const auto share = [=](Server& server) {
        std::vector<std::string> topics;
        for (int number = 0; number < count; ++number) topics.push_back(List::topic(number));
        server.subject<Streams>().shareStream(topics);
    };
    const auto drop = [&](Server& server) {
        while (!isToDrop->load()) usleep(1000);
        server.drop();
    };
    const StandIn server(share, drop, instanceIdFor(road));
    Subscriber subscriber(server);

    const int64_t start = nowNs();
    subscriber.subscribe(List(0, count));
    subscriber.await(Subscriber::ACTIVATED, count);
    isToDrop->store(true);
    subscriber.await(Subscriber::ACTIVATED, 2 * count);
    const int64_t pause = subscriber.await(Subscriber::CONNECTED, 2) - subscriber.await(Subscriber::DEACTIVATED, count);
    for (int number = 0; number < count; ++number) {
        zrkapi_Session_unsubscribe(subscriber.session, List(number, 1), nullptr, 0);
    }
    return double(subscriber.await(Subscriber::TERMINATED, count) - start - std::max<int64_t>(pause, 0));
}

const bool s_isRegistered = [] {
    for (const Road road : {LEGACY, ROUTED}) {
        const auto measure = [=](benchmark::State& state) {
            for (auto _ : state) state.counters["bytes"] = bytesOfEach(road, 100'000);
        };
        const std::string name = "memory of a subscription" + suffixFor(road) + "ours";
        benchmark::RegisterBenchmark(name.c_str(), measure)->Iterations(1);
    }

    const auto add = [](const std::string& name, double (*run)(Road, int), int count, int fewer) {
        for (const Road road : {LEGACY, ROUTED}) {
            for (const int number : {count, fewer}) {
                const std::string full =
                    name + suffixFor(road) + (number == count ? "ours" : "only " + std::to_string(fewer));
                benchmark::RegisterBenchmark(full.c_str(),
                                             [=](benchmark::State& state) {
                                                 for (auto _ : state) state.SetIterationTime(run(road, number) / 1e9);
                                             })
                    ->Iterations(1)
                    ->Repetitions(3)
                    ->UseManualTime();
            }
        }
    };
    add("one of 100,000 topics in a list", subscribeInOneList, 100'000, 1000);
    add("50,000 unsubscribed one by one", unsubscribeOneByOne, 50'000, 25'000);
    add("connection lost under 50,000", loseConnection, 50'000, 25'000);
    add("32,000 on one stream come, move and go", shareOneStream, 32'000, 16'000);
    return true;
}();

}  // namespace
