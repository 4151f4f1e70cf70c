// Dice for any thread. The seed decides what each throws, but not how the threads meet: no run repeats exactly.
#pragma once

#include <atomic>
#include <chrono>
#include <initializer_list>
#include <random>
#include <thread>

namespace Tarnwell::stress {

inline std::atomic<unsigned> g_nextSeed;

inline int below(size_t limit) {
    thread_local std::mt19937 dice(g_nextSeed.fetch_add(1, std::memory_order_relaxed));
    return static_cast<int>(dice() % limit);
}

inline bool oneIn(int count) { return below(count) == 0; }

template <class Value>
Value anyOf(std::initializer_list<Value> values) {
    return values.begin()[below(values.size())];
}

inline void pauseUpTo(std::chrono::microseconds limit) {
    std::this_thread::sleep_for(std::chrono::microseconds(below(static_cast<size_t>(limit.count()))));
}

}  // namespace Tarnwell::stress
