// A queue of fixed capacity between any number of threads. They take a lock only to sleep, while the queue is full
// or empty, and to wake each other.
#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "qencc_fixedqueueindexmanager.h"
#include "qencc_sleepers.h"

namespace Tarnwell::qencc {

// Items must be movable without exceptions.
template <class Item>
class FixedQueue {
public:
    // Disabled at first: it takes no items.
    explicit FixedQueue(uint32_t capacity) : d_indexes(capacity), d_items(new Item[capacity]) { d_indexes.disable(); }

    // 0, or -1: the queue is disabled. Waits while it is full; the try form gives 1 then, and leaves the item as it
    // was.
    [[nodiscard]] int pushBack(Item item);
    [[nodiscard]] int tryPushBack(Item& item);

    // 0, or 1: the queue is empty and disabled. Waits while it is only empty; the try form gives 1 then too.
    [[nodiscard]] int popFront(Item* item);
    [[nodiscard]] int tryPopFront(Item* item);

    void enable() { d_indexes.enable(); }
    void disable() {
        d_indexes.disable();
        d_pushing.wakeAll();
        d_popping.wakeAll();
    }
    bool isEnabled() const { return d_indexes.isEnabled(); }
    int length() const { return static_cast<int>(d_indexes.length()); }

private:
    FixedQueueIndexManager d_indexes;
    const std::unique_ptr<Item[]> d_items;
    std::atomic<int> d_numPushes{0};  // under way: one that began before disable() may still succeed
    Sleepers d_pushing;
    Sleepers d_popping;
};

template <class Item>
int FixedQueue<Item>::pushBack(Item item) {
    int result = 0;
    d_pushing.waitUntil([&] { return (result = tryPushBack(item)) != 1; });
    return result;
}

template <class Item>
int FixedQueue<Item>::tryPushBack(Item& item) {
    static_assert(std::is_nothrow_move_assignable_v<Item>);
    if (!isEnabled()) return -1;  // uncounted, so that those who keep trying hold up nobody
    uint32_t generation = 0, index = 0;
    ++d_numPushes;
    const int result = d_indexes.reservePushIndex(&generation, &index);
    if (result == 0) {
        d_items[index] = std::move(item);
        d_indexes.commitPushIndex(generation, index);
    }
    --d_numPushes;
    if (!isEnabled()) {
        d_popping.wakeAll();  // they wait for the last push under way
    } else if (result == 0) {
        d_popping.wakeOne();
    }
    return result;
}

template <class Item>
int FixedQueue<Item>::popFront(Item* item) {
    int result = 0;
    d_popping.waitUntil([&] {
        const bool isFinal = !isEnabled() && d_numPushes == 0;
        result = tryPopFront(item);
        return result == 0 || isFinal;
    });
    return result;
}

template <class Item>
int FixedQueue<Item>::tryPopFront(Item* item) {
    uint32_t generation = 0, index = 0;
    if (d_indexes.reservePopIndex(&generation, &index) != 0) return 1;
    *item = std::exchange(d_items[index], Item());
    d_indexes.commitPopIndex(generation, index);
    d_pushing.wakeOne();
    return 0;
}

}  // namespace Tarnwell::qencc
