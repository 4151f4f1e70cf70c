// Jobs from one thread to others, and timers, beside Boost.Asio, oneTBB and moodycamel's queue.
#include <benchmark/benchmark.h>
#include <concurrentqueue/blockingconcurrentqueue.h>
#include <tbb/concurrent_queue.h>
#include <tbb/task_arena.h>

#include <atomic>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <utility>

#include "qencc_timeditemqueue.h"
#include "qenmt_fixedthreadpool.h"
#include "qenmt_multiqueuethreadpool.h"

using namespace Tarnwell;
namespace asio = boost::asio;

namespace {

constexpr int NUM_WORKERS = 4, NUM_QUEUES = 8, BOUND = 1000, NUM_JOBS = 100'000, NUM_TIMERS = 10'000;

// A tiny job with 24 bytes of its own.
struct TinyJob {
    std::atomic<int>* left;
    int64_t first, second;

    void operator()() const {
        benchmark::DoNotOptimize(first + second);
        // fetch_sub returns the value before the subtraction, so 1 marks the last job of the
        // batch, the only one that wakes the waiting thread.
        if (left->fetch_sub(1) == 1) left->notify_one();
    }
};

// The time of a job from its making until all have run. enqueue(number, job) hands a job over.
template <class Enqueue>
void runJobs(benchmark::State& state, Enqueue enqueue) {
    while (state.KeepRunningBatch(NUM_JOBS)) {
        std::atomic<int> left{NUM_JOBS};
        for (int i = 0; i < NUM_JOBS; ++i) enqueue(i, TinyJob{&left, i, i});
        // The value is loaded again after every wake-up, and the loop ends only at 0. A wait on a
        // value that has changed meanwhile returns at once.
        for (int now = left; now != 0; now = left) left.wait(now);
    }
}

// Jobs over a queue that comes without threads.
template <class Pop, class Push>
void runOnWorkers(benchmark::State& state, Pop pop, Push push) {
    std::vector<std::thread> workers;
    for (int i = 0; i < NUM_WORKERS; ++i) {
        workers.emplace_back([&] {
            // The comma first pops into job and then tests it: an empty function ends the worker,
            // and any other is run as the loop's step.
            for (std::function<void()> job; pop(job), job;) job();
        });
    }
    runJobs(state, [&](int, const TinyJob& job) { push(job); });
    // nullptr becomes an empty function. Each worker takes exactly one and leaves, so there must
    // be one per worker; they follow when all jobs have run.
    for (int i = 0; i < NUM_WORKERS; ++i) push(nullptr);
    // The workers hold references to pop, and through it to the caller's queue, so they must end
    // before this function returns.
    for (std::thread& worker : workers) worker.join();
}

void threadPoolOurs(benchmark::State& state) {
    qenmt::ThreadPool pool(qormt::ThreadAttributes(), NUM_WORKERS, NUM_WORKERS, 10'000);
    if (pool.start() != 0) return state.SkipWithError("no threads");
    runJobs(state, [&](int, const TinyJob& job) { (void)pool.enqueueJob(job); });
}

void boundedOurs(benchmark::State& state) {
    qenmt::FixedThreadPool pool(NUM_WORKERS, BOUND);
    if (pool.start() != 0) return state.SkipWithError("no threads");
    runJobs(state, [&](int, const TinyJob& job) { (void)pool.enqueueJob(job); });
}

void boundedTbb(benchmark::State& state) {
    tbb::concurrent_bounded_queue<std::function<void()>> queue;
    // At 1000 waiting jobs push blocks until a worker takes one. The pool in boundedOurs is given
    // the same BOUND.
    queue.set_capacity(BOUND);
    runOnWorkers(
        state, [&](std::function<void()>& job) { queue.pop(job); },
        [&](std::function<void()> job) { queue.push(std::move(job)); });
}

void threadPoolAsio(benchmark::State& state) {
    asio::thread_pool pool(NUM_WORKERS);
    runJobs(state, [&](int, const TinyJob& job) { asio::post(pool, job); });
}

void threadPoolTbb(benchmark::State& state) {
    // The 0 reserves no slot for application threads. By default one slot is kept for them, and as
    // this thread only enqueues, it would stay unused and leave three workers.
    tbb::task_arena arena(NUM_WORKERS, 0);
    runJobs(state, [&](int, const TinyJob& job) { arena.enqueue(job); });
}

void threadPoolMoodycamel(benchmark::State& state) {
    moodycamel::BlockingConcurrentQueue<std::function<void()>> queue;
    runOnWorkers(
        state, [&](std::function<void()>& job) { queue.wait_dequeue(job); },
        [&](std::function<void()> job) { queue.enqueue(std::move(job)); });
}

void serialQueuesOurs(benchmark::State& state) {
    qenmt::MultiQueueThreadPool pool(qormt::ThreadAttributes(), NUM_WORKERS, NUM_WORKERS, 10'000);
    if (pool.start() != 0) return state.SkipWithError("no threads");
    std::vector<int> ids;
    for (int i = 0; i < NUM_QUEUES; ++i) ids.push_back(pool.createQueue());
    // Jobs go round the queues: 0, 8 and 16 to the first, 1, 9 and 17 to the second, which gives
    // each queue 12,500 jobs of a batch.
    runJobs(state, [&](int number, const TinyJob& job) { (void)pool.enqueueJob(ids[number % NUM_QUEUES], job); });
}

void serialQueuesAsio(benchmark::State& state) {
    asio::thread_pool pool(NUM_WORKERS);
    // All strands share the pool of four threads. Jobs of one strand never overlap, while those of
    // different strands may run at the same time.
    std::vector<asio::strand<asio::thread_pool::executor_type>> strands;
    for (int i = 0; i < NUM_QUEUES; ++i) strands.push_back(asio::make_strand(pool));
    runJobs(state, [&](int number, const TinyJob& job) { asio::post(strands[number % NUM_QUEUES], job); });
}

// One of many time-outs is cancelled and another set, as for every request and its answer.
size_t victim(int64_t number) { return (static_cast<uint64_t>(number) * 0x9E3779B97F4A7C15 >> 32) % NUM_TIMERS; }

void timeOutsOurs(benchmark::State& state) {
    qencc::TimedItemQueue<qor::function<void()>> queue(17);
    std::vector<int> handles;
    for (int i = 0; i < NUM_TIMERS; ++i) handles.push_back(queue.add(qors::TimeInterval(i, 0), [] {}));
    int64_t number = 0;
    for (auto _ : state) {
        // victim keeps the upper half of a wrapping 64-bit product, so successive numbers land far
        // apart: 0 gives 0 and 1 gives 5769. It is the same sequence for both peers. The reference
        // lets the new handle replace the removed one, so every index keeps naming a pending item.
        int& handle = handles[victim(number)];
        queue.remove(handle);
        // The start filled the times 0 to 9999, so the new ones, 10000, 10001 and so on, are each
        // later than all before them.
        handle = queue.add(qors::TimeInterval(NUM_TIMERS + number++, 0), [] {});
    }
}

void timeOutsAsio(benchmark::State& state) {
    // The context is declared before the timers because they use it until they are destroyed.
    asio::io_context context;
    std::vector<asio::steady_timer> timers;
    // An hour ahead, so that the time-outs do not expire during the measurement and only
    // cancelling and setting are timed.
    const auto start = std::chrono::steady_clock::now() + std::chrono::hours(1);
    const auto arm = [&](asio::steady_timer& timer, int64_t seconds) {
        // Setting a new expiry cancels the pending wait. Its handler is then queued with an error
        // code and runs only when the context is polled.
        timer.expires_at(start + std::chrono::seconds(seconds));
        timer.async_wait([](const boost::system::error_code&) {});
    };
    for (int i = 0; i < NUM_TIMERS; ++i) arm(timers.emplace_back(context), i);
    int64_t number = 0;
    for (auto _ : state) {
        arm(timers[victim(number)], NUM_TIMERS + number);
        // Polling once per 1000 replacements keeps those handlers from piling up and spreads the
        // cost of the call.
        if (++number % 1000 == 0) context.poll();  // the handlers of cancelled timers
    }
}

// The initializer runs before main and registers everything there; the value itself is of no
// interest. Names that agree up to the last slash are compared with each other, so a new peer
// needs the exact text of its scenario.
const int registered = [] {
    const std::pair<const char*, void (*)(benchmark::State&)> comparisons[] = {
        {"tiny jobs, 4 workers/ours", threadPoolOurs},
        {"tiny jobs, 4 workers/asio", threadPoolAsio},
        {"tiny jobs, 4 workers/tbb", threadPoolTbb},
        {"tiny jobs, 4 workers/moodycamel", threadPoolMoodycamel},
        {"tiny jobs, 4 workers, at most 1000 wait/ours", boundedOurs},
        {"tiny jobs, 4 workers, at most 1000 wait/tbb", boundedTbb},
        {"tiny jobs in 8 serial queues/ours", serialQueuesOurs},
        {"tiny jobs in 8 serial queues/asio strand", serialQueuesAsio},
        {"10000 time-outs, one replaced/ours", timeOutsOurs},
        {"10000 time-outs, one replaced/asio", timeOutsAsio},
    };
    for (const auto& [name, function] : comparisons) benchmark::RegisterBenchmark(name, function)->UseRealTime();
    return 0;
}();

}  // namespace
