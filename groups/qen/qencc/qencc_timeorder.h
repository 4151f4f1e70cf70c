// Numbered slots in the order of their times; those of equal time in the order in which they came.
#pragma once

#include <cstdint>
#include <vector>

#include "qors_timeinterval.h"

namespace Tarnwell::qencc {

class TimeOrder {
public:
    bool isEmpty() const { return d_heap.empty(); }
    int length() const { return static_cast<int>(d_heap.size()); }
    int first() const { return d_heap.front().slot; }
    const qors::TimeInterval& firstTime() const { return d_heap.front().time; }

    bool contains(int slot) const { return slot < static_cast<int>(d_positions.size()) && d_positions[slot] >= 0; }
    const qors::TimeInterval& time(int slot) const { return d_heap[d_positions[slot]].time; }

    void insert(int slot, const qors::TimeInterval& time);  // a slot that isn't contained
    void erase(int slot);                                   // one that is

private:
    // Four children to a node: half the levels of a binary heap, and the children lie side by side.
    static constexpr int CHILDREN = 4;

    struct Entry {
        qors::TimeInterval time;
        uint64_t sequence;
        int slot;

        bool operator<(const Entry& other) const {
            return time != other.time ? time < other.time : sequence < other.sequence;
        }
    };

    void place(int position, const Entry& entry);
    void siftUp(int position, const Entry& entry);
    void siftDown(int position, const Entry& entry);

    std::vector<Entry> d_heap;
    std::vector<int> d_positions;  // in the heap, by slot; -1: not there
    uint64_t d_sequence = 0;
};

}  // namespace Tarnwell::qencc
