#include "kit_leftovers.h"

#include <malloc.h>

#include <chrono>
#include <filesystem>
#include <thread>

namespace Tarnwell::kit {
namespace {

constexpr const char* DESCRIPTORS = "/proc/self/fd";
constexpr const char* THREADS = "/proc/self/task";

int numEntries(const char* folder) {
    const std::filesystem::directory_iterator entries(folder);
    return static_cast<int>(std::distance(begin(entries), end(entries)));
}

// Threads are gone a moment after they have told that they are done.
bool fallsTo(int count, const char* folder) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(5);  // sooner than idle ones go
    while (numEntries(folder) > count && std::chrono::steady_clock::now() < deadline) std::this_thread::yield();
    return numEntries(folder) <= count;
}

}  // namespace

size_t numBytesUsed() {
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

Leftovers::Leftovers() : d_numDescriptors(numEntries(DESCRIPTORS)), d_numThreads(numEntries(THREADS)) {}

testing::AssertionResult Leftovers::noDescriptorsOrThreads() const {
    if (fallsTo(d_numDescriptors, DESCRIPTORS) && fallsTo(d_numThreads, THREADS)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << numEntries(DESCRIPTORS) - d_numDescriptors << " descriptors and "
                                       << numEntries(THREADS) - d_numThreads << " threads are left";
}

testing::AssertionResult leavesNoMemory(const std::function<void()>& work, size_t toleranceBytes) {
    // The free memory that threads keep for themselves counts as used, unless they are told to keep none.
    if (!getenv("GLIBC_TUNABLES")) toleranceBytes += 500'000;
    testing::AssertionResult failure = testing::AssertionFailure() << "bytes left by each round:";
    for (int round = 0; round < 5; ++round) {
        const size_t before = numBytesUsed();
        work();
        const size_t after = numBytesUsed();
        if (after < before + toleranceBytes) return testing::AssertionSuccess();
        failure << ' ' << after - before;
    }
    return failure;
}

}  // namespace Tarnwell::kit
