// Items that fall due at absolute times. Each has a handle by which any thread can move or remove it; the handle stops
// working when the item leaves the queue. Items are destroyed with no lock held.
//
// A handle carries a count of its slot's uses in the upper bits, so it may be negative: only -1 is none.
#pragma once

#include <climits>
#include <cstdint>
#include <utility>
#include <vector>

#include "qencc_timeorder.h"
#include "qormt_mutex.h"

namespace Tarnwell::qencc {

// The key that comes with an item must be given again to reach it. Every pointer may be null.
template <class Data>
class TimedItemQueue {
public:
    struct Item {
        qors::TimeInterval time;
        Data data;
        int handle;
        uint64_t key;
    };

    // Holds up to 2^numIndexBits - 2 items. More bits leave fewer for the count of uses.
    explicit TimedItemQueue(int numIndexBits) : d_indexMask((uint32_t{1} << numIndexBits) - 1) {}

    // The handle; or -1 when the queue is full, and then the data stay with the caller.
    template <class Source = Data>
    [[nodiscard]] int add(const qors::TimeInterval& time, Source&& data, uint64_t key = 0,
                          bool* becameEarliest = nullptr, int* lengthAfter = nullptr);

    // 0, or 1 when no item has this handle and key.
    int update(int handle, uint64_t key, const qors::TimeInterval& newTime, bool* becameEarliest = nullptr);
    int remove(int handle, uint64_t key = 0, int* lengthAfter = nullptr,
               qors::TimeInterval* earliestTimeAfter = nullptr, Item* item = nullptr);

    // Appends what is due at the time to the buffer, the earliest first. The earliest time after is set only when
    // something is left.
    void popExpired(const qors::TimeInterval& time, int maxItems, std::vector<Item>* buffer, int* lengthAfter = nullptr,
                    qors::TimeInterval* earliestTimeAfter = nullptr);
    void removeAll(std::vector<Item>* buffer = nullptr);

    int length() {
        qormt::LockGuard guard(d_mutex);
        return d_order.length();
    }

private:
    struct Slot {
        uint32_t handle;
        uint64_t key;
        Data data;
    };

    int find(int handle, uint64_t key) const REQUIRES(d_mutex);  // the slot, or -1
    Item take(int slot) REQUIRES(d_mutex);
    void tell(int* length, qors::TimeInterval* earliestTime) const REQUIRES(d_mutex);

    const uint32_t d_indexMask;
    qormt::Mutex d_mutex;
    std::vector<Slot> d_slots GUARDED_BY(d_mutex);
    std::vector<int> d_freeSlots GUARDED_BY(d_mutex);
    TimeOrder d_order GUARDED_BY(d_mutex);
};

template <class Data>
template <class Source>
int TimedItemQueue<Data>::add(const qors::TimeInterval& time, Source&& data, uint64_t key, bool* becameEarliest,
                              int* lengthAfter) {
    qormt::LockGuard guard(d_mutex);
    if (d_freeSlots.empty()) {
        if (d_slots.size() == d_indexMask - 1) return -1;
        const uint32_t position = static_cast<uint32_t>(d_slots.size());
        d_slots.push_back({(position + 1) | (d_indexMask + 1), 0, Data()});
        d_freeSlots.push_back(static_cast<int>(position));
    }
    const int index = d_freeSlots.back();
    Slot& slot = d_slots[index];
    slot.key = key;
    slot.data = std::forward<Source>(data);
    d_order.insert(index, time);
    d_freeSlots.pop_back();
    if (becameEarliest) *becameEarliest = d_order.first() == index;
    tell(lengthAfter, nullptr);
    return static_cast<int>(slot.handle);
}

template <class Data>
int TimedItemQueue<Data>::update(int handle, uint64_t key, const qors::TimeInterval& newTime, bool* becameEarliest) {
    qormt::LockGuard guard(d_mutex);
    const int index = find(handle, key);
    if (index == -1) return 1;
    d_order.erase(index);
    d_order.insert(index, newTime);
    if (becameEarliest) *becameEarliest = d_order.first() == index;
    return 0;
}

template <class Data>
int TimedItemQueue<Data>::remove(int handle, uint64_t key, int* lengthAfter, qors::TimeInterval* earliestTimeAfter,
                                 Item* item) {
    qormt::LockGuard guard(d_mutex);
    const int index = find(handle, key);
    if (index == -1) return 1;
    Item removed = take(index);
    tell(lengthAfter, earliestTimeAfter);
    guard.unlock();
    if (item) *item = std::move(removed);
    return 0;
}

template <class Data>
void TimedItemQueue<Data>::popExpired(const qors::TimeInterval& time, int maxItems, std::vector<Item>* buffer,
                                      int* lengthAfter, qors::TimeInterval* earliestTimeAfter) {
    std::vector<Item> unwanted;
    if (!buffer) buffer = &unwanted;
    qormt::LockGuard guard(d_mutex);
    for (; maxItems > 0 && !d_order.isEmpty() && d_order.firstTime() <= time; --maxItems) {
        buffer->push_back(take(d_order.first()));
    }
    tell(lengthAfter, earliestTimeAfter);
    guard.unlock();
}

template <class Data>
void TimedItemQueue<Data>::removeAll(std::vector<Item>* buffer) {
    popExpired(qors::TimeInterval(INT64_MAX, INT64_MAX), INT_MAX, buffer);
}

template <class Data>
int TimedItemQueue<Data>::find(int handle, uint64_t key) const {
    const uint32_t index = (static_cast<uint32_t>(handle) & d_indexMask) - 1;
    if (index >= d_slots.size() || !d_order.contains(static_cast<int>(index))) return -1;
    const Slot& slot = d_slots[index];
    return static_cast<int>(slot.handle) == handle && slot.key == key ? static_cast<int>(index) : -1;
}

template <class Data>
typename TimedItemQueue<Data>::Item TimedItemQueue<Data>::take(int index) {
    Slot& slot = d_slots[index];
    Item item{d_order.time(index), std::exchange(slot.data, Data()), static_cast<int>(slot.handle), slot.key};
    d_order.erase(index);
    d_freeSlots.push_back(index);
    // The count of uses is never 0, so that no number as small as an index is a handle.
    const uint32_t oneUse = d_indexMask + 1;
    slot.handle += oneUse;
    if (slot.handle < oneUse) slot.handle += oneUse;
    return item;
}

template <class Data>
void TimedItemQueue<Data>::tell(int* length, qors::TimeInterval* earliestTime) const {
    if (length) *length = d_order.length();
    if (earliestTime && !d_order.isEmpty()) *earliestTime = d_order.firstTime();
}

}  // namespace Tarnwell::qencc
