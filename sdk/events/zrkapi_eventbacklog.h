// Events on their way from any number of publishers to one taker at a time. The two sides meet only once for many
// events: the taker fetches all that have come to its own side, and takes them from there without a lock. Its owner has
// the mutex, which all functions but takeFetched() need.
#pragma once

#include <array>
#include <atomic>
#include <utility>
#include <vector>

#include "zrkapi_eventimpl.h"

namespace Tarnwell {

class EventBacklog {
public:
    using Events = std::vector<Ref<EventImpl>>;

    void push(Ref<EventImpl> event) { d_arrived.push_back(std::move(event)); }

    // The first doesn't look at what the taker writes for each event, and so is cheaper for both.
    size_t sizeAtMost() const { return d_arrived.size() + d_fetched.size(); }
    size_t size() const { return sizeAtMost() - d_numTaken.load(std::memory_order_relaxed); }

    // ---- For the taker. Null where there is no event.

    Ref<EventImpl> takeFetched() {
        const size_t numTaken = d_numTaken.load(std::memory_order_relaxed);
        if (numTaken == d_fetched.size()) return nullptr;
        d_numTaken.store(numTaken + 1, std::memory_order_relaxed);
        if (numTaken + NUM_AHEAD < d_fetched.size()) prefetch(d_fetched[numTaken + NUM_AHEAD].get());
        if (numTaken + 1 < d_fetched.size()) d_fetched[numTaken + 1]->prefetchContent();
        return std::move(d_fetched[numTaken]);
    }

    Ref<EventImpl> take() {
        if (Ref<EventImpl> event = takeFetched()) return event;
        d_fetched.clear();
        d_fetched.swap(d_arrived);
        d_numTaken.store(0, std::memory_order_relaxed);
        return takeFetched();
    }

    // All that are left, with nulls among them. It needs no memory for that.
    using Rest = std::array<Events, 2>;
    Rest takeAll() {
        d_numTaken.store(0, std::memory_order_relaxed);
        return {std::exchange(d_fetched, {}), std::exchange(d_arrived, {})};
    }

private:
    static constexpr size_t CACHE_LINE_LENGTH = 64, NUM_AHEAD = 3;

    // Another processor has made the event. This is as much as one with ticks takes, from the counts before it on.
    static void prefetch(const EventImpl* event) {
        const uintptr_t start = reinterpret_cast<uintptr_t>(event) - sizeof(std::max_align_t);
        for (size_t line = 0; line < 4; ++line) {
            __builtin_prefetch(reinterpret_cast<const void*>(start + line * CACHE_LINE_LENGTH));
        }
    }

    Events d_arrived;
    alignas(CACHE_LINE_LENGTH) Events d_fetched;
    alignas(CACHE_LINE_LENGTH) std::atomic<size_t> d_numTaken{0};  // of those, which have left a null
};

}  // namespace Tarnwell
