// Whom a tick is for: look-ups at random among 100,000 streams, while another thread replaces a stream every 20 µs.
// Both tables hand out a share of the stream's list.
#include <benchmark/benchmark.h>
#include <tbb/concurrent_hash_map.h>

#include <random>
#include <thread>

#include "zrkapi_deliverytable.h"

namespace {

using namespace Tarnwell;
using StreamId = SubscriptionRegistryStreamId;

constexpr unsigned NUM_STREAMS = 100'000;
constexpr ConnectionContext CONNECTION(0, 1);

// lookUp() calls add, remove and find, so both of these types must offer them with the same
// arguments.
struct Ours {
    void add(const StreamId& stream) { table.add(stream, {}); }
    void remove(const StreamId& stream) { table.removeStream(stream); }
    TickDeliveryListPtr find(const StreamId& stream) const { return table.find(stream); }

    DeliveryTable table;
};

struct OneTbb {
    struct HashCompare {
        // The registry's own hash, so that the two tables don't differ in the quality of the hash
        // given to them. Streams that are equal must have equal hashes.
        static size_t hash(const StreamId& stream) { return SubscriptionRegistryStreamIdHashFunc()(stream); }
        static bool equal(const StreamId& a, const StreamId& b) { return a == b; }
    };
    using Table = tbb::concurrent_hash_map<StreamId, TickDeliveryListPtr, HashCompare>;

    void add(const StreamId& stream) {
        // emplace leaves an existing entry alone, so a stream must be removed before it can be
        // replaced, as the replacer does.
        table.emplace(stream, TickDeliveryList::create(CONNECTION, TickDeliveryList::Records(1)));
    }
    void remove(const StreamId& stream) { table.erase(stream); }
    TickDeliveryListPtr find(const StreamId& stream) const {
        // The accessor holds a read lock on the entry until the function returns, and by then the
        // result has its own share of the list. The entry can be erased afterwards without harm to
        // the caller.
        Table::const_accessor found;
        return table.find(found, stream) ? found->second : nullptr;
    }

    Table table;
};

template <class Table>
void lookUp(benchmark::State& state) {
    Table table;
    for (unsigned id = 0; id < NUM_STREAMS; ++id) table.add({id, CONNECTION});

    // Declared after the table, so it is destroyed first: the jthread asks for the stop and joins
    // while the table still exists.
    const std::jthread replacer([&](std::stop_token stop) {
        std::minstd_rand random(1);
        for (auto due = std::chrono::steady_clock::now(); !stop.stop_requested();) {
            if (std::chrono::steady_clock::now() < due) continue;  // no sleep is that short
            // Counts from the last due time and not from now, so the average rate holds. After a
            // delay of 50 µs the overdue replacements follow at once.
            due += std::chrono::microseconds(20);
            const StreamId stream(random() % NUM_STREAMS, CONNECTION);
            // Until the add below, the stream is in neither form in the table. A look-up may then
            // find nothing, which the reading loop allows for.
            table.remove(stream);
            table.add(stream);
        }
    });
    // Each thread has its own generator, so they share no state but the table. Fixed seeds give
    // both tables the same sequence of ids.
    std::minstd_rand random(2);
    for (auto _ : state) {
        const TickDeliveryListPtr list = table.find({random() % NUM_STREAMS, CONNECTION});
        benchmark::DoNotOptimize(list ? list->service() : nullptr);
    }
}

// Five repetitions, so that the report also shows how far the runs differ.
BENCHMARK(lookUp<Ours>)->Name("look-up among 100,000 streams/ours")->Repetitions(5);
BENCHMARK(lookUp<OneTbb>)->Name("look-up among 100,000 streams/oneTBB")->Repetitions(5);

}  // namespace
