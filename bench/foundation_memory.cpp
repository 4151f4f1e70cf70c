// Pools and arenas beside the heap and the standard library's memory resources.
#include <benchmark/benchmark.h>

#include <atomic>
#include <memory_resource>
#include <thread>

#include "qenma_multipool.h"
#include "qenma_sequentialallocator.h"

using namespace Tarnwell::qenma;

namespace {

struct Ours {
    // A function-local static is built once, on first use, even if several threads arrive
    // together. All threads share it, so a block freed on another thread returns to the allocator
    // it came from.
    static ConcurrentMultipoolAllocator& allocator() {
        static ConcurrentMultipoolAllocator result;
        return result;
    }
    static void* allocate(size_t size) { return allocator().allocate(size); }
    static void deallocate(void* address, size_t) { allocator().deallocate(address); }
};

struct Malloc {
    static void* allocate(size_t size) { return malloc(size); }
    static void deallocate(void* address, size_t) { free(address); }
};

// The synchronized pool is needed because blocks are allocated and freed on different threads. Its
// deallocate must get the size given to allocate, which is why all three types take a size there.
struct Pmr {
    static std::pmr::synchronized_pool_resource& resource() {
        static std::pmr::synchronized_pool_resource result;
        return result;
    }
    static void* allocate(size_t size) { return resource().allocate(size); }
    static void deallocate(void* address, size_t size) { resource().deallocate(address, size); }
};

// Sizes run from 16 to 515 and repeat: number 499 gives 515 and number 500 gives 16 again. Both
// threads derive the size from the same index, so it need not travel with the block.
size_t sizeOf(size_t number) { return 16 + number % 500; }

// What network and application threads do: one allocates, the other frees.
template <class Memory>
void handOver(benchmark::State& state) {
    constexpr size_t CAPACITY = 1024;
    // A ring of slots in which null means empty. Static storage starts as null, and each run
    // leaves it so, since the consumer takes as many blocks as the producer puts in.
    static std::atomic<void*> blocks[CAPACITY];
    // The consumer must know its number of blocks beforehand, and max_iterations is how often the
    // loop below runs. With a larger count it would spin forever on an empty slot.
    std::thread consumer([count = size_t(state.max_iterations)] {
        for (size_t i = 0; i < count; ++i) {
            void* block = nullptr;
            while (!(block = blocks[i % CAPACITY].load(std::memory_order_acquire))) {
            }
            // The slot is released before the block is freed, as the pointer is already in a local
            // variable. Relaxed order suffices: the producer learns from it only that the slot is
            // empty.
            blocks[i % CAPACITY].store(nullptr, std::memory_order_relaxed);
            Memory::deallocate(block, sizeOf(i));
        }
    });
    size_t i = 0;
    for (auto _ : state) {
        void* const block = Memory::allocate(sizeOf(i));
        *static_cast<char*>(block) = 1;
        // The producer spins here when it is 1024 blocks ahead and the slot still holds an untaken
        // one.
        while (blocks[i % CAPACITY].load(std::memory_order_relaxed)) {
        }
        // The release pairs with the consumer's acquire, so the byte written to the block is
        // visible before the block is freed.
        blocks[i++ % CAPACITY].store(block, std::memory_order_release);
    }
    consumer.join();
}
BENCHMARK(handOver<Ours>)->Name("free on another thread/ours");
BENCHMARK(handOver<Malloc>)->Name("free on another thread/malloc");
BENCHMARK(handOver<Pmr>)->Name("free on another thread/pmr");

template <class Memory>
void pairs(benchmark::State& state) {
    for (auto _ : state) {
        void* const block = Memory::allocate(64);
        // Without this the compiler may remove a malloc and free whose block nobody uses.
        benchmark::DoNotOptimize(block);
        Memory::deallocate(block, 64);
    }
}
BENCHMARK(pairs<Ours>)->Name("allocate and free/ours");
BENCHMARK(pairs<Malloc>)->Name("allocate and free/malloc");
BENCHMARK(pairs<Pmr>)->Name("allocate and free/pmr");
BENCHMARK(pairs<Ours>)->Name("allocate and free on 4 threads/ours")->Threads(4);
BENCHMARK(pairs<Malloc>)->Name("allocate and free on 4 threads/malloc")->Threads(4);
BENCHMARK(pairs<Pmr>)->Name("allocate and free on 4 threads/pmr")->Threads(4);

// 16 small blocks that die together.
void arenaOurs(benchmark::State& state) {
    for (auto _ : state) {
        alignas(16) char buffer[1024];
        BufferedSequentialAllocator arena(buffer, sizeof buffer);
        // The sizes are 8, 12 and so on to 68, which is 608 bytes in sum, or 704 if each is
        // rounded up to a multiple of 16. Both fit the 1024 bytes of the buffer.
        for (size_t i = 0; i < 16; ++i) benchmark::DoNotOptimize(arena.allocate(8 + i * 4));
    }
}
BENCHMARK(arenaOurs)->Name("arena on the stack/ours");

void arenaPmr(benchmark::State& state) {
    for (auto _ : state) {
        alignas(16) char buffer[1024];
        std::pmr::monotonic_buffer_resource arena(buffer, sizeof buffer);
        for (size_t i = 0; i < 16; ++i) benchmark::DoNotOptimize(arena.allocate(8 + i * 4));
    }
}
BENCHMARK(arenaPmr)->Name("arena on the stack/pmr");

void arenaMalloc(benchmark::State& state) {
    for (auto _ : state) {
        void* blocks[16];
        for (size_t i = 0; i < 16; ++i) benchmark::DoNotOptimize(blocks[i] = malloc(8 + i * 4));
        // The heap has no common release, so the addresses are kept and freed one by one, which is
        // part of the time measured.
        for (void* const block : blocks) free(block);
    }
}
BENCHMARK(arenaMalloc)->Name("arena on the stack/malloc");

}  // namespace
